/*
 * Maps a file's blocks to the volume through the inode's slots: the first 12 name data blocks, the
 * later ones lead to trees of one, two and three levels of indirect blocks. An entry of 0 is a
 * hole as wide as all that it would cover. GetPath picks the slot, and Lookup and MapBlocks go
 * down from there, dividing the span at each level. MapBlocks fills holes, within the bounds that
 * MostAtOnce gives, and Free makes them again.
 */
#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/indirect_map"};

constexpr uint32_t kDirectBlocks = 12;
constexpr uint32_t kSlots = std::extent_v<decltype(InodeRecord::block_area)>;

// Where a block of the file stands below the inode's slots.
struct Place {
  uint32_t slot;
  uint64_t span;   // blocks of the file that the slot covers
  uint64_t index;  // of the block among them
};

// With 1024 entries per block, block 1041 passes the 12 direct slots and the 1024 blocks of slot
// 12, and comes out as slot 13, span 1048576, index 5. A block past the last slot raises
// kSeekFailed.
Place GetPath(uint64_t block, uint32_t per_block) {
  if (block < kDirectBlocks) return {uint32_t(block), 1, 0};
  block -= kDirectBlocks;
  uint64_t span = per_block;
  for (uint32_t slot = kDirectBlocks; slot < kSlots; ++slot, span *= per_block) {
    if (block < span) return {slot, span, block};
    block -= span;
  }
  throw Common::Error(kHere.At(), Common::kSeekFailed);
}

}  // namespace

uint32_t LegacyLocationProcessor::PerBlock() const {
  return driver_.BytesPerBlock() / sizeof(little_uint32_t);
}

uint64_t LegacyLocationProcessor::GetMaxBlocks() const {
  const uint64_t per_block = PerBlock();
  return kDirectBlocks + per_block * (1 + per_block * (1 + per_block));
}

// This can be an indirect block, when the direct slots are all holes. 0 means that the inode has
// none.
uint64_t LegacyLocationProcessor::GetFirstBlock(const InodeRecord& inode) const {
  for (const uint32_t block : inode.block_area) {
    if (block) return block;
  }
  return 0;
}

FileRun LegacyLocationProcessor::Lookup(ExtfsInode& inode, uint64_t block) {
  const uint32_t per_block = PerBlock();
  auto [slot, span, index] = GetPath(block, per_block);
  const little_uint32_t* entry = inode.Record().block_area + slot;
  // Only direct slots can join into one run. Each later slot covers a different span and is looked
  // at alone.
  const little_uint32_t* end = inode.Record().block_area + std::max(slot + 1, kDirectBlocks);
  FileSystemBufferHolder::BufferRef node;
  for (uint32_t level = 0;; ++level) {
    uint64_t count = 1;
    if (*entry == 0) {
      while (entry + count != end && entry[count] == 0) ++count;
      // The run stops at the node's end even where the hole goes on, so a caller may have to ask
      // again from there.
      return {kHole, count * span - index};
    }
    if (span == 1) {
      while (entry + count != end && entry[count] == *entry + count) ++count;
      return {*entry, count};
    }
    node = inode.Path().GetIndirect(*entry, level);
    span /= per_block;
    // Index 3000 below slot 13 takes entry 2 of the first node and goes on with index 952.
    entry = &node.At<little_uint32_t>(index / span * sizeof(*entry));
    end = &node.At<little_uint32_t>(0) + per_block;
    index %= span;
  }
}

void LegacyLocationProcessor::InitBlockMap(InodeRecord& inode) const {
  memset(inode.block_area, 0, sizeof(inode.block_area));
}

// Counts the blocks up to the end of the last indirect block, or of the inode's own entries.
uint64_t LegacyLocationProcessor::MostAtOnce(uint64_t block) const {
  if (block < kDirectBlocks) return kDirectBlocks - block;
  // Deeper trees begin at multiples of the node size too, so this holds for them: block 1040 is
  // entry 4 of its node and leaves 1020.
  return PerBlock() - (block - kDirectBlocks) % PerBlock();
}

void LegacyLocationProcessor::MapBlocks(ExtfsInode& inode, uint64_t block, const BlockRun& run,
                                        MappedBlocks kind) {
  if (kind != kFilledBlocks) throw Common::Error(kHere.At(), Common::kNotSupported);
  if (run.block + run.count - 1 > UINT32_MAX) throw Common::Error(kHere.At(), Common::kDiskFull);
  const uint32_t per_block = PerBlock();
  // This follows the map as far as it leads, to an entry that is 0: number `at` in the node or in
  // the inode.
  auto [at, span, index] = GetPath(block, per_block);
  FileSystemBufferHolder::BufferRef node;
  for (uint32_t level = 0; span > 1; ++level) {
    const uint32_t next =
        node ? node.At<little_uint32_t>(at * sizeof(next)) : inode.Record().block_area[at];
    if (next == 0) break;
    node = inode.Path().GetIndirect(next, level);
    span /= per_block;
    at = uint32_t(index / span);
    index %= span;
  }

  const auto fill = [&](little_uint32_t* entries) {
    for (uint32_t i = 0; i < run.count; ++i) entries[i] = uint32_t(run.block) + i;
  };
  // What is missing below becomes a tree of its own first, from its leaf up.
  std::vector<AllocatedBlocks> taken;
  for (uint64_t covered = 1; covered < span; covered *= per_block) {
    // This must come before emplace_back, which makes the new block the last one.
    const uint32_t below = taken.empty() ? 0 : uint32_t(taken.back().Run().block);
    const uint64_t missing = taken.emplace_back(driver_, 1).Run().block;
    if (missing > UINT32_MAX) throw Common::Error(kHere.At(), Common::kDiskFull);
    auto buffer = driver_.GetBlockBuffer(missing, true);
    // Entries that aren't filled below must read as holes.
    memset(buffer.Change(), 0, driver_.BytesPerBlock());
    auto* entries = reinterpret_cast<little_uint32_t*>(buffer.Change());
    // For index 3000 this is entry 952 in the leaf and entry 2 in the node above it.
    entries += index / covered % per_block;
    if (covered == 1) {
      fill(entries);
    } else {
      *entries = below;
    }
  }
  inode.SetBlockCount(inode.GetBlockCount() + run.count + taken.size());

  // The file's map is first touched here, when the new tree is complete. Until then an exception
  // leaves it as it was.
  little_uint32_t* const entries =
      node ? reinterpret_cast<little_uint32_t*>(node.Change()) : inode.Change().block_area;
  if (taken.empty()) {
    fill(entries + at);
  } else {
    entries[at] = uint32_t(taken.back().Run().block);
  }
  for (AllocatedBlocks& blocks : taken) blocks.Keep();
}

void LegacyLocationProcessor::Free(ExtfsInode& inode, uint64_t first, uint64_t end,
                                   ExtentList& released) {
  const uint32_t per_block = PerBlock();
  // Entries that become 0 in nodes that stay.
  struct Gap {
    FileSystemBufferHolder::BufferRef node;
    // Numbers of entries in the node, not blocks of the file; the end is exclusive.
    uint64_t first;
    uint64_t end;
  };
  std::vector<Gap> gaps;
  // Goes through a tree that covers the file's blocks from `start` to before `behind`.
  const auto collect = [&](const auto& self, uint32_t block, uint64_t start,
                           uint64_t behind) -> void {
    if (block == 0 || behind <= first || start >= end) return;
    // A block that also covers something outside the range stays. The others go, with all that
    // lies below them.
    const bool stays = start < first || behind > end;
    if (!stays) released.Append(block);
    if (behind - start == 1) return;
    const auto node = driver_.GetBlockBuffer(block);
    const uint64_t below = (behind - start) / per_block;
    for (uint64_t i = 0; i < per_block; ++i) {
      self(self, node.At<little_uint32_t>(i * sizeof(little_uint32_t)), start + i * below,
           start + (i + 1) * below);
    }
    if (!stays) return;
    // Rounds inwards, so that only entries wholly in the range are cleared. In a node that starts
    // at 1036 with 1024 blocks per entry, freeing from 2000 on keeps entry 0 and clears from entry
    // 1.
    const uint64_t from = (std::max(first, start) - start + below - 1) / below;
    const uint64_t to = (std::min(end, behind) - start) / below;
    if (from < to) gaps.push_back({node, from, to});
  };
  std::vector<uint32_t> empty_slots;
  uint64_t start = 0;
  uint64_t span = 1;
  // The step adds the old span before the body widens it: slot 12 starts at 12, slot 13 at 1036.
  for (uint32_t slot = 0; slot < kSlots; ++slot, start += span) {
    if (slot >= kDirectBlocks) span *= per_block;
    collect(collect, inode.Record().block_area[slot], start, start + span);
    if (start >= first && start + span <= end) empty_slots.push_back(slot);
  }
  released.Check();

  // Changes begin only after the whole walk, so a node that can't be read leaves the map as it
  // was.
  for (Gap& gap : gaps) {
    auto* const entries = reinterpret_cast<little_uint32_t*>(gap.node.Change());
    std::fill(entries + gap.first, entries + gap.end, 0);
  }
  for (const uint32_t slot : empty_slots) inode.Change().block_area[slot] = 0;
}

}  // namespace extfs
