/*
 * Locates the group descriptors, the blocks of metadata and the superblock copies of a volume, and
 * computes the descriptors' checksums. Descriptors lie in one array, a fixed stride apart, and
 * whoever changes one takes it from SetGroupDescriptor, which notes the group as changed.
 * CollectGroupBlocks must have built its sorted list before CheckFileBlocks can hold a file's
 * blocks against it.
 */
#include <algorithm>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"

// The block groups and their descriptors.

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/groups"};

}  // namespace

const GroupDescriptor& ExtfsDriver::GetGroupDescriptor(uint32_t group) const {
  Require(group < group_count_, kHere.At());
  return reinterpret_cast<const GroupDescriptor&>(descriptors_[uint64_t(group) * descriptor_size_]);
}

GroupDescriptor& ExtfsDriver::SetGroupDescriptor(uint32_t group) {
  auto& descriptor = const_cast<GroupDescriptor&>(GetGroupDescriptor(group));
  changed_groups_.Set(group);
  return descriptor;
}

void ExtfsDriver::SplitCount(uint32_t count, little_uint16_t& low, little_uint16_t& high) const {
  low = uint16_t(count);
  // Without 64-bit descriptors the high field would lie past the 32 bytes of this one, so it must
  // stay untouched. A count of 0x12345 gives 0x2345 and 1.
  if (Is64Bit()) high = uint16_t(count >> 16);
}

void ExtfsDriver::CollectGroupBlocks() {
  // The first run covers everything up to the end of the descriptor table. It begins at block 0,
  // so CheckFileBlocks finds a run at or before any block.
  std::vector<BlockRun> runs{{0, super_.first_data_block + 1 + uint64_t(descriptors_together_)}};
  for (uint32_t group = 0; group < group_count_; ++group) {
    const GroupDescriptor& descriptor = GetGroupDescriptor(group);
    runs.push_back({Join(descriptor.block_bitmap, descriptor.block_bitmap_high), 1});
    runs.push_back({Join(descriptor.inode_bitmap, descriptor.inode_bitmap_high), 1});
    runs.push_back({Join(descriptor.inode_table, descriptor.inode_table_high), InodeTableBlocks()});
  }
  std::ranges::sort(runs, {}, &BlockRun::block);
  group_blocks_ = std::move(runs);
}

void ExtfsDriver::CheckFileBlocks(uint64_t block, uint64_t count) const {
  CheckBlocks(block, count);
  const auto next = std::ranges::upper_bound(group_blocks_, block, {}, &BlockRun::block);
  Require(next == group_blocks_.end() || next->block - block >= count, kHere.At());
  // The last run that starts at or before the block must end before it: with 4 blocks from 100 on,
  // 103 fails and 104 passes.
  Require(block - next[-1].block >= next[-1].count, kHere.At());
}

// The descriptors are a table behind the superblock. With meta groups it ends early, and the rest
// lies in pieces of one block, each in the first group that it describes.
uint64_t ExtfsDriver::GetDescriptorBlock(uint32_t index) const {
  if (index < descriptors_together_) return super_.first_data_block + 1 + uint64_t(index);
  // With 64 descriptors per block, index 3 gives group 192. The piece lies one block further on
  // where a superblock copy comes first.
  const uint64_t group = uint64_t(index) * (block_size_ / descriptor_size_);
  return GetGroupStart(group) + HasSuperBlockCopy(group);
}

bool ExtfsDriver::HasSuperBlockCopy(uint64_t group) const {
  if (super_.compatible & kTwoSuperBlockCopies) {
    return group == 0 || group == super_.copy_groups[0] || group == super_.copy_groups[1];
  }
  if (!(super_.read_only & kSparseSuperBlocks) || group <= 1) return true;
  for (const uint64_t base : {3, 5, 7}) {
    // Group 49 stops at 81, at 125 and then at 49, a power of 7. Group 15 stops at 27, 25 and 49,
    // and has no copy.
    uint64_t power = base;
    while (power < group) power *= base;
    if (power == group) return true;
  }
  return false;
}

uint32_t ExtfsDriver::CountDescriptorBlocks(uint32_t group) const {
  const bool has_super_block = HasSuperBlockCopy(group);
  const uint32_t per_block = block_size_ / descriptor_size_;
  if (group / per_block < descriptors_together_) {
    return has_super_block ? 1 + descriptors_together_ + super_.reserved_descriptor_blocks : 0;
  }
  // The second and the last group that a block of descriptors tells of have copies of it.
  return has_super_block + ((group + 1) % per_block < 3);
}

uint16_t ExtfsDriver::GroupDescChecksum(uint32_t group) const {
  constexpr uint32_t kBefore = offsetof(GroupDescriptor, checksum);
  constexpr uint32_t kBehind = kBefore + sizeof(GroupDescriptor::checksum);
  const uint8_t* descriptor = reinterpret_cast<const uint8_t*>(&GetGroupDescriptor(group));
  const little_uint32_t number(group);
  if (HasMetadataChecksums()) {
    uint32_t crc = Crc32c(checksum_seed_, &number, sizeof(number));
    crc = Crc32c(crc, descriptor, kBefore);
    // The CRC32C counts the checksum field as zeros, while the CRC16 below leaves it out
    // altogether.
    crc = Crc32c(crc, "\0", sizeof(GroupDescriptor::checksum));
    return uint16_t(Crc32c(crc, descriptor + kBehind, descriptor_size_ - kBehind));
  }
  uint16_t crc = Crc16(0xFFFF, super_.uuid, sizeof(super_.uuid));
  crc = Crc16(crc, &number, sizeof(number));
  crc = Crc16(crc, descriptor, kBefore);
  return Crc16(crc, descriptor + kBehind, descriptor_size_ - kBehind);
}

}  // namespace extfs
