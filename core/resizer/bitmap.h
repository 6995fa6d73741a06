#pragma once

#include <cstdint>
#include <vector>

namespace resizer {

// Bits in bytes, lowest first, as file systems keep them too. The memory is whole 32-bit words.
class Bitmap {
 public:
  // New and all clear, with room for `least_bytes` at least. What was in it goes.
  void Resize(uint32_t bits, uint32_t least_bytes = 0);

  uint32_t BitCount() const { return bit_count_; }
  uint8_t* Data() { return bytes_.data(); }
  const uint8_t* Data() const { return bytes_.data(); }
  uint32_t DataSize() const { return uint32_t(bytes_.size()); }

  // A bit that isn't there raises "Internal error: invalid bitmap index".
  bool Test(uint32_t index) const { return bytes_[Byte(index)] >> index % 8 & 1; }
  void Set(uint32_t index) { bytes_[Byte(index)] |= uint8_t(1 << index % 8); }
  void Clear(uint32_t index) { bytes_[Byte(index)] &= uint8_t(~(1 << index % 8)); }
  // The bits from `from` up to but not including `to`; none if there are none between them.
  void SetRange(uint32_t from, uint32_t to, bool value);

 private:
  uint32_t Byte(uint32_t index) const {
    if (index >= bit_count_) InvalidBitmapIndex();
    return index / 8;
  }
  [[noreturn]] static void InvalidBitmapIndex();

  uint32_t bit_count_ = 0;
  std::vector<uint8_t> bytes_;
};

}  // namespace resizer
