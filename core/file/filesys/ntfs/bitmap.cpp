#include "core/file/filesys/ntfs/bitmap.h"

#include <algorithm>
#include <optional>

#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/write_order.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/bitmap"};

constexpr uint64_t kWindow = 2048;  // bytes that are looked at together

}  // namespace

Bitmap::Bitmap(AttributeRef value, uint64_t count, uint64_t first)
    : value_(std::move(value)), count_(count), first_(first), hint_(first) {}

// Reads the bytes with the bits from `first` on: those up to `end`, or as many as are looked at
// together.
std::vector<uint8_t> Bitmap::ReadWindow(uint64_t first, uint64_t end) {
  const uint64_t start = first / 8;
  std::vector<uint8_t> window(size_t(std::min(kWindow, (end + 7) / 8 - start)));
  Require(value_->Read(start, uint32_t(window.size()), window.data()) == window.size(), kHere.At());
  return window;
}

std::vector<Bitmap::Extent> Bitmap::Find(uint64_t count, uint64_t piece) {
  std::vector<Extent> extents;
  std::optional<uint64_t> lowest;
  uint64_t missing = (count + piece - 1) / piece;
  uint64_t free = 0;  // bits right before this one that are in no piece yet
  uint64_t bit = hint_;
  while (missing && bit < count_) {
    const uint64_t start = bit / 8;
    const std::vector<uint8_t> window = ReadWindow(bit, count_);
    const uint64_t end = std::min(count_, 8 * (start + window.size()));
    for (; missing && bit < end; ++bit) {
      const uint8_t byte = window[bit / 8 - start];
      if (byte == 0xFF) bit |= 7;  // to its last one, since most of a volume may be in use
      if (byte >> bit % 8 & 1) {
        free = 0;
        continue;
      }
      if (!lowest) lowest = bit;
      if (++free < piece) continue;
      free = 0;
      --missing;
      const uint64_t first = bit + 1 - piece;
      if (extents.empty() || extents.back().first + extents.back().count != first) {
        extents.push_back({first, 0});
      }
      extents.back().count += piece;
    }
  }
  hint_ = lowest.value_or(std::min(bit, count_));
  return extents;
}

uint64_t Bitmap::Take(uint64_t first, uint64_t count) {
  return Change(first, count, true);
}

uint64_t Bitmap::Free(uint64_t first, uint64_t count) {
  if (first < first_) return 0;
  hint_ = std::min(hint_, first);
  return Change(first, count, false);
}

// Marks bits as in use or as free, and returns how many weren't so before.
uint64_t Bitmap::Change(uint64_t first, uint64_t count, bool in_use) {
  Require(first <= count_ && count <= count_ - first, kHere.At());
  // Without clusters of its own, a volume's bitmap would take these from itself, and so on.
  const StepUnderWay changing(changing_, kHere.At());
  const uint64_t end = first + count;
  uint64_t changed = 0;
  for (uint64_t bit = first; bit < end;) {
    const uint64_t start = bit / 8;
    std::vector<uint8_t> window = ReadWindow(bit, end);
    for (; bit < std::min(end, 8 * (start + window.size())); ++bit) {
      uint8_t& byte = window[bit / 8 - start];
      const auto mask = uint8_t(1 << bit % 8);
      if (bool(byte & mask) == in_use) continue;
      byte ^= mask;
      ++changed;
    }
    value_->Write(start, window, in_use ? FileSystemDriver::kWriteFirst : kWriteFreedBits);
  }
  return changed;
}

}  // namespace ntfs
