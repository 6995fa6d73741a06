#pragma once

#include "core/file/filesys/framework/driver_objects.h"

// Requests that an entry cursor on a mounted volume answers.

struct EntryLocationRequest : ioctl_request {  // "GPHL"
  uint64_t first_block;
};

struct EntrySecurityRequest : ioctl_request {  // "GRSQ"
  std::unique_ptr<uint8_t[]> data;
  uint32_t length;
};

// The cursor over a directory that callers work with, around the driver's own. The volume stays
// mounted as long as it lives. Getters answer even while an error is pending.
class FileSystemDriver::IteratorReference : public i_dir::iterator {
 public:
  // Without an object the cursor is at its end from the start.
  IteratorReference(FileSystemDriver& driver, std::unique_ptr<IteratorObject> object);
  ~IteratorReference() override;

  void Next() override;
  void IOCTL(ioctl_request* request) override;

  file_identifier* GetIdentifier() override;
  const char16_t* FileName() override;
  const char16_t* ShortName() override;
  uint64_t Size() override;
  uint64_t SizeOnDisk() override;
  uint32_t FileType() override;
  int64_t ModificationTime() override;
  int64_t StatusChangeTime() override;
  int64_t CreationTime() override;
  int64_t AccessTime() override;
  uint32_t DOSAttributes() override;
  uint32_t UnixPermissions() override;
  bool IsHidden() override;
  uint32_t OwnerID() override;
  uint32_t GroupID() override;
  uint32_t HardLinkCount() override;
  uint32_t DeviceMajor() override;
  uint32_t DeviceMinor() override;
  uint64_t InodeId() override;
  const char16_t* SymbolicLinkTarget() override;

  // These let directory handles open the entry without looking its name up again.
  const FileSystemDriver& Driver() const { return *driver_; }
  IteratorObject* GetObject() const;  // raises kEndOfFile at the end
  bool IsAtEnd() const { return !object_; }

 private:
  // Returns what the driver's cursor answers, or `answer` when that fails.
  template <class Result>
  Result Ask(Result (IteratorObject::*getter)(), Result answer, uint32_t line,
             const char* function = __builtin_FUNCTION());
  void Close();

  const FileSystemDriverRef driver_;
  std::unique_ptr<IteratorObject> object_;
};

// The root directory's own entry, which no directory lists. It can't move on.
class FileSystemDriver::RootSelfIterator : public i_dir::iterator {
 public:
  RootSelfIterator(uint64_t id, const char16_t* name) : id_(id), name_(name) {}

  void Next() override;
  file_identifier* GetIdentifier() override { return new the_identifier(u"", nullptr, 0); }
  const char16_t* FileName() override { return name_; }
  uint64_t Size() override { return 0; }
  uint32_t FileType() override { return kRootItself; }
  uint64_t InodeId() override { return id_; }

 private:
  const uint64_t id_;
  const char16_t* const name_;  // a literal
};
