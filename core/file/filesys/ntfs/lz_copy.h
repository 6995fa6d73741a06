#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace ntfs {

// Repeats `length` bytes from `distance` back, the LZ way: a copy may go on into its own output.
inline void CopyMatch(uint8_t* to, size_t distance, size_t length) {
  const uint8_t* from = to - distance;
  if (distance >= length) {
    memcpy(to, from, length);
  } else if (distance == 1) {
    memset(to, *from, length);
  } else {
    for (size_t i = 0; i < length; ++i) to[i] = from[i];
  }
}

}  // namespace ntfs
