#pragma once

#include <cstdint>

namespace fat {

// A local time between 1980 and 2107, or none when all is 0.
struct Time {
  uint16_t date;
  uint16_t time;           // in steps of two seconds
  uint8_t count_10ms = 0;  // on top of it
};

// These turn such a time into milliseconds since 1970, and back.
int64_t FromFATDateTime(const Time& time);
Time ToFATDateTime(int64_t milliseconds);

}  // namespace fat
