#pragma once

#include <optional>

#include "core/file/filesys/ntfs/record.h"

namespace ntfs {

// What changes about a file. The rest stays.
struct FileInfoChange {
  std::optional<uint64_t> creation = {};
  std::optional<uint64_t> modification = {};
  std::optional<uint64_t> access = {};
  std::optional<uint32_t> attributes = {};
};

// What open files and directories have in common: the file's record, and what that tells of it.
class NTFSFileObject {
 public:
  explicit NTFSFileObject(FileRecordRef record) : record_(std::move(record)) {}

  BaseFileRecord& Record() const { return *record_; }
  uint64_t GetFileReference() const { return record_->GetFileReference(); }

  // Returns 0 for what old volumes don't have yet.
  StandardInformation GetStandardInformation() const;
  uint32_t DOSAttributes() const { return GetStandardInformation().attributes; }
  uint32_t GetReparseTag() const;  // 0 when it stands for nothing else
  std::vector<uint8_t> SecurityDescriptor() const;
  // Fills in what a name tells of the file beside itself.
  void DescribeIn(FileName& name) const;

  // --- Changes

  // Changes what the file tells, and brings its names and the directories with them up to date,
  // also about its sizes and what it stands for. Times only count until SetTime has set them for
  // good.
  void SetInfo(FileInfoChange change);
  // Lets only SetTime change the times from here on.
  void KeepTimes() { updates_times_ = false; }
  // Brings the file's times, attributes and names up to date after a change of the unnamed data.
  void UpdateDataInfo(const Attribute& data);
  // Takes NTFS times, of which 0 keeps the old one.
  void SetTime(uint64_t modification, uint64_t creation, uint64_t access);
  void SetDOSAttributes(uint32_t attributes);  // those that a user may set
  void SetSecurityDescriptor(Bytes descriptor);
  // Makes the file stand for something else. Does nothing on old volumes, which have no such files.
  void SetReparsePoint(Bytes data);
  // Gives a new file what its directory hands down.
  void InheritSecurity(const NTFSFileObject& parent, bool is_directory);

 private:
  void SetStdInfo(const FileInfoChange& change);
  void UpdateNames();

  const FileRecordRef record_;
  bool updates_times_ = true;
};

}  // namespace ntfs
