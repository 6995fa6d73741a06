#pragma once

#include "core/file/filesys/extfs/inode.h"

namespace extfs {

// An open plain file. The driver keeps a register of them.
class ExtfsFile : public FileSystemDriver::FileObject {
 public:
  ExtfsFile(ExtfsDriver& driver, const InodeRef& inode) : driver_(driver), inode_(inode) {}
  ~ExtfsFile() override;

  uint64_t Size() override { return inode_->GetSize(); }
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  std::unique_ptr<uint8_t[]> GetAllocationMap(uint64_t offset, uint64_t length) override;

 private:
  ExtfsDriver& driver_;
  const InodeRef inode_;
};

}  // namespace extfs
