#pragma once

#include <cstdint>

#include "core/common/error.h"

namespace Fdisk {

// Partitioning tools expect this of a disk; no disk has had one for decades.
struct DiskGeometry {
  uint8_t sectors_per_track;
  uint8_t last_head;
  uint64_t last_cylinder;
};

enum DiskOperation : uint32_t { kRead = 2, kWrite = 3, kFlush = 4 };

// A disk or a partition, seen as numbered blocks of one size. Everything above the disk layer gets
// its data from here, so a test can put any medium below a file system.
class SimpleDisk {
 public:
  virtual ~SimpleDisk() = default;

  virtual uint32_t GetBlockSize() const { return block_size_; }  // in bytes, a power of two
  virtual uint64_t GetLastBlock() const { return last_block_; }
  virtual const DiskGeometry& GetGeometry() const { return geometry_; }

  // Moves `block_count` whole blocks, all of them or an error; returns the failure and never
  // throws. A large transfer is one request: a caller who wants speed asks for much at once and
  // aligns the memory to the block size. A flush ignores the blocks and the buffer. `extra` is for
  // disks that stand on other disks.
  virtual Common::Error IoOp(uint32_t operation, uint64_t first_block, void* buffer,
                             uint64_t block_count, uint32_t extra = 0) = 0;

  virtual Common::Error GetPlatformHandle();  // 0x100401: no disk has one here

 protected:
  // The geometry follows from the last block: 16 heads with 63 sectors each.
  void SetSize(uint32_t block_size, uint64_t last_block);

 private:
  uint32_t block_size_ = 0;
  uint64_t last_block_ = 0;
  DiskGeometry geometry_{63, 15, 0};
};

}  // namespace Fdisk
