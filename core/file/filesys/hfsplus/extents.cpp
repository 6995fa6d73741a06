#include "core/file/filesys/hfsplus/extents.h"

#include <algorithm>

#include "core/common/file_errors.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/extents"};

}  // namespace

void ExtentsArray::Add(BlockArea area, bool is_apart) {
  if (area.count == 0) return;
  Require(area.count <= UINT32_MAX - total_blocks_, kHere.At());
  if (!is_apart && !extents_.empty() && extents_.back().area.End() == area.first) {
    extents_.back().area.count += area.count;
  } else {
    extents_.push_back({total_blocks_, area});
  }
  total_blocks_ += area.count;
}

void ExtentsArray::Add(const ExtentsArray& other) {
  for (const Extent& extent : other.extents_) Add(extent.area);
}

void ExtentsArray::Add(const HFSPlusExtentRecord& record, uint32_t volume_blocks) {
  for (const HFSPlusExtentDescriptor& extent : record) {
    if (extent.block_count == 0) return;
    // Block 0 is never free.
    Require(extent.start_block != 0 && extent.start_block < volume_blocks &&
                extent.block_count <= volume_blocks - extent.start_block,
            kHere.At());
    Add({extent.start_block, extent.block_count}, true);
  }
}

BlockArea ExtentsArray::ExtractExtentPartByBlockIndex(uint64_t block) const {
  Require(block < total_blocks_, kHere.At());
  const auto next = std::upper_bound(
      extents_.begin(), extents_.end(), block,
      [](uint64_t value, const Extent& extent) { return value < extent.file_block; });
  const Extent& extent = *std::prev(next);
  const uint32_t skipped = uint32_t(block - extent.file_block);
  return {extent.area.first + skipped, extent.area.count - skipped};
}

ExtentsArray ExtentsArray::From(uint32_t block) const {
  ExtentsArray found;
  while (block < total_blocks_) {
    const BlockArea area = ExtractExtentPartByBlockIndex(block);
    found.Add(area);
    block += area.count;
  }
  return found;
}

void ExtentsArray::Shrink(uint32_t blocks) {
  while (total_blocks_ > blocks) {
    Extent& last = extents_.back();
    const uint32_t kept = blocks > last.file_block ? blocks - last.file_block : 0;
    total_blocks_ = last.file_block + kept;
    last.area.count = kept;
    if (kept == 0) extents_.pop_back();
  }
}

void ExtentsArray::ExtentRecordByIndex(uint32_t index, HFSPlusExtentRecord& record) const {
  uint32_t i = index * kExtentsPerRecord;
  for (HFSPlusExtentDescriptor& extent : record) {
    const BlockArea area = i < Count() ? extents_[i].area : BlockArea();
    extent = {big_uint32_t(area.first), big_uint32_t(area.count)};
    ++i;
  }
}

uint32_t ExtentsArray::StartBlockForRecord(uint32_t index) const {
  return extents_[index * kExtentsPerRecord].file_block;
}

}  // namespace hfsplus
