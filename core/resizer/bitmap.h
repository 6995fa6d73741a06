#pragma once

#include <cstdint>
#include <memory>
#include <utility>

namespace resizer {

// Bits lie here as file systems keep them: bit 0 is the lowest of the first byte.

// Sets or clears the bits from `from` to before `to`.
void SetBits(uint8_t* bits, uint32_t from, uint32_t to, bool value);

// A row of bits that owns its storage. An index without a bit raises 0x70001.
class Bitmap {
 public:
  Bitmap() = default;
  Bitmap(const Bitmap& other) { *this = other; }
  Bitmap(Bitmap&& other) noexcept
      : storage_(std::move(other.storage_)), size_(std::exchange(other.size_, 0)) {}
  Bitmap& operator=(const Bitmap& other);

  uint32_t Size() const { return size_; }  // in bits
  uint8_t* Data() { return storage_.get(); }
  const uint8_t* Data() const { return storage_.get(); }

  // Gives the bitmap so many bits, all 0. There are whole 32-bit words of storage, and at least
  // `minimum_bytes`, of which those behind the bits hold anything.
  void Resize(uint32_t bits, uint32_t minimum_bytes = 0);
  // Gives the bitmap storage to be filled, but no bits.
  void Allocate(uint32_t bytes);

  bool Test(uint32_t index) const;
  void Set(uint32_t index, bool value = true);
  void SetRange(uint32_t from, uint32_t to, bool value);

 private:
  std::unique_ptr<uint8_t[]> storage_;
  uint32_t size_ = 0;
};

}  // namespace resizer
