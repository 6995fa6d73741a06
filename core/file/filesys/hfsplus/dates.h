#pragma once

#include <cstdint>

namespace hfsplus {

// Dates on the volume count seconds from 1904 on in 32 bits, which are full in 2040. They are read
// as the years 1970 to 2106, which is how Linux reads them too. Times are milliseconds since 1970.
inline constexpr uint32_t kSecondsTo1970 = 2082844800;

constexpr uint32_t ToHFSTime(int64_t time) {
  return uint32_t(time / 1000 - (time % 1000 < 0) + kSecondsTo1970);
}

constexpr int64_t FromHFSTime(uint32_t date) {
  return int64_t(uint32_t(date - kSecondsTo1970)) * 1000;
}

uint32_t CurrentHFSTime();

}  // namespace hfsplus
