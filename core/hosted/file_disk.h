#pragma once

#include <string>

#include "core/fdisk/disk.h"

namespace Hosted {

// A disk over an image file, or over a block device such as /dev/sdb1. A flush waits until the
// medium holds all that was written.
//
// One that can't be opened for writing is a protected disk. So is an image that another disk holds,
// in any program, and a device that the system uses itself, a mounted one for instance: two writers
// would destroy its volume.
class FileDisk : public Fdisk::SimpleDisk {
 public:
  // Throws why it can't be opened. A device knows the size of its sectors, an image doesn't. The
  // disk ends with the image's last whole sector.
  explicit FileDisk(const std::string& path, uint32_t image_sector_size = 512);
  ~FileDisk() override;

  Common::Error IoOp(uint32_t operation, uint64_t first_block, void* buffer, uint64_t block_count,
                     uint32_t extra = 0) override;

 private:
  Common::Error Move(uint32_t operation, uint64_t offset, void* buffer, uint64_t size);
  Common::Error Flush();

  int file_;
  int protection_ = 0;     // why nothing can be written, by the system's number; 0 if it can
  int flush_failure_ = 0;  // the same of a flush that failed
};

}  // namespace Hosted
