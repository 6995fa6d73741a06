/*
 * Carries the superblock, the group descriptors and the inodes from memory to the disk's buffers.
 * Changes elsewhere set super_changed_ or a bit in changed_groups_, and a flush writes what is
 * marked and clears the mark. The superblock comes last because its free counts are summed from
 * the descriptors. Before the first change the volume is marked as in use, and this mark has to be
 * on the disk before anything else is written.
 */
#include <algorithm>
#include <cstring>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/extfs/write_order.h"
#include "core/file/filesys/framework/errors.h"

// How the driver's own records reach the disk.

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/write_back"};

}  // namespace

void ExtfsDriver::PrepareToWrite() {
  if (read_only_) throw Common::Error(kHere.At(), Common::kReadOnly);
  FileSystemDriver::PrepareToWrite();
  CollectGroupBlocks();
  // Once the bit is cleared, later calls end here. If SetState fails, the bit is back and
  // marked_in_use_ stays unset, so the next call tries again.
  if (!(super_.state & kUnmounted)) return;
  SetState(super_.state & ~kUnmounted);
  marked_in_use_ = true;
}

void ExtfsDriver::SetState(uint16_t state) {
  const uint16_t before = super_.state;
  const bool changed_before = super_changed_;
  super_.state = state;
  super_changed_ = true;
  try {
    WriteSuperBlock();
    FlushBuffers();
    FlushDisk();
  } catch (...) {
    // A protected disk keeps the old state, and so must the cache.
    super_.state = before;
    // Goes back to the earlier value rather than to false, as other changes to the superblock may
    // still wait to be written.
    super_changed_ = changed_before;
    // Finds the disk block where the superblock's block begins. With 1024-byte blocks on 512-byte
    // disk blocks that's 1 * 2 = 2, with 4096-byte blocks it's 0.
    DiscardBuffer(kSuperBlockOffset / block_size_ * disk_blocks_per_block_);
    throw;
  }
}

void ExtfsDriver::WriteBack() {
  FileSystemDriver::WriteBack();
  if (!inodes_.HaveOldNames()) return;
  // The inodes of removed files had to wait until their names were gone from the disk. Now they
  // can follow in a second pass.
  inodes_.ForgetOldNames();
  FlushMetadata();
  WriteBuffers();
}

void ExtfsDriver::FlushMetadata() {
  Common::FirstFailure failure;
  // A failure in one step doesn't keep the others from being tried. The first one is raised at the
  // end.
  failure.Try([&] { inodes_.WriteBackAll(); });
  failure.Try([&] { WriteGroupDescrs(); });
  failure.Try([&] { WriteSuperBlock(); });
  failure.Raise();
}

// Copies of the table in other groups are for repairs, which bring them up to date themselves.
void ExtfsDriver::WriteGroupDescrs() {
  const uint32_t per_block = block_size_ / descriptor_size_;
  Common::FirstFailure failure;
  for (uint32_t group = 0; group < group_count_; ++group) {
    if (!changed_groups_.Test(group)) continue;
    failure.Try([&] {
      if (HasMetadataChecksums()) {
        // The descriptor holds the checksums of its group's bitmaps, so these are updated before
        // its own checksum is taken.
        GetBlockAllocator().UpdateChecksum(group);
        GetInodeAllocator().UpdateChecksum(group);
      }
      SetGroupDescriptor(group).checksum = GroupDescChecksum(group);
      BufferRef block = GetBlockBuffer(GetDescriptorBlock(group / per_block));
      // With 64 descriptors of 64 bytes in a block, group 70 goes to the table's block 1 at byte 6
      // * 64 = 384.
      memcpy(block.Change(kWriteGroups) + group % per_block * descriptor_size_,
             &GetGroupDescriptor(group), descriptor_size_);
      // Cleared last, so a group that failed stays marked for the next flush.
      changed_groups_.Set(group, false);
    });
  }
  failure.Raise();
}

uint64_t ExtfsDriver::CountFreeBlocks() const {
  uint64_t count = 0;
  for (uint32_t group = 0; group < group_count_; ++group) {
    const GroupDescriptor& descriptor = GetGroupDescriptor(group);
    count += JoinCount(descriptor.free_blocks, descriptor.free_blocks_high);
  }
  return count;
}

void ExtfsDriver::WriteSuperBlock() {
  if (!super_changed_) return;
  const uint64_t free_blocks = CountFreeBlocks();
  uint32_t free_inodes = 0;
  for (uint32_t group = 0; group < group_count_; ++group) {
    const GroupDescriptor& descriptor = GetGroupDescriptor(group);
    free_inodes += JoinCount(descriptor.free_inodes, descriptor.free_inodes_high);
  }
  super_.free_blocks = uint32_t(free_blocks);
  if (Is64Bit()) super_.free_blocks_high = uint32_t(free_blocks >> 32);
  super_.free_inodes = free_inodes;
  if (HasMetadataChecksums()) {
    // Must follow the last change to a field, since the sum covers the new counts too.
    super_.checksum = Crc32c(~0u, &super_, offsetof(SuperBlock, checksum));
  }
  BufferRef block = GetBlockBuffer(kSuperBlockOffset / block_size_);
  block.Change<SuperBlock>(kSuperBlockOffset % block_size_, kWriteFirst) = super_;
  super_changed_ = false;
}

void ExtfsDriver::Free(uint32_t kind, uint64_t first, uint64_t count) {
  if (kind == kFreedBlocks) return GetBlockAllocator().Free(first, count);
  // Each inode is written as deleted before the allocator may give its number to a new file.
  for (uint64_t i = 0; i < count; ++i) ExtfsInode::WriteDeleted(*this, uint32_t(first + i));
  GetInodeAllocator().Free(first, count);
}

uint32_t ExtfsDriver::BlocksOfFreed(uint32_t kind) const {
  // Tells how many disk blocks one freed unit brings back. Freed inodes bring none, as their table
  // keeps its size.
  return kind == kFreedBlocks ? disk_blocks_per_block_ : 0;
}

// Returns whether the volume has the feature afterwards. Volumes before ext4 can gain none but
// kLargeFiles.
bool ExtfsDriver::SetRoCompatFeature(ReadOnlyFeature feature) {
  if (super_.read_only & feature) return true;
  if (feature != kLargeFiles && !IsExt4()) return false;
  // The oldest revision has no features, nor these figures.
  super_.first_inode = ReservedInodes() + 1;
  super_.inode_size = uint16_t(inode_size_);
  // Set after first_inode, because ReservedInodes() goes by the revision. At revision 0 it answers
  // 10, which makes the first inode 11; at revision 1 it would read the field that is being filled
  // in.
  super_.revision = 1;
  super_.read_only |= feature;
  super_changed_ = true;
  return true;
}

}  // namespace extfs
