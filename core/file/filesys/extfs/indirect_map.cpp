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
  const little_uint32_t* end = inode.Record().block_area + std::max(slot + 1, kDirectBlocks);
  FileSystemBufferHolder::BufferRef node;
  for (uint32_t level = 0;; ++level) {
    uint64_t count = 1;
    if (*entry == 0) {
      while (entry + count != end && entry[count] == 0) ++count;
      return {kHole, count * span - index};
    }
    if (span == 1) {
      while (entry + count != end && entry[count] == *entry + count) ++count;
      return {*entry, count};
    }
    node = inode.Path().GetIndirect(*entry, level);
    span /= per_block;
    entry = &node.At<little_uint32_t>(index / span * sizeof(*entry));
    end = &node.At<little_uint32_t>(0) + per_block;
    index %= span;
  }
}

void LegacyLocationProcessor::InitBlockMap(InodeRecord& inode) const {
  memset(inode.block_area, 0, sizeof(inode.block_area));
}

// Up to the end of the last indirect block, or of the inode's own entries.
uint64_t LegacyLocationProcessor::MostAtOnce(uint64_t block) const {
  if (block < kDirectBlocks) return kDirectBlocks - block;
  return PerBlock() - (block - kDirectBlocks) % PerBlock();
}

void LegacyLocationProcessor::MapBlocks(ExtfsInode& inode, uint64_t block, const BlockRun& run,
                                        bool) {
  if (run.block + run.count - 1 > UINT32_MAX) throw Common::Error(kHere.At(), Common::kDiskFull);
  const uint32_t per_block = PerBlock();
  // As far as the map leads: to the entry, number `at` in the node or the inode, that is 0.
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
    const uint32_t below = taken.empty() ? 0 : uint32_t(taken.back().Run().block);
    const uint64_t missing = taken.emplace_back(driver_, 1).Run().block;
    if (missing > UINT32_MAX) throw Common::Error(kHere.At(), Common::kDiskFull);
    auto buffer = driver_.GetBlockBuffer(missing, true);
    memset(buffer.Change(), 0, driver_.BytesPerBlock());
    auto* entries = reinterpret_cast<little_uint32_t*>(buffer.Change());
    entries += index / covered % per_block;
    if (covered == 1) {
      fill(entries);
    } else {
      *entries = below;
    }
  }
  inode.SetBlockCount(inode.GetBlockCount() + run.count + taken.size());

  little_uint32_t* const entries =
      node ? reinterpret_cast<little_uint32_t*>(node.Change()) : inode.Change().block_area;
  if (taken.empty()) {
    fill(entries + at);
  } else {
    entries[at] = uint32_t(taken.back().Run().block);
  }
  for (AllocatedBlocks& blocks : taken) blocks.Keep();
}

void LegacyLocationProcessor::Free(ExtfsInode& inode, uint64_t first, ExtentList& released) {
  const uint32_t per_block = PerBlock();
  // Nodes that stay without their last entries, and how many stay.
  std::vector<std::pair<FileSystemBufferHolder::BufferRef, uint32_t>> cut;
  // For a tree that covers `span` blocks of the file, of which the first `kept` stay.
  const auto collect = [&](const auto& self, uint32_t block, uint64_t span, uint64_t kept) -> void {
    if (block == 0 || kept >= span) return;
    if (kept == 0) released.Append(block);
    if (span == 1) return;
    const auto node = driver_.GetBlockBuffer(block);
    const uint64_t below = span / per_block;
    for (uint64_t i = kept / below; i < per_block; ++i) {
      self(self, node.At<little_uint32_t>(i * sizeof(little_uint32_t)), below,
           kept > i * below ? kept - i * below : 0);
    }
    if (kept) cut.emplace_back(node, uint32_t((kept + below - 1) / below));
  };
  uint32_t kept_slots = 0;
  uint64_t start = 0;
  uint64_t span = 1;
  for (uint32_t slot = 0; slot < kSlots; ++slot) {
    if (slot >= kDirectBlocks) span *= per_block;
    const uint64_t kept = first > start ? first - start : 0;
    collect(collect, inode.Record().block_area[slot], span, kept);
    if (kept) kept_slots = slot + 1;
    start += span;
  }
  released.Sorted();

  for (auto& [node, kept] : cut) {
    const uint32_t size = kept * sizeof(little_uint32_t);
    memset(node.Change() + size, 0, node.Size() - size);
  }
  for (uint32_t slot = kept_slots; slot < kSlots; ++slot) inode.Change().block_area[slot] = 0;
}

}  // namespace extfs
