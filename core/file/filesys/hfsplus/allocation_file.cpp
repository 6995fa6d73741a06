#include "core/file/filesys/hfsplus/allocation_file.h"

#include <algorithm>
#include <bit>
#include <boost/endian/conversion.hpp>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/allocation_file"};

constexpr uint32_t kPieceSize = 4096;  // bytes of the bitmap that are written at once
constexpr uint32_t kWordBits = 64;
constexpr size_t kMostAreas = 1024;  // that are looked at together when a volume is in pieces

}  // namespace

void AllocationFile::Load() {
  if (!bits_.empty()) return;
  CompleteExtents();
  total_ = driver_.Header()->total_blocks;
  const uint32_t size = (total_ + 7) / 8;
  // Whole words, and what lies behind the volume is never free.
  std::vector<uint8_t> bits((size + 7) / 8 * 8, 0xFF);
  Read(bits.data(), 0, size);
  if (total_ % 8) bits[size - 1] |= uint8_t(0xFF >> total_ % 8);
  changed_.resize(size / kPieceSize + 1);
  bits_ = std::move(bits);
  free_ = 0;
  for (const uint8_t byte : bits_) free_ += uint32_t(8 - std::popcount(byte));
}

// The first block from this one on that is in use, or that is free. The volume's end when there's
// none.
uint32_t AllocationFile::FindNext(uint32_t from, bool used) const {
  while (from < total_) {
    uint64_t word = boost::endian::load_big_u64(&bits_[from / kWordBits * sizeof(word)]);
    if (!used) word = ~word;
    word = word << from % kWordBits >> from % kWordBits;
    const uint32_t start = from - from % kWordBits;
    if (word) return std::min(total_, start + uint32_t(std::countl_zero(word)));
    if (start > UINT32_MAX - kWordBits) break;
    from = start + kWordBits;
  }
  return total_;
}

// The first free blocks from this one on; none at the end.
BlockArea AllocationFile::FindFreeArea(uint32_t from) const {
  const uint32_t first = FindNext(std::max(from, first_free_), false);
  return {first, FindNext(first, true) - first};
}

BlockArea AllocationFile::FindFreeAreaForLength(uint32_t blocks, uint32_t from) const {
  BlockArea area = FindFreeArea(from);
  while (area.count && area.count < blocks) area = FindFreeArea(area.End());
  return area;
}

// Enough of them for so many blocks, if there are; the largest comes first.
std::vector<BlockArea> AllocationFile::FindLargestFreeAreas(uint32_t blocks, uint32_t unit) const {
  const auto is_larger = [](const BlockArea& a, const BlockArea& b) { return a.count > b.count; };
  std::vector<BlockArea> areas;  // a heap, with the smallest on top
  for (BlockArea area = FindFreeArea(0); area.count; area = FindFreeArea(area.End())) {
    if (area.count < unit) continue;
    areas.push_back({area.first, area.count / unit * unit});
    std::push_heap(areas.begin(), areas.end(), is_larger);
    if (areas.size() <= kMostAreas) continue;
    std::pop_heap(areas.begin(), areas.end(), is_larger);
    areas.pop_back();
  }
  std::sort_heap(areas.begin(), areas.end(), is_larger);
  for (size_t i = 0; i < areas.size(); ++i) {
    areas[i].count = std::min(areas[i].count, blocks);
    blocks -= areas[i].count;
    if (blocks == 0) areas.resize(i + 1);
  }
  return areas;
}

ExtentsArray AllocationFile::Allocate(uint32_t blocks, uint32_t behind, uint32_t unit) {
  Load();
  ExtentsArray given;
  if (blocks > free_) return given;
  const auto take = [&](BlockArea area) {
    Set(area, true);
    given.Add(area);
    blocks -= area.count;
  };
  if (behind && behind < total_) {
    const uint32_t free = FindNext(behind, true) - behind;
    take({behind, std::min(blocks, free / unit * unit)});
  }
  if (blocks) {
    BlockArea area = FindFreeAreaForLength(blocks, behind);
    if (area.count == 0) area = FindFreeAreaForLength(blocks, 0);
    if (area.count) take({area.first, blocks});
  }
  while (blocks) {
    const std::vector<BlockArea> areas = FindLargestFreeAreas(blocks, unit);
    if (areas.empty()) {
      Free(given);
      return {};
    }
    for (const BlockArea& area : areas) take(area);
  }
  return given;
}

void AllocationFile::Free(const ExtentsArray& blocks) {
  if (blocks.Count() == 0) return;
  Load();
  std::vector<BlockArea> areas;
  for (uint32_t i = 0; i < blocks.Count(); ++i) areas.push_back(blocks[i]);
  std::sort(areas.begin(), areas.end(),
            [](const BlockArea& a, const BlockArea& b) { return a.first < b.first; });
  uint32_t end = 0;
  for (const BlockArea& area : areas) {
    Require(area.first >= end && area.End() <= total_ && FindNext(area.first, false) >= area.End(),
            kHere.At());
    end = area.End();
  }
  for (const BlockArea& area : areas) Set(area, false);
}

uint32_t AllocationFile::FreeBlocks() {
  Load();
  return free_;
}

void AllocationFile::Set(BlockArea area, bool used) {
  if (area.count == 0) return;
  const auto set = [&](uint32_t byte, uint8_t mask) {
    bits_[byte] = uint8_t(used ? bits_[byte] | mask : bits_[byte] & ~mask);
  };
  const uint32_t first = area.first / 8;
  const uint32_t last = (area.End() - 1) / 8;
  const auto first_mask = uint8_t(0xFF >> area.first % 8);
  const auto last_mask = uint8_t(0xFF << (7 - (area.End() - 1) % 8));
  if (first == last) {
    set(first, first_mask & last_mask);
  } else {
    set(first, first_mask);
    std::fill(bits_.begin() + first + 1, bits_.begin() + last, uint8_t(used ? 0xFF : 0));
    set(last, last_mask);
  }
  for (uint32_t piece = first / kPieceSize; piece <= last / kPieceSize; ++piece) {
    changed_[piece] = true;
  }
  if (used) {
    free_ -= area.count;
    if (area.first == first_free_) first_free_ = area.End();
  } else {
    free_ += area.count;
    first_free_ = std::min(first_free_, area.first);
  }
  driver_.Header().Change().free_blocks = free_;
}

void AllocationFile::Flush() {
  if (bits_.empty()) return;
  driver_.Header().Change().next_allocation = FindFreeArea(0).first;
  const uint32_t size = (total_ + 7) / 8;
  for (uint32_t piece = 0; piece < changed_.size(); ++piece) {
    const uint32_t first = piece;
    while (piece < changed_.size() && changed_[piece]) ++piece;
    if (piece == first) continue;
    const uint32_t start = first * kPieceSize;
    Write(&bits_[start], start, std::min(size, piece * kPieceSize) - start);
    std::fill(changed_.begin() + first, changed_.begin() + piece, false);
  }
}

}  // namespace hfsplus
