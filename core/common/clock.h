#pragma once

#include <cstdint>

// Milliseconds since 1970-01-01 00:00 UTC.
int64_t GetCurrentTimeMs();

// How far local time is ahead of UTC, in milliseconds. The system keeps UTC throughout.
constexpr int64_t GetTimeZoneBias() {
  return 0;
}
