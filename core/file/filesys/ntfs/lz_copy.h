#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace ntfs {

// Repeats `length` bytes from `distance` back, the LZ way: a copy may go on into its own output.
// What lies behind them, up to `end`, may change.
inline void CopyMatch(uint8_t* to, size_t distance, size_t length, const uint8_t* end) {
  constexpr size_t kStep = 8;
  const uint8_t* from = to - distance;
  if (distance >= kStep && length + kStep <= size_t(end - to)) {
    for (size_t i = 0; i < length; i += kStep) memcpy(to + i, from + i, kStep);
  } else if (distance == 1) {
    memset(to, *from, length);
  } else {
    for (size_t i = 0; i < length; ++i) to[i] = from[i];
  }
}

}  // namespace ntfs
