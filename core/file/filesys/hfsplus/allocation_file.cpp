#include "core/file/filesys/hfsplus/allocation_file.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/allocation_file"};

constexpr uint32_t kPieceSize = 4096;  // bytes of the bitmap that are written at once

uint32_t BitmapSize(const Bitmap& bitmap) {
  return bitmap.Size() / 8 + (bitmap.Size() % 8 != 0);
}

}  // namespace

void AllocationFile::Load() {
  if (bitmap_.Size()) return;
  CompleteExtents();
  Bitmap bitmap(driver_.Header()->total_blocks);
  const uint32_t size = BitmapSize(bitmap);
  Read(bitmap.Bytes().data(), 0, size);
  bitmap.BuildFreeAreas();
  changed_.resize(size / kPieceSize + 1);
  bitmap_ = std::move(bitmap);
}

ExtentsArray AllocationFile::Allocate(uint32_t blocks, uint32_t behind, uint32_t unit) {
  Load();
  ExtentsArray given;
  if (blocks > bitmap_.FreeBlocks()) return given;
  const auto give_back = [&] {
    for (uint32_t i = 0; i < given.Count(); ++i) Set(given[i], false);
  };
  const auto take = [&](BlockArea area) {
    given.Add(area);
    Set(area, true);
    blocks -= area.count;
  };
  try {
    if (behind && behind < bitmap_.Size()) {
      take({behind, bitmap_.Count(behind, blocks, false) / unit * unit});
    }
    while (blocks) {
      const uint32_t length = std::min(blocks, bitmap_.LongestFreeArea() / unit * unit);
      if (length == 0) {
        give_back();
        return {};
      }
      const BlockArea area = bitmap_.FindFreeAreaForLength(length, behind);
      take(area.count ? area : bitmap_.FindFreeAreaForLength(length));
    }
  } catch (...) {
    give_back();
    throw;
  }
  return given;
}

void AllocationFile::CheckInUse(const ExtentsArray& blocks) {
  if (blocks.Count() == 0) return;
  Load();
  std::vector<BlockArea> areas;
  for (uint32_t i = 0; i < blocks.Count(); ++i) areas.push_back(blocks[i]);
  std::sort(areas.begin(), areas.end(),
            [](const BlockArea& a, const BlockArea& b) { return a.first < b.first; });
  uint32_t end = 0;
  for (const BlockArea& area : areas) {
    Require(area.first >= end && area.End() <= bitmap_.Size() &&
                bitmap_.Count(area.first, area.count, true) == area.count,
            kHere.At());
    end = area.End();
  }
}

void AllocationFile::Free(const ExtentsArray& blocks) {
  CheckInUse(blocks);
  for (uint32_t i = 0; i < blocks.Count(); ++i) Set(blocks[i], false);
}

uint32_t AllocationFile::FreeBlocks() {
  Load();
  return bitmap_.FreeBlocks();
}

void AllocationFile::Set(BlockArea area, bool used) {
  if (area.count == 0) return;
  bitmap_.Set(area, used);
  const uint32_t last = (area.End() - 1) / 8 / kPieceSize;
  for (uint32_t piece = area.first / 8 / kPieceSize; piece <= last; ++piece) changed_[piece] = true;
  driver_.Header().Change().free_blocks = bitmap_.FreeBlocks();
}

void AllocationFile::NoteFirstFreeBlock() {
  if (bitmap_.Size() == 0) return;
  const BlockArea free = bitmap_.FindFreeAreaForLength(1);
  driver_.Header().Change().next_allocation = free.count ? free.first : bitmap_.Size();
}

void AllocationFile::Flush() {
  if (bitmap_.Size() == 0) return;
  const uint32_t size = BitmapSize(bitmap_);
  for (uint32_t piece = 0; piece < changed_.size(); ++piece) {
    const uint32_t first = piece;
    while (piece < changed_.size() && changed_[piece]) ++piece;
    if (piece == first) continue;
    const uint32_t start = first * kPieceSize;
    Write(&bitmap_.Bytes()[start], start, std::min(size, piece * kPieceSize) - start);
    std::fill(changed_.begin() + first, changed_.begin() + piece, false);
  }
}

}  // namespace hfsplus
