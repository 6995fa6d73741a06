/*
 * Packs numbers back to back in a byte buffer, so that one may start inside a byte. Reset sets
 * width, mask and storage, which Get and Set then use to cut a number out of an eight-byte word.
 */
#include "core/resizer/number_array.h"

#include <bit>
#include <cstring>

#include "core/resizer/errors.h"

namespace resizer {
namespace {

constexpr Common::SourceFile kHere{"core/resizer/library/array"};

}  // namespace

uint32_t NumberArray::MemorySizeForBitCount(uint32_t count, uint32_t width) {
  if (count == 0 || width == 0) return 0;
  // Ten numbers of 5 bits give 45 / 8 + 8 = 13, rounded down to 12. At least five bytes remain
  // from where the last number starts, enough for 7 + 32 bits.
  const uint64_t size = (uint64_t(count) - 1) * width / 8 + 8;
  if (size > UINT32_MAX) throw NotEnoughMemory(kHere.At());
  return uint32_t(size) & ~3u;
}

void NumberArray::Reset(uint32_t count, uint32_t largest_value) {
  // A largest value of 5 takes 3 bits. For 0 the width is 0, and no storage is needed.
  const uint32_t width = count ? uint32_t(std::bit_width(largest_value)) : 0;
  const uint32_t size = MemorySizeForBitCount(count, width);
  // Emptied first, so a failed allocation leaves an empty array.
  storage_.reset();
  count_ = width_ = 0;
  // A number is read with the seven bytes behind it.
  if (size) storage_ = std::make_unique<uint8_t[]>(CheckMemorySize(uint64_t(size) + 7, kHere.At()));
  count_ = count;
  width_ = uint8_t(width);
  mask_ = uint32_t((uint64_t(1) << width) - 1);
}

void NumberArray::Shrink(uint32_t count) {
  if (count > count_) {
    throw Common::Error(kHere.At(), kInternalError.code,
                        "Internal error: NumberArray::Shrink only shrinks");
  }
  count_ = count;
}

uint32_t NumberArray::Get(uint32_t index) const {
  if (index >= count_) InvalidIndexInGet();
  if (!width_) return 0;
  // Index 3 at 5 bits starts at bit 15: byte 1, shift 7. This relies on little-endian words.
  const uint64_t bit = uint64_t(index) * width_;
  uint64_t word;
  memcpy(&word, storage_.get() + bit / 8, sizeof(word));
  return uint32_t(word >> bit % 8) & mask_;
}

void NumberArray::Set(uint32_t index, uint32_t value) {
  if (index >= count_) InvalidIndexInSet();
  if (!width_) return;
  const uint64_t bit = uint64_t(index) * width_;
  uint64_t word;
  memcpy(&word, storage_.get() + bit / 8, sizeof(word));
  // Clears only this number's bits, so its neighbors survive.
  word &= ~(uint64_t(mask_) << bit % 8);
  word |= uint64_t(value & mask_) << bit % 8;
  memcpy(storage_.get() + bit / 8, &word, sizeof(word));
}

void NumberArray::InvalidIndexInGet() const {
  throw Common::Error(kHere.At(), kInternalError.code,
                      count_ ? "Internal error: invalid array index to get"
                             : "Internal error: attempt to get element from empty array");
}

void NumberArray::InvalidIndexInSet() const {
  throw Common::Error(kHere.At(), kInternalError.code,
                      count_ ? "Internal error: invalid array index to set"
                             : "Internal error: attempt to set element in empty array");
}

}  // namespace resizer
