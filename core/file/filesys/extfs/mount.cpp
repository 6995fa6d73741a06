/*
 * Takes a volume from raw disk blocks to a mounted driver. The constructor runs the steps in a
 * fixed order: the superblock is read and verified, an unfinished journal is replayed, features
 * are judged, and then the geometry is worked out, on which the counts and the group descriptors
 * depend. Each step relies on figures that the earlier ones have bounded, so moving a step up can
 * mean dividing by zero or reading outside the volume. A failed check throws out of the
 * constructor, which leaves no driver behind.
 */
#include <algorithm>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"

// What is checked and computed before a volume counts as mounted.

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/mount"};

// An incompatible feature outside this set refuses the mount, while a read-only feature outside
// kWritable merely turns writing off.
constexpr uint32_t kSupported = kFileTypes | kNeedsRecovery | kMetaGroups | kExtents | k64Bit |
                                kMountProtection | kFlexGroups | kChecksumSeed;
constexpr uint32_t kWritable = kSparseSuperBlocks | kLargeFiles | kHugeFiles | kGroupChecksums |
                               kManyLinks | kExtraInodeSize | kQuota | kMetadataChecksums |
                               kProjects | kOrphans;

constexpr uint32_t kReservedInodes = 10;  // on volumes that don't tell
constexpr uint32_t kJournalTypes = 0x30;  // the resize engine's bits for ext3 and ext4

}  // namespace

ExtfsDriver::ExtfsDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t partition_size,
                         uint32_t cache_key, const uint8_t* filter, uint32_t filter_size)
    : FileSystemDriverPosix(disk, partition_start, partition_size, cache_key),
      filter_(filter),
      filter_size_(filter_size),
      read_only_(filter_size != 0) {
  ReadSuperBlock();
  VerifySuperBlock();
  // The journal can hold a newer superblock, so it's read again after the replay. That copy may
  // still carry the recovery bit, which is why the bit is cleared last.
  if (super_.incompatible & kNeedsRecovery) {
    VirtualJournalReplay(kJournalTypes);
    ReadSuperBlock();
    super_.incompatible &= ~kNeedsRecovery;
  }
  CheckFileSystemFeatures();
  ReadGeometry();
  CheckCounts();
  ReadGroupDescrs();
}

// The run that holds it can overlap the file system's first block, so it doesn't stay cached.
void ExtfsDriver::ReadSuperBlock() {
  // The superblock may span several disk blocks or be part of one. With 512-byte disk blocks its
  // 1024 bytes at offset 1024 take blocks 2 and 3. With 4096-byte ones block 0 is read, and the
  // copy starts at byte 1024 in it.
  const uint64_t first = kSuperBlockOffset / BlockSize();
  const uint64_t last = (kSuperBlockOffset + sizeof(SuperBlock) - 1) / BlockSize();
  super_ = GetBuffer(first, last + 1 - first).At<SuperBlock>(kSuperBlockOffset % BlockSize());
  DiscardBuffer(first);
}

void ExtfsDriver::VerifySuperBlock() {
  if (super_.magic != kSuperBlockMagic) throw NotThisFileSystem(kHere.At());
  if (!HasMetadataChecksums()) return;
  // Metadata checksums replace the older group checksums, so a volume that claims both is damaged.
  Require(!(super_.read_only & kGroupChecksums), kHere.At());
  if (super_.checksum_type != kCrc32cChecksums) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  // The checksum covers the bytes that lie before its own field.
  Require(super_.checksum == Crc32c(~0u, &super_, offsetof(SuperBlock, checksum)), kHere.At());
  // Other metadata checksums start from this seed. A stored one lets the UUID change without
  // rewriting them all; otherwise the UUID itself yields the seed.
  checksum_seed_ = super_.incompatible & kChecksumSeed
                       ? uint32_t(super_.checksum_seed)
                       : Crc32c(~0u, super_.uuid, sizeof(super_.uuid));
}

void ExtfsDriver::CheckFileSystemFeatures() {
  if (super_.incompatible & ~kSupported || super_.revision > 1 || super_.creator_os != 0 ||
      super_.log_cluster_size != super_.log_block_size) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  // This can turn writing off but not on again, so a driver made with a filter stays read-only
  // whatever the features are.
  if (super_.read_only & ~kWritable) read_only_ = true;
}

void ExtfsDriver::ReadGeometry() {
  // The bound comes before the shift: 6 gives blocks of 65536 bytes, the largest taken here.
  Require(super_.log_block_size <= 6, kHere.At());
  block_size_ = 1024u << super_.log_block_size;
  // Blocks smaller than a disk block fail here too, since 1024 % 4096 isn't 0. So
  // disk_blocks_per_block_ is at least 1 and can be divided by.
  Require(block_size_ % BlockSize() == 0, kHere.At());
  disk_blocks_per_block_ = block_size_ / BlockSize();

  descriptor_size_ = Is64Bit() ? uint32_t(super_.descriptor_size) : 32;
  // An even division means that no descriptor crosses a block's end, which the lookup by block and
  // offset in WriteGroupDescrs counts on.
  Require(!Is64Bit() || (descriptor_size_ >= sizeof(GroupDescriptor) && descriptor_size_ <= 1024 &&
                         block_size_ % descriptor_size_ == 0),
          kHere.At());
  blocks_count_ = Join(super_.blocks_count, super_.blocks_count_high);
  // Dividing the volume's size instead of multiplying the count keeps a huge count from
  // overflowing and slipping through.
  Require(blocks_count_ <= VolumeSize() / disk_blocks_per_block_, kHere.At());
  // A group's bitmap is one block with a bit for each block or inode. A block of 4096 bytes thus
  // allows 32768 of either.
  Require(super_.blocks_per_group != 0 && super_.blocks_per_group <= block_size_ * 8, kHere.At());
  Require(super_.inodes_per_group != 0 && super_.inodes_per_group <= block_size_ * 8, kHere.At());
  if (super_.first_data_block != (block_size_ == 1024 ? 1 : 0) ||
      super_.clusters_per_group != super_.blocks_per_group) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  // Without this the subtraction in the group count below would wrap around.
  Require(blocks_count_ > super_.first_data_block, kHere.At());

  inode_size_ = super_.revision ? uint32_t(super_.inode_size) : 128;
  Require(inode_size_ >= 128 && block_size_ % inode_size_ == 0, kHere.At());
  // The inode table of a group must fill whole blocks. With 4096-byte blocks and 256-byte inodes
  // there are 16 in a block, so 8192 inodes in a group pass and 8200 don't.
  Require(super_.inodes_per_group % (block_size_ / inode_size_) == 0, kHere.At());
  if (super_.read_only & kExtraInodeSize) {
    Require(super_.least_extra_inode_size <= super_.wanted_extra_inode_size, kHere.At());
    Require(inode_size_ >= 128u + super_.wanted_extra_inode_size, kHere.At());
  }

  // All inodes are counted in 32 bits, and with them the groups.
  const uint64_t groups =
      (blocks_count_ - super_.first_data_block - 1) / super_.blocks_per_group + 1;
  // The group count is rounded up, as the last group may be short: 100000 blocks from block 0 on,
  // with 32768 in a group, give 99999 / 32768 + 1 = 4. The product can't overflow 64 bits, since a
  // group has at most 524288 inodes by now.
  Require(groups <= UINT32_MAX && groups * super_.inodes_per_group == super_.inodes_count,
          kHere.At());
  group_count_ = uint32_t(groups);
}

uint32_t ExtfsDriver::ReservedInodes() const {
  // A first free inode of 11 means that 10 are reserved. A damaged 0 wraps to the greatest number,
  // which CheckCounts refuses.
  return super_.revision ? super_.first_inode - 1 : kReservedInodes;
}

// Refuses a damaged superblock by figures that can't be.
void ExtfsDriver::CheckCounts() const {
  const uint32_t reserved = ReservedInodes();
  Require(reserved >= kReservedInodes && reserved < super_.inodes_count, kHere.At());
  Require(super_.free_inodes <= super_.inodes_count - reserved, kHere.At());

  Require(Join(super_.free_blocks, super_.free_blocks_high) < blocks_count_, kHere.At());
  Require(Join(super_.reserved_blocks, super_.reserved_blocks_high) < blocks_count_, kHere.At());
  Require(super_.compatible & kResizeInode || super_.reserved_descriptor_blocks == 0, kHere.At());
  Require(!(super_.incompatible & kFlexGroups) || super_.log_groups_per_flex_group <= 31,
          kHere.At());
}

void ExtfsDriver::ReadGroupDescrs() {
  // Rounded up as well: with 64 descriptors in a block, 100 groups need 99 / 64 + 1 = 2 blocks.
  const uint32_t blocks = (group_count_ - 1) / (block_size_ / descriptor_size_) + 1;
  // With meta groups just the first blocks of the table lie in a row behind the superblock. The
  // others are spread over the volume and are read one by one below.
  descriptors_together_ =
      super_.incompatible & kMetaGroups ? uint32_t(super_.first_meta_group) : blocks;
  Require(descriptors_together_ <= blocks, kHere.At());

  const uint64_t first_group_size =
      std::min<uint64_t>(blocks_count_ - super_.first_data_block, super_.blocks_per_group);
  // Also keeps the read of the joined descriptor blocks inside the first group, and so inside the
  // volume.
  Require(first_group_size > std::max(InodeTableBlocks() + 4, descriptors_together_), kHere.At());

  const uint64_t size = uint64_t(blocks) * block_size_;
  if (size > INT32_MAX) AllocationGuard::NewHandlerImpl();
  // The last descriptor may be short, and is still read as a whole one.
  descriptors_.resize(size + sizeof(GroupDescriptor));
  ReadBlockBytes(descriptors_.data(), super_.first_data_block + 1, 0,
                 uint64_t(descriptors_together_) * block_size_);
  // Each scattered block goes where it would be in an unbroken table, so a group's descriptor is
  // found by its number in either layout.
  for (uint32_t i = descriptors_together_; i < blocks; ++i) {
    ReadBlockBytes(&descriptors_[uint64_t(i) * block_size_], GetDescriptorBlock(i), 0, block_size_);
  }
  changed_groups_.Resize(group_count_);

  if (!HasGroupChecksums()) return;
  for (uint32_t group = 0; group < group_count_; ++group) {
    Require(GetGroupDescriptor(group).checksum == GroupDescChecksum(group), kHere.At());
  }
}

}  // namespace extfs
