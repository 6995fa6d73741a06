#include "core/resizer/bitmap.h"

#include <algorithm>

#include "core/common/error.h"

namespace resizer {
namespace {

constexpr Common::SourceFile kHere{"core/resizer/library/bitmap"};

}  // namespace

void Bitmap::Resize(uint32_t bits, uint32_t least_bytes) {
  bit_count_ = 0;
  const uint32_t words = bits / 32 + (bits % 32 != 0);
  bytes_.assign(std::max(words * 4, least_bytes), 0);
  bit_count_ = bits;
}

void Bitmap::SetRange(uint32_t from, uint32_t to, bool value) {
  if (from >= to) return;
  if (to > bit_count_) InvalidBitmapIndex();
  const auto change = [&](uint32_t index) { value ? Set(index) : Clear(index); };
  while (from < to && from % 8) change(from++);
  const uint32_t whole = (to - from) / 8;
  std::fill_n(bytes_.begin() + from / 8, whole, value ? 0xFF : 0);
  for (from += whole * 8; from < to; ++from) change(from);
}

void Bitmap::InvalidBitmapIndex() {
  throw Common::Error(kHere.At(), 0x70001, "Internal error: invalid bitmap index");
}

}  // namespace resizer
