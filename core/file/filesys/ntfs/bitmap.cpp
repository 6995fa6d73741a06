#include "core/file/filesys/ntfs/bitmap.h"

#include <algorithm>

#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/write_order.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/bitmap"};

constexpr uint64_t kWindow = 2048;  // bytes that are looked at together

}  // namespace

Bitmap::Bitmap(AttributeRef value, uint64_t count, uint64_t first)
    : value_(std::move(value)), count_(count), first_(first), hint_(first) {}

std::vector<Bitmap::Extent> Bitmap::Allocate(uint64_t count) {
  std::vector<Extent> extents;
  std::vector<uint8_t> window;
  while (count && hint_ < count_) {
    const uint64_t start = hint_ / 8;
    const uint64_t bits = std::min(count_ - 8 * start, 8 * kWindow);
    window.resize((bits + 7) / 8);
    Require(value_->Read(start, uint32_t(window.size()), window.data()) == window.size(),
            kHere.At());
    bool changed = false;
    uint64_t bit = hint_ - 8 * start;
    while (bit < bits && count) {
      uint8_t& byte = window[bit / 8];
      if (byte == 0xFF) {
        bit = bit / 8 * 8 + 8;
        continue;
      }
      const auto mask = uint8_t(1 << bit % 8);
      if (!(byte & mask)) {
        byte |= mask;
        changed = true;
        --count;
        const uint64_t taken = 8 * start + bit;
        if (!extents.empty() && extents.back().first + extents.back().count == taken) {
          ++extents.back().count;
        } else {
          extents.push_back({taken, 1});
        }
      }
      ++bit;
    }
    if (changed) value_->Write(start, window);
    hint_ = std::min(8 * start + bit, count_);
  }
  return extents;
}

uint64_t Bitmap::Free(uint64_t first, uint64_t count) {
  if (first < first_) return 0;
  Require(first <= count_ && count <= count_ - first, kHere.At());
  hint_ = std::min(hint_, first);
  uint64_t freed = 0;
  std::vector<uint8_t> window;
  while (count) {
    const uint64_t start = first / 8;
    const uint64_t skipped = first % 8;
    const uint64_t bits = std::min(count, 8 * kWindow - skipped);
    window.resize((skipped + bits + 7) / 8);
    Require(value_->Read(start, uint32_t(window.size()), window.data()) == window.size(),
            kHere.At());
    for (uint64_t bit = skipped; bit < skipped + bits; ++bit) {
      const auto mask = uint8_t(1 << bit % 8);
      freed += (window[bit / 8] & mask) != 0;
      window[bit / 8] &= uint8_t(~mask);
    }
    value_->Write(start, window, kWriteFreedBits);
    first += bits;
    count -= bits;
  }
  return freed;
}

void Bitmap::Set(uint64_t bit) {
  uint8_t byte;
  Require(value_->Read(bit / 8, 1, &byte) == 1, kHere.At());
  byte |= uint8_t(1 << bit % 8);
  value_->Write(bit / 8, {&byte, 1});
}

}  // namespace ntfs
