/*
 * Copies the first block of a partition into super_ and throws unless it describes a volume this
 * driver can read. The constructor tests the magic, then the features, the geometry and last the
 * checksum. That order matters: the checksum covers sector_size bytes, a value that is only usable
 * once the geometry has passed. A wrong magic is reported as another file system, unsupported
 * features with an error of their own.
 */
#include <cstring>

#include "core/file/filesys/xfs/checks.h"
#include "core/file/filesys/xfs/driver.h"

// What is checked before a volume counts as mounted. Only the superblock is read.

namespace {

using namespace xfs;

constexpr Common::SourceFile kHere{"core/file/filesys/xfs/mount"};

constexpr uint32_t kSupported4 = kLazyCounters | kAttributes2 | kProjectIds32 | kFileTypes4;
constexpr uint32_t kSupported5 =
    kFileTypes | kSparseInodes | kMetadataUuid | kBigTimes | kBigExtentCounts;

constexpr uint32_t kLeastGroupBlocks = 64;
constexpr uint32_t kMostStripeUnit = 256 << 10;
constexpr uint32_t kMostLogDirectoryBlock = 16;  // 64 KiB

bool IsPowerOf2(uint32_t value, uint32_t log, uint32_t least_log, uint32_t most_log) {
  // The logarithm's range is tested first, so the shift stays within 32 bits. 4096 passes only
  // with a logarithm of 12.
  return log >= least_log && log <= most_log && value == 1u << log;
}

}  // namespace

XFSDriver::XFSDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t partition_size,
                     uint32_t cache_key, const uint8_t* first_block)
    : FileSystemDriverPosix(disk, partition_start, partition_size, cache_key) {
  if (BlockSize() < sizeof(super_)) throw NotThisFileSystem(kHere.At());
  memcpy(&super_, CopyFirstBlock(first_block)->data, sizeof(super_));
  if (super_.magic != kSuperBlockMagic) throw NotThisFileSystem(kHere.At());
  CheckFeatures();
  CheckGeometry();
  VerifySuperBlock();
  has_file_types_ = Incompatible() & kFileTypes || MoreFeatures() & kFileTypes4;
}

// Version 5 is judged by its incompatible bits alone. Version 4 must have kDirectories2, must lack
// kSharedVolume and may have no further features beyond kSupported4.
void XFSDriver::CheckFeatures() const {
  const uint32_t version = super_.version & kVersionMask;
  const bool supported =
      version == 5
          ? !(super_.incompatible & ~kSupported5)
          : version == 4 && (super_.version & (kSharedVolume | kDirectories2)) == kDirectories2 &&
                !(MoreFeatures() & ~kSupported4);
  if (!supported) throw Common::Error(kHere.At(), Common::kNotSupported);
}

void XFSDriver::CheckGeometry() const {
  const SuperBlock& super = super_;
  Require(IsPowerOf2(super.sector_size, super.log_sector_size, 9, 15), kHere.At());
  Require(IsPowerOf2(super.block_size, super.log_block_size, 9, 16), kHere.At());
  Require(IsPowerOf2(super.inode_size, super.log_inode_size, 8, 11), kHere.At());
  Require(super.log_sector_size <= super.log_block_size, kHere.At());
  Require(super.log_inode_size <= super.log_block_size, kHere.At());
  // The check before keeps this difference from going negative. Blocks of 4096 bytes with inodes
  // of 512 give 12 - 9 = 3, so 8 inodes per block.
  Require(super.log_inodes_per_block == super.log_block_size - super.log_inode_size &&
              super.inodes_per_block == 1u << super.log_inodes_per_block,
          kHere.At());
  Require(super.log_block_size + super.log_directory_blocks <= kMostLogDirectoryBlock, kHere.At());
  Require(super.log_stripe_unit <= kMostStripeUnit, kHere.At());
  const uint64_t realtime_extent = uint64_t(super.realtime_extent_size) * super.block_size;
  Require(realtime_extent >= 4096 && realtime_extent <= 1 << 30, kHere.At());
  Require(super.most_inode_percent <= 100 && super.shared_version == 0, kHere.At());

  Require(super.log_group_blocks <= 31 && 1u << super.log_group_blocks >= super.group_blocks,
          kHere.At());
  Require(super.group_count != 0, kHere.At());
  // A group count of 0 would wrap here, hence the check above. Only the last group may be short: 4
  // groups of 1000 blocks allow totals from 3064 to 4000.
  const uint64_t before_last = uint64_t(super.group_count - 1) * super.group_blocks;
  Require(super.total_blocks <= before_last + super.group_blocks &&
              super.total_blocks >= before_last + kLeastGroupBlocks,
          kHere.At());
  if (Incompatible() & kSparseInodes) {
    const uint32_t chunk = 64u * super.inode_size;
    Require(super.inode_alignment == chunk >> super.log_block_size, kHere.At());
  }
  Require(super.block_size >= BlockSize(), kHere.At());
  Require(super.total_blocks <= VolumeSize() / DiskBlocksPerBlock(), kHere.At());
}

// The superblock can be shorter than the first block, so the run that is read for it doesn't stay
// cached.
void XFSDriver::VerifySuperBlock() {
  if (!IsVersion5()) return;
  // A sector of 4096 bytes on disk blocks of 512 takes 8 of them. A sector smaller than a disk
  // block gives 0, which is raised to 1.
  const uint32_t count = std::max(1u, super_.sector_size / BlockSize());
  const bool valid = HasValidChecksum(GetBuffer(0, count).Data(), super_.sector_size,
                                      offsetof(SuperBlock, checksum));
  // Comes after the checksum was computed from the buffer, but before a mismatch throws, so the
  // run is dropped either way.
  DiscardBuffer(0);
  Require(valid, kHere.At());
}
