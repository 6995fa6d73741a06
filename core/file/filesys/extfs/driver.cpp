/*
 * Turns block and inode numbers into places on the disk, hands out the allocators, block maps and
 * open files, and marks the volume as sound when it closes. Numbers are checked against the volume
 * before they are used for access, and writes of file content go through the stricter
 * CheckFileBlocks. Allocators are built on first use, while open_files_ lets users of one inode
 * share one file object.
 */
#include "core/file/filesys/extfs/driver.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/directory.h"
#include "core/file/filesys/extfs/file.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/driver"};

}  // namespace

// Where quotas are kept, they don't know of the changes, and a check must count anew.
ExtfsDriver::~ExtfsDriver() {
  ClearDirectoryCache();
  // The order counts: the state may say "unmounted" only after the flush has succeeded, and only
  // if this driver had marked the volume as in use.
  if (!FlushAtEnd() || !marked_in_use_ || NeedsCheck() || super_.read_only & kQuota) return;
  RunAtEnd([&] { SetState(super_.state | kUnmounted); });
}

std::unique_ptr<FileSystemDriver::DirectoryObject> ExtfsDriver::OpenDirById(uint64_t id) {
  return std::make_unique<ExtfsDirectory>(*this, id);
}

bool ExtfsDriver::IsExt4() const {
  constexpr uint32_t kNewIncompatible = kExtents | k64Bit | kMountProtection | kFlexGroups;
  constexpr uint32_t kNewReadOnly =
      kHugeFiles | kGroupChecksums | kManyLinks | kExtraInodeSize | kMetadataChecksums;
  return super_.incompatible & kNewIncompatible || super_.read_only & kNewReadOnly ||
         block_size_ > 8192;
}

const char* ExtfsDriver::FSType() {
  if (IsExt4()) return "Ext4";
  return super_.compatible & kHasJournal ? "Ext3" : "Ext2";
}

void ExtfsDriver::GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) {
  *total = blocks_count_ * block_size_;
  *free = *available = CountFreeBlocks() * block_size_;
}

void ExtfsDriver::GetVolumeLabel(char16_t* buffer, uint32_t units) {
  CopyLabel(buffer, units, super_.volume_name, sizeof(super_.volume_name));
}

void ExtfsDriver::CheckBlocks(uint64_t block, uint64_t count) const {
  // Subtracting avoids the overflow that block + count could have. Of 1000 blocks, 10 from block
  // 990 pass and 11 don't.
  if (block >= blocks_count_ || count > blocks_count_ - block) {
    throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
}

FileSystemBufferHolder::BufferRef ExtfsDriver::GetBlockBuffer(uint64_t block, bool no_read) {
  CheckBlocks(block, 1);
  return GetBuffer(block * disk_blocks_per_block_, disk_blocks_per_block_, no_read);
}

void ExtfsDriver::ReadBlockBytes(void* to, uint64_t block, uint64_t offset, uint64_t size) {
  if (size == 0) return;
  // Counts the blocks touched: with blocks of 4096 bytes, 200 bytes from offset 4000 end at byte
  // 4199, in the second block. Size 0 has to return earlier, or the subtraction could wrap round.
  CheckBlocks(block, (offset + size - 1) / block_size_ + 1);
  ReadBytes(to, block * block_size_ + offset, size, disk_blocks_per_block_, 0);
}

void ExtfsDriver::WriteBlockBytes(const void* from, uint64_t block, uint64_t offset, uint64_t size,
                                  uint64_t filled) {
  if (size == 0) return;
  CheckFileBlocks(block, (offset + size - 1) / block_size_ + 1);
  const uint64_t start = block * block_size_;
  WriteBytes(from, start + offset, size, disk_blocks_per_block_, 0, start + filled);
}

void ExtfsDriver::ZeroBlocks(uint64_t block, uint64_t count) {
  if (count == 0) return;
  CheckFileBlocks(block, count);
  WriteZeros(block * disk_blocks_per_block_, count * disk_blocks_per_block_);
}

FileSystemBufferHolder::BufferRef ExtfsDriver::GetInodeData(uint64_t index, uint32_t& offset) {
  if (index >= super_.inodes_count || IsInodeExcluded(uint32_t(index))) {
    throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  // With blocks of 4096, inodes of 256 and 8192 inodes per group, index 8230 is number 38 in group
  // 1. At 16 per block, that is block 2 of the table, offset 6 * 256 = 1536.
  const uint32_t per_block = block_size_ / inode_size_;
  const uint32_t in_group = uint32_t(index) % super_.inodes_per_group;
  offset = in_group % per_block * inode_size_;
  const GroupDescriptor& group = GetGroupDescriptor(uint32_t(index) / super_.inodes_per_group);
  return GetBlockBuffer(Join(group.inode_table, group.inode_table_high) + in_group / per_block);
}

bool ExtfsDriver::IsInodeExcluded(uint32_t index) const {
  if (filter_size_ == 0) return false;
  // Index 11 is bit 3 of byte 1. Inodes beyond the filter's end are hidden, but an empty filter
  // hides none.
  return index >= filter_size_ || !(filter_[index / 8] >> index % 8 & 1);
}

uint32_t ExtfsDriver::InodeChecksumSeed(uint32_t index, uint32_t generation) const {
  // Fixed to little-endian, so that the checksum doesn't depend on the processor.
  const little_uint32_t input[] = {little_uint32_t(index + 1), little_uint32_t(generation)};
  return Crc32c(checksum_seed_, input, sizeof(input));
}

InodeLocationProcessor& ExtfsDriver::GetLocationProcessor(uint32_t inode_flags) {
  if (!(inode_flags & kHasExtents)) return indirect_maps_;
  if (!(super_.incompatible & kExtents)) throw Common::Error(kHere.At(), Common::kFileCorrupted);
  return extent_trees_;
}

ExtfsBlockAllocator& ExtfsDriver::GetBlockAllocator() {
  if (!block_allocator_) block_allocator_.emplace(*this);
  return *block_allocator_;
}

ExtfsInodeAllocator& ExtfsDriver::GetInodeAllocator() {
  if (!inode_allocator_) inode_allocator_.emplace(*this);
  return *inode_allocator_;
}

ExtfsFile* ExtfsDriver::FindFileObject(uint32_t inode_index) const {
  const auto found = open_files_.find(inode_index);
  return found == open_files_.end() ? nullptr : found->second;
}

boost::intrusive_ptr<ExtfsFile> ExtfsDriver::GetFileObject(const InodeRef& inode) {
  // The map holds plain pointers that don't keep a file alive, so ForgetFileObject must drop the
  // entry before the file is gone.
  ExtfsFile*& file = open_files_[inode->Index()];
  if (!file) file = new ExtfsFile(*this, inode);
  return file;
}

}  // namespace extfs
