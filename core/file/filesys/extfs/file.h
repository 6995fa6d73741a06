#pragma once

#include "core/file/filesys/extfs/inode.h"

namespace extfs {

// An open plain file. The driver keeps a register of all that are open.
class ExtfsFile : public FileSystemDriver::FileObject {
 public:
  ExtfsFile(ExtfsDriver& driver, const InodeRef& inode) : driver_(driver), inode_(inode) {}
  ~ExtfsFile() override;

  uint64_t Size() override { return inode_->GetSize(); }
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  // Raises kSeekFailed, before anything changes, for what would make the file too long.
  void Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  void Truncate(uint64_t size) override { inode_->Truncate(size); }
  void SetTime(int64_t modification, int64_t creation, int64_t access) override;
  void Flush() override;
  std::unique_ptr<uint8_t[]> GetAllocationMap(uint64_t offset, uint64_t length) override;
  std::unique_ptr<FileSystemDriver::BackupObject> Backup(uint32_t options) override;

 private:
  void WriteBlocks(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done);

  ExtfsDriver& driver_;
  const InodeRef inode_;
  bool modified_ = false;  // since the inode's times were set
};

}  // namespace extfs
