#pragma once

#include "core/file/filesys/ntfs/record.h"

namespace ntfs {

// What open files and directories have in common: the file's record, and what that tells of it.
class NTFSFileObject {
 public:
  explicit NTFSFileObject(FileRecordRef record) : record_(std::move(record)) {}

  BaseFileRecord& Record() const { return *record_; }
  uint64_t GetFileReference() const { return record_->GetFileReference(); }

  // On old volumes without what came later, which is then 0.
  StandardInformation GetStandardInformation() const;
  uint32_t DOSAttributes() const { return GetStandardInformation().attributes; }
  std::vector<uint8_t> SecurityDescriptor() const;

 private:
  const FileRecordRef record_;
};

}  // namespace ntfs
