/*
 * Stores rows of bits in bytes and changes them singly or in ranges. Bitmap checks indexes against
 * its size and leaves the work to SetBits, which knows no size and relies on its caller for the
 * range.
 */
#include "core/resizer/bitmap.h"

#include <algorithm>
#include <cstring>

#include "core/resizer/errors.h"

namespace resizer {
namespace {

constexpr Common::SourceFile kHere{"core/resizer/library/bitmap"};

uint32_t StorageSize(uint32_t bits) {
  // Rounds up to whole 32-bit words: 32 bits take 4 bytes, 33 take 8. Zero is handled apart
  // because `bits - 1` would wrap.
  return bits ? ((bits - 1) / 8 & ~3u) + 4 : 0;
}

[[noreturn]] void InvalidBitmapIndex() {
  throw Common::Error(kHere.At(), kInternalError.code, "Internal error: invalid bitmap index");
}

}  // namespace

void SetBits(uint8_t* bits, uint32_t from, uint32_t to, bool value) {
  const auto set = [&](uint32_t index) {
    const uint8_t bit = uint8_t(1 << index % 8);
    bits[index / 8] = uint8_t(value ? bits[index / 8] | bit : bits[index / 8] & ~bit);
  };
  while (from < to && from % 8 != 0) set(from++);
  if (from >= to) return;
  // From 3 to 21, bits 3 to 7 were set singly, this fills byte 1, and the loop below sets 16 to
  // 20.
  memset(bits + from / 8, value ? 0xFF : 0, (to - from) / 8);
  for (from += (to - from) / 8 * 8; from < to; ++from) set(from);
}

Bitmap& Bitmap::operator=(const Bitmap& other) {
  // Allocate would otherwise free the very bytes to be copied.
  if (this == &other) return *this;
  const uint32_t bytes = StorageSize(other.size_);
  Allocate(bytes);
  if (bytes) memcpy(storage_.get(), other.storage_.get(), bytes);
  size_ = other.size_;
  return *this;
}

void Bitmap::Resize(uint32_t bits, uint32_t minimum_bytes) {
  const uint32_t bytes = StorageSize(bits);
  Allocate(std::max(bytes, minimum_bytes));
  if (bytes) memset(storage_.get(), 0, bytes);
  size_ = bits;
}

void Bitmap::Allocate(uint32_t bytes) {
  // Emptied first, so that a failing allocation leaves no size without storage.
  size_ = 0;
  storage_.reset();
  if (bytes) storage_.reset(new uint8_t[bytes]);
}

bool Bitmap::Test(uint32_t index) const {
  if (index >= size_) InvalidBitmapIndex();
  return storage_[index / 8] >> index % 8 & 1;
}

void Bitmap::Set(uint32_t index, bool value) {
  if (index >= size_) InvalidBitmapIndex();
  SetBits(storage_.get(), index, index + 1, value);
}

void Bitmap::SetRange(uint32_t from, uint32_t to, bool value) {
  if (from >= to) return;
  if (to > size_) InvalidBitmapIndex();
  SetBits(storage_.get(), from, to, value);
}

}  // namespace resizer
