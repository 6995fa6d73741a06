#include "core/file/filesys/hfsplus/allocation_file.h"

#include <algorithm>

#include "core/file/filesys/hfsplus/checks.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/allocation_file"};

}  // namespace

void AllocationFile::Load() {
  if (!bits_.empty()) return;
  CompleteExtents();
  bits_.resize((driver_.Header()->total_blocks + 7) / 8);
  Read(bits_.data(), 0, bits_.size());
}

void AllocationFile::Set(BlockArea area, bool used) {
  for (uint32_t block = area.first; block != area.End(); ++block) {
    const uint8_t mask = uint8_t(0x80 >> block % 8);
    bits_[block / 8] = uint8_t(used ? bits_[block / 8] | mask : bits_[block / 8] & ~mask);
  }
  changed_begin_ = std::min(changed_begin_, area.first / 8);
  changed_end_ = std::max(changed_end_, (area.End() - 1) / 8 + 1);
  VolumeHeader& header = driver_.Header().Change();
  header.free_blocks = used ? header.free_blocks - area.count : header.free_blocks + area.count;
}

uint32_t AllocationFile::FreeBlocks() {
  return driver_.Header()->free_blocks;
}

ExtentsArray AllocationFile::Allocate(uint32_t blocks, uint32_t behind, uint32_t unit) {
  Load();
  const uint32_t total = driver_.Header()->total_blocks;
  ExtentsArray found;
  for (const BlockArea range : {BlockArea{behind, total - std::min(behind, total)},
                                BlockArea{0, std::min(behind, total)}}) {
    for (uint32_t block = range.first; block < range.End() && found.TotalBlocks() < blocks;) {
      if (IsUsed(block)) {
        ++block;
        continue;
      }
      uint32_t end = block;
      while (end < range.End() && end - block < blocks - found.TotalBlocks() && !IsUsed(end)) ++end;
      found.Add({block, (end - block) / unit * unit});
      block = end;
    }
  }
  if (found.TotalBlocks() < blocks) return {};
  for (uint32_t i = 0; i < found.Count(); ++i) Set(found[i], true);
  return found;
}

void AllocationFile::Free(const ExtentsArray& blocks) {
  Load();
  for (uint32_t i = 0; i < blocks.Count(); ++i) {
    for (uint32_t block = blocks[i].first; block != blocks[i].End(); ++block) {
      Require(IsUsed(block), kHere.At());
    }
  }
  for (uint32_t i = 0; i < blocks.Count(); ++i) Set(blocks[i], false);
}

void AllocationFile::Flush() {
  if (changed_begin_ >= changed_end_) return;
  Write(bits_.data() + changed_begin_, changed_begin_, changed_end_ - changed_begin_);
  changed_begin_ = UINT32_MAX;
  changed_end_ = 0;
}

}  // namespace hfsplus
