#pragma once

#include <cstdint>
#include <memory>

namespace resizer {

// Keeps small numbers, each in as many bits as the largest of them needs.
class NumberArray {
 public:
  // Makes it `count` zeros, with room for values up to the largest one. What was in it goes.
  void Reset(uint32_t count, uint32_t largest_value);
  // Keeps the first `count` numbers.
  void Shrink(uint32_t count);

  uint32_t Count() const { return count_; }
  uint32_t Get(uint32_t index) const;
  void Set(uint32_t index, uint32_t value);  // the value's bits that there is room for

  // Answers the bytes for so many numbers of `width` bits. Raises NotEnoughMemory for 4 GiB and
  // more.
  static uint32_t MemorySizeForBitCount(uint32_t count, uint32_t width);

 private:
  [[noreturn]] void InvalidIndexInGet() const;
  [[noreturn]] void InvalidIndexInSet() const;

  uint32_t count_ = 0;
  uint8_t width_ = 0;
  uint32_t mask_ = 0;
  std::unique_ptr<uint8_t[]> storage_;
};

}  // namespace resizer
