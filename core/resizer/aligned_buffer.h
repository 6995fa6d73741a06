#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>

#include "core/resizer/errors.h"

namespace resizer {

// Holds bytes whose start is aligned, which a disk wants, and which can grow later.
class AlignedBuffer {
 public:
  AlignedBuffer(uint32_t size, uint32_t alignment)  // a power of two
      : block_(new uint8_t[CheckMemorySize(uint64_t(size) + alignment - 1, kHere.At())]),
        capacity_(size) {
    data_ = block_.get() + (0 - reinterpret_cast<uintptr_t>(block_.get())) % alignment;
  }

  uint8_t* Data() const { return data_; }
  uint32_t Capacity() const { return capacity_; }

  // Makes room for `needed` bytes, of which the first `used` stay. What has moved is no longer
  // aligned.
  void ReserveBuffer(uint32_t used, uint32_t needed) {
    if (capacity_ >= needed) return;
    const auto size = uint32_t(std::min<uint64_t>(std::max<uint64_t>(needed, 2 * uint64_t(used)),
                                                  std::max(needed, uint32_t(INT32_MAX))));
    std::unique_ptr<uint8_t[]> block(new uint8_t[size]);
    if (used) memcpy(block.get(), data_, used);
    block_ = std::move(block);
    data_ = block_.get();
    capacity_ = size;
  }

 private:
  static constexpr Common::SourceFile kHere{"core/resizer/library/buffer"};

  std::unique_ptr<uint8_t[]> block_;
  uint8_t* data_;
  uint32_t capacity_;
};

}  // namespace resizer
