#pragma once

#include "core/file/filesys/extfs/inode.h"

namespace extfs {

// Saves one inode: its kind, owner and device numbers or target, its extended attributes, the data
// of a file without its holes, its times and flags.
class ExtfsBackupObject : public FileSystemDriver::BackupObject {
 public:
  ExtfsBackupObject(ExtfsDriver& driver, const InodeRef& inode, uint32_t options);
  uint32_t Read(void* buffer, uint32_t argument) override;

 private:
  void NextID();
  std::vector<uint8_t> DescribePosix();
  uint32_t ReadData(uint8_t* buffer);
  uint64_t FindRun(uint64_t block, uint64_t end, bool holes);

  ExtfsDriver& driver_;
  const InodeRef inode_;
  const uint32_t options_;
  uint64_t next_block_ = 0;  // of the file
  uint64_t run_end_ = 0;     // of the blocks without a hole between them
};

}  // namespace extfs
