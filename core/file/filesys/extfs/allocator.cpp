/*
 * Hands out and takes back blocks and inodes as bits in one bitmap per group, and changes the
 * descriptor's free count along with the bits. Allocation goes through Take, which searches from a
 * cursor; freeing and checking go through GetUsedRuns, which first proves the bits set. Both get
 * their bitmaps from GetBitmap, which builds or verifies one before use. The stored checksum lags
 * behind changed bits until UpdateChecksum is called. A new inode also needs UseTable before it's
 * written, and AllocatedBlocks returns its blocks unless they are kept.
 */
#include "core/file/filesys/extfs/allocator.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/extfs/write_order.h"
#include "core/resizer/bitmap.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/allocator"};

// The lowest bit of a byte comes first: index 10 is bit 2 of byte 1.
bool TestBit(const uint8_t* bits, uint32_t index) {
  return bits[index / 8] >> index % 8 & 1;
}

// Returns the first bit from `from` on that is 0, or `size`.
uint32_t FindClearBit(const uint8_t* bits, uint32_t from, uint32_t size) {
  while (from < size && TestBit(bits, from)) {
    // A full byte is skipped whole, but only from its first bit. The step can overshoot: with size
    // 12, a full byte at 8 leads to 16, which the min below brings back to 12.
    from += from % 8 == 0 && bits[from / 8] == 0xFF ? 8 : 1;
  }
  return std::min(from, size);
}

uint32_t CountClearBits(const uint8_t* bits, uint32_t size) {
  uint32_t count = 0;
  for (uint32_t i = 0; i < size / 8; ++i) count += 8u - uint32_t(std::popcount(bits[i]));
  // The bits of a last, partial byte are counted singly, so that those behind `size` stay out of
  // the sum.
  for (uint32_t i = size / 8 * 8; i < size; ++i) count += !TestBit(bits, i);
  return count;
}

}  // namespace

ExtfsObjectAllocator::ExtfsObjectAllocator(ExtfsDriver& driver, const Fields& fields,
                                           uint32_t per_group, uint64_t first, uint64_t start,
                                           uint64_t end)
    : driver_(driver),
      fields_(fields),
      per_group_(per_group),
      first_(first),
      start_(start),
      end_(end),
      cursor_(start) {}

// The run ends at `wanted`, at a used bit or at the group's end, whichever comes first, so callers
// must look at the count they get. It is at least 1, even for a `wanted` of 0.
BlockRun ExtfsObjectAllocator::Take(uint64_t wanted) {
  const uint32_t groups = driver_.GroupCount();
  const uint64_t cursor_group = (cursor_ - first_) / per_group_;
  // This looks through all groups from the cursor on, and at last before the cursor in its own.
  for (uint64_t i = 0; i <= groups; ++i) {
    // With 4 groups and the cursor in group 2 the order is 2, 3, 0, 1, 2. The second visit starts
    // at the group's beginning and finds what lies before the cursor.
    const uint32_t group = uint32_t((cursor_group + i) % groups);
    const uint32_t size = GroupSize(group);
    const uint64_t base = first_ + uint64_t(group) * per_group_;
    // Relative to the group. Taking the larger of `start_` and `base` passes over the objects that
    // aren't given away; when they fill the group, `from` reaches `size` and the group is skipped.
    const uint64_t from = (i == 0 ? cursor_ : std::max(start_, base)) - base;
    // A count of 0 spares loading the bitmap.
    if (from >= size || GetFreeCount(group) == 0) continue;
    BufferRef bitmap = GetBitmap(group);
    const uint32_t bit = FindClearBit(bitmap.Data(), uint32_t(from), size);
    if (bit == size) continue;

    uint32_t end = bit + 1;
    while (end < size && end - bit < wanted && !TestBit(bitmap.Data(), end)) ++end;
    SetBits(group, bitmap, bit, end, true);
    // The cursor stays below `end_`, so the group worked out from it at the next call exists.
    cursor_ = base + end < end_ ? base + end : start_;
    return {base + bit, end - bit};
  }
  throw Common::Error(kHere.At(), Common::kDiskFull);
}

std::vector<ExtfsObjectAllocator::UsedRun> ExtfsObjectAllocator::GetUsedRuns(uint64_t first,
                                                                             uint64_t count) {
  // The order matters: `end_ - first` can't wrap once `first <= end_` holds, and comparing by
  // subtraction avoids an overflow of `first + count`. Objects before `start_` raise too, so
  // reserved inodes can't be freed here.
  Require(first >= start_ && first <= end_ && count <= end_ - first, kHere.At());
  std::vector<UsedRun> runs;
  for (uint64_t moved; count; first += moved, count -= moved) {
    const uint32_t group = uint32_t((first - first_) / per_group_);
    const uint32_t bit = uint32_t((first - first_) % per_group_);
    // Cuts the range at group borders. With 1000 objects per group and `first_` 0, 800 objects
    // from 2500 become bits 500 to 999 of group 2, then 0 to 299 of group 3.
    moved = std::min<uint64_t>(count, GroupSize(group) - bit);
    const uint32_t end = bit + uint32_t(moved);
    const BufferRef& bitmap = runs.emplace_back(group, bit, end, GetBitmap(group)).bitmap;
    for (uint32_t i = bit; i < end; ++i) Require(TestBit(bitmap.Data(), i), kHere.At());
  }
  return runs;
}

void ExtfsObjectAllocator::Free(uint64_t first, uint64_t count) {
  // The whole range is checked before the first bit is cleared, so a free object at its end raises
  // while the earlier groups are still untouched.
  for (UsedRun& run : GetUsedRuns(first, count)) {
    SetBits(run.group, run.bitmap, run.first, run.end, false);
  }
}

uint32_t ExtfsObjectAllocator::GroupSize(uint32_t group) const {
  // With 1000 objects per group and 2500 in all, group 2 has min(1000, 500) = 500.
  return uint32_t(std::min<uint64_t>(per_group_, end_ - first_ - uint64_t(group) * per_group_));
}

uint32_t ExtfsObjectAllocator::GetFreeCount(uint32_t group) const {
  const GroupDescriptor& descriptor = driver_.GetGroupDescriptor(group);
  return driver_.JoinCount(descriptor.*fields_.free_count, descriptor.*fields_.free_count_high);
}

void ExtfsObjectAllocator::SetFreeCount(uint32_t group, uint32_t count) {
  GroupDescriptor& descriptor = driver_.SetGroupDescriptor(group);
  driver_.SplitCount(count, descriptor.*fields_.free_count, descriptor.*fields_.free_count_high);
}

uint64_t ExtfsObjectAllocator::GetBitmapBlock(uint32_t group) const {
  const GroupDescriptor& descriptor = driver_.GetGroupDescriptor(group);
  return driver_.Join(descriptor.*fields_.bitmap, descriptor.*fields_.bitmap_high);
}

FileSystemBufferHolder::BufferRef ExtfsObjectAllocator::GetBitmap(uint32_t group) {
  const GroupDescriptor& descriptor = driver_.GetGroupDescriptor(group);
  if (driver_.HasGroupChecksums() && descriptor.flags & fields_.no_bitmap) {
    const std::vector<uint8_t> made = MakeBitmap(group);
    // A descriptor whose free count contradicts the computed bitmap raises here, before the
    // bitmap's block or the flag is changed.
    Require(CountClearBits(made.data(), GroupSize(group)) == GetFreeCount(group), kHere.At());
    BufferRef bitmap = driver_.GetBlockBuffer(GetBitmapBlock(group), true);
    std::copy(made.begin(), made.end(), bitmap.Change(kWriteGroups));
    // With the flag left on, the next call would build a fresh bitmap over this one and lose what
    // was allocated since.
    driver_.SetGroupDescriptor(group).flags &= ~fields_.no_bitmap;
    MarkBufferVerified(bitmap);
    return bitmap;
  }
  const BufferRef bitmap = driver_.GetBlockBuffer(GetBitmapBlock(group));
  // A verified bitmap may have changed since its checksum was stored, so comparing it again would
  // raise for good data.
  if (IsBufferVerified(bitmap)) return bitmap;
  if (driver_.HasMetadataChecksums()) {
    const uint32_t stored =
        driver_.JoinCount(descriptor.*fields_.checksum, descriptor.*fields_.checksum_high);
    const uint32_t sum = Checksum(bitmap);
    // Without the 64-bit format only the low half is compared: a sum of 0x1234ABCD counts as
    // 0xABCD.
    Require(stored == (driver_.Is64Bit() ? sum : uint16_t(sum)), kHere.At());
  }
  // From here on the count changes with the bitmap, so it must be right.
  const uint32_t free_count = CountClearBits(bitmap.Data(), GroupSize(group));
  if (free_count != GetFreeCount(group)) SetFreeCount(group, free_count);
  MarkBufferVerified(bitmap);
  return bitmap;
}

void ExtfsObjectAllocator::SetBits(uint32_t group, BufferRef& bitmap, uint32_t from, uint32_t to,
                                   bool used) {
  resizer::SetBits(bitmap.Change(kWriteGroups), from, to, used);
  // The bits must all have had the opposite state before, since the count moves by the length of
  // the range. Unsigned wrapping does the subtraction: marking 5 to 8 as used adds 5 - 8, and 20
  // becomes 17.
  SetFreeCount(group, GetFreeCount(group) + (used ? from - to : to - from));
}

// A bitmap that has changed is in the cache until it's written.
void ExtfsObjectAllocator::UpdateChecksum(uint32_t group) {
  const BufferRef bitmap = driver_.FindBuffer(GetBitmapBlock(group) * driver_.DiskBlocksPerBlock());
  // A bitmap that was never verified gets no new checksum, since that would make damage in it look
  // valid.
  if (!bitmap || !IsBufferVerified(bitmap)) return;
  const uint32_t sum = Checksum(bitmap);
  GroupDescriptor& descriptor = driver_.SetGroupDescriptor(group);
  driver_.SplitCount(sum, descriptor.*fields_.checksum, descriptor.*fields_.checksum_high);
}

uint32_t ExtfsObjectAllocator::Checksum(const BufferRef& bitmap) const {
  // Covers the bits of a full group even for a smaller last one, so the bits behind its end count
  // as well.
  return Crc32c(driver_.ChecksumSeed(), bitmap.Data(), per_group_ / 8);
}

// Bit 0 of group 0 stands for `first_data_block`: where that is 1, block 1 has bit 0. Start and
// first are the same, so no blocks are held back here.
ExtfsBlockAllocator::ExtfsBlockAllocator(ExtfsDriver& driver)
    : ExtfsObjectAllocator(driver,
                           {&GroupDescriptor::block_bitmap, &GroupDescriptor::block_bitmap_high,
                            &GroupDescriptor::free_blocks, &GroupDescriptor::free_blocks_high,
                            &GroupDescriptor::block_bitmap_checksum,
                            &GroupDescriptor::block_bitmap_checksum_high, kNoBlockBitmap},
                           driver.Super().blocks_per_group, driver.Super().first_data_block,
                           driver.Super().first_data_block, driver.BlocksCount()) {}

void ExtfsBlockAllocator::Free(uint64_t block, uint64_t count) {
  // This comes first because it raises for a block that is free; the cached contents are then
  // still there.
  ExtfsObjectAllocator::Free(block, count);
  driver_.DiscardBuffer(block * driver_.DiskBlocksPerBlock(), count * driver_.DiskBlocksPerBlock());
}

// Copies of the superblock and the descriptors are in use, and the group's own bitmaps and inode
// table, as far as they lie in it. Behind the group's end all bits are set.
std::vector<uint8_t> ExtfsBlockAllocator::MakeBitmap(uint32_t group) {
  std::vector<uint8_t> bitmap(driver_.BytesPerBlock(), 0xFF);
  const uint32_t size = GroupSize(group);
  // Starts from all bits set and clears those between the leading descriptor blocks and the
  // group's end. The min keeps the range from turning backwards in a group shorter than those
  // blocks.
  resizer::SetBits(bitmap.data(), std::min(driver_.CountDescriptorBlocks(group), size), size,
                   false);

  const GroupDescriptor& descriptor = driver_.GetGroupDescriptor(group);
  const uint64_t start = driver_.GetGroupStart(group);
  const auto use = [&](uint64_t block, uint32_t count) {
    for (; count; ++block, --count) {
      // A group's bitmaps and table may lie in another group, and such blocks have no bit here.
      // Testing `block < start` first keeps the subtraction from wrapping. With start 32768, block
      // 40000 gets bit 7232.
      if (block < start || block - start >= size) continue;
      resizer::SetBits(bitmap.data(), uint32_t(block - start), uint32_t(block - start) + 1, true);
    }
  };
  use(driver_.Join(descriptor.block_bitmap, descriptor.block_bitmap_high), 1);
  use(driver_.Join(descriptor.inode_bitmap, descriptor.inode_bitmap_high), 1);
  use(driver_.Join(descriptor.inode_table, descriptor.inode_table_high),
      driver_.InodeTableBlocks());
  return bitmap;
}

// The objects are the inodes' indexes.
ExtfsInodeAllocator::ExtfsInodeAllocator(ExtfsDriver& driver)
    : ExtfsObjectAllocator(driver,
                           {&GroupDescriptor::inode_bitmap, &GroupDescriptor::inode_bitmap_high,
                            &GroupDescriptor::free_inodes, &GroupDescriptor::free_inodes_high,
                            &GroupDescriptor::inode_bitmap_checksum,
                            &GroupDescriptor::inode_bitmap_checksum_high, kNoInodeBitmap},
                           driver.Super().inodes_per_group, 0, driver.ReservedInodes(),
                           driver.Super().inodes_count) {}

std::vector<uint8_t> ExtfsInodeAllocator::MakeBitmap(uint32_t group) {
  const uint32_t size = GroupSize(group);
  std::vector<uint8_t> bitmap(driver_.BytesPerBlock(), 0xFF);
  resizer::SetBits(bitmap.data(), 0, size, false);
  GroupDescriptor& descriptor = driver_.SetGroupDescriptor(group);
  // Counts the whole group as never used, so that UseTable zeroes the table from its first block
  // on.
  driver_.SplitCount(size, descriptor.unused_inodes, descriptor.unused_inodes_high);
  return bitmap;
}

// What lies in the table behind the inodes that were ever in use can be anything. A check would
// take it for damage, and clear the good ones that share a block with it. The disk gets the zeros
// at once, so that what comes there later keeps its place in the order.
void ExtfsInodeAllocator::UseTable(uint32_t index) {
  const uint32_t per_group = driver_.Super().inodes_per_group;
  const uint32_t per_block = driver_.BytesPerBlock() / driver_.InodeSize();
  const uint32_t in_group = index % per_group;
  GroupDescriptor& descriptor = driver_.SetGroupDescriptor(index / per_group);
  const uint32_t unused =
      driver_.JoinCount(descriptor.unused_inodes, descriptor.unused_inodes_high);
  const uint32_t behind = per_group - 1 - in_group;
  // `behind` is the number of inodes after this one. When it isn't below `unused`, the inode lies
  // in the part already in use, and nothing needs zeroing.
  if (!driver_.HasGroupChecksums() || behind >= unused) return;
  const uint64_t table = driver_.Join(descriptor.inode_table, descriptor.inode_table_high);
  // The min keeps a damaged count above `per_group` from wrapping this.
  const uint32_t used = per_group - std::min(unused, per_group);
  // Rounding up spares a block that still holds used inodes. With 8192 inodes per group, 16 per
  // block and 8170 unused, 22 are used; inode 40 then zeroes from (22 + 15) / 16 = 2 to 40 / 16 =
  // 2, and the unused count falls to 8151.
  for (uint32_t i = (used + per_block - 1) / per_block; i <= in_group / per_block; ++i) {
    BufferRef block = driver_.GetBlockBuffer(table + i, true);
    memset(block.Change(FileSystemDriver::kWriteFirst), 0, driver_.BytesPerBlock());
    driver_.WriteNewBuffer(block);
  }
  // Lowered only after the zeros are written: if a write raises, the old count still marks these
  // inodes as unused.
  driver_.SplitCount(behind, descriptor.unused_inodes, descriptor.unused_inodes_high);
}

void ExtfsInodeAllocator::CountDirectory(uint32_t index, int32_t more) {
  GroupDescriptor& descriptor =
      driver_.SetGroupDescriptor(index / driver_.Super().inodes_per_group);
  const uint32_t count = driver_.JoinCount(descriptor.directories, descriptor.directories_high);
  if (count == 0 && more < 0) return;  // on a damaged volume
  // A negative `more` works by wrapping: 3 and -1 give 2. From 0 it would give 0xFFFFFFFF, hence
  // the return above.
  driver_.SplitCount(count + uint32_t(more), descriptor.directories, descriptor.directories_high);
}

// The run can be shorter than `wanted`; Run tells what was really taken.
AllocatedBlocks::AllocatedBlocks(ExtfsDriver& driver, uint64_t wanted)
    : driver_(driver), run_(driver.GetBlockAllocator().Allocate(wanted)) {
  driver.CheckFileBlocks(run_.block, run_.count);
}

AllocatedBlocks::~AllocatedBlocks() {
  // Also true of an object that was moved from, so each run is given back at most once.
  if (kept_) return;
  try {
    driver_.GetBlockAllocator().Free(run_.block, run_.count);
  } catch (...) {
    // An exception that left a destructor would end the program, so the driver keeps the failure
    // instead.
    driver_.KeepFailure(CaughtVolumeError());
  }
}

}  // namespace extfs
