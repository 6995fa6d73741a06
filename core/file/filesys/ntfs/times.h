#pragma once

#include <cstdint>

namespace ntfs {

inline constexpr int64_t kTicksPerMillisecond = 10000;
inline constexpr int64_t kTicksTo1970 = 116444736000000000;

// Returns the milliseconds since 1970, rounded down also for times before that.
constexpr int64_t ToMilliseconds(uint64_t time) {
  const int64_t ticks = int64_t(time - kTicksTo1970);
  return ticks / kTicksPerMillisecond - (ticks % kTicksPerMillisecond < 0);
}

constexpr uint64_t FromMilliseconds(int64_t time) {
  return uint64_t(time) * kTicksPerMillisecond + kTicksTo1970;
}

}  // namespace ntfs
