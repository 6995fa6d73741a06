#pragma once

#include "core/file/filesys/refs/volume.h"

namespace refs {

// An open directory, which is a table of its own.
class ReFSDirectory : public FileSystemDriver::DirectoryObject {
 public:
  ReFSDirectory(ReFSVolume& volume, uint64_t id);  // 0 is the root

  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator() override;
  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(
      const std::u16string& name) override;
  uint64_t FindSubdir(const std::u16string& name) override;
  uint64_t FindSubdir(FileSystemDriver::IteratorObject& entry) override;
  FilePtr Open(FileSystemDriver::IteratorObject* entry) override;

 private:
  ReFSVolume& volume_;
  const uint64_t table_;
  const TreeNode root_;
};

// A position among a directory's entries, which come in the order of their names.
class ReFSIterator : public FileSystemDriver::IteratorObject {
 public:
  ReFSIterator(ReFSVolume& volume, uint64_t table, const TreeNode& root);  // stands on no entry

  void FindName(const std::u16string& name);  // 0x40011 when it's missing
  uint64_t DirectoryID() const;               // of a subdirectory; 0x40011 for anything else
  FilePtr OpenFile() const;                   // 0x40007 for anything else

  bool Next() override;
  std::unique_ptr<file_identifier> GetIdentifier() override;
  const char16_t* FileName() override { return name_.c_str(); }
  uint64_t Size() override { return details_.size; }
  uint64_t SizeOnDisk() override { return details_.size_on_disk; }
  uint32_t FileType() override;
  int64_t ModificationTime() override { return details_.modified; }
  int64_t StatusChangeTime() override { return details_.changed; }
  int64_t CreationTime() override { return details_.created; }
  int64_t AccessTime() override { return details_.accessed; }
  bool IsHidden() override { return details_.attributes & kHidden; }
  uint64_t InodeId() override { return details_.inode; }
  uint64_t StartSector() override;
  uint32_t DOSAttributes() override { return details_.attributes; }
  uint32_t HardLinkCount() override { return details_.name_count; }
  const char16_t* SymbolicLinkTarget() override;

 private:
  void Describe(const std::optional<Record>& entry);
  std::optional<TreeCursor> OpenAttributes() const;

  ReFSVolume& volume_;
  const uint64_t table_;
  TreeCursor cursor_;
  std::optional<Record> entry_;
  EntryDetails details_;
  std::u16string name_;
  std::u16string target_;
};

}  // namespace refs
