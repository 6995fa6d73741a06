#pragma once

#include "core/file/filesys/xfs/extents.h"

// An open plain file. The driver keeps a register of them.
class XFSDriver::File : public FileObject {
 public:
  File(XFSDriver& driver, const InodeRef& inode);
  ~File() override;

  uint64_t Size() override { return inode_->Record().size; }
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  std::unique_ptr<uint8_t[]> GetAllocationMap(uint64_t offset, uint64_t length) override;
  void IOCTL(ioctl_request* request) override;
  std::unique_ptr<BackupObject> Backup(uint32_t options) override;

 private:
  XFSDriver& driver_;
  const InodeRef inode_;
  const ExtentLocator locator_;
};
