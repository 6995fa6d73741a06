#pragma once

#include <cstdint>

// Fields on a disk have types that carry their byte order; this is for bare numbers.
constexpr uint64_t ByteSwap64(uint64_t value) {
  return __builtin_bswap64(value);
}
