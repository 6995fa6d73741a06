/*
 * Packs and unpacks FAT's dates and times through the C library's calendar, so the results depend
 * on the local time zone.
 */
#include "core/file/filesys/fat/times.h"

#include <ctime>

namespace fat {

int64_t FromFATDateTime(const Time& time) {
  if (time.date == 0 && time.time == 0) return 0;
  tm local{};
  local.tm_sec = (time.time & 31) * 2;
  local.tm_min = time.time >> 5 & 63;
  local.tm_hour = time.time >> 11;
  local.tm_mday = time.date & 31;
  local.tm_mon = (time.date >> 5 & 15) - 1;
  local.tm_year = (time.date >> 9) + 80;
  // Lets mktime find out whether summer time applies.
  local.tm_isdst = -1;
  return int64_t(mktime(&local)) * 1000 + time.count_10ms * 10;
}

Time ToFATDateTime(int64_t milliseconds) {
  static_assert(sizeof(time_t) == 8, "years reach 2107");
  const time_t seconds = milliseconds / 1000;
  const tm* const local = localtime(&seconds);
  if (!local || local->tm_year < 80 || local->tm_year > 207) return {};
  // The shift loses the odd second, which count_10ms carries: 7.25 seconds are stored as 3 and
  // 125.
  return {.date = uint16_t((local->tm_year - 80) << 9 | (local->tm_mon + 1) << 5 | local->tm_mday),
          .time = uint16_t(local->tm_hour << 11 | local->tm_min << 5 | local->tm_sec >> 1),
          .count_10ms = uint8_t(milliseconds % 2000 / 10)};
}

}  // namespace fat
