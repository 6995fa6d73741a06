// The clock, the calendar and pauses. There are no time zones: local time is what the firmware's
// clock shows.
#include <sys/time.h>
#include <time.h>

#include <chrono>
#include <cstdint>

#include "platform/system.h"

namespace {

using namespace std::chrono;

int64_t SecondsAt(sys_days day) {
  return seconds(day.time_since_epoch()).count();
}

constexpr int64_t kUnknown = -1;

// Seconds since 1970, or kUnknown.
int64_t ReadClock(uint32_t* nanoseconds = nullptr) {
  efi::Time now{};
  if (Platform::runtime_services->GetTime(&now, nullptr) != efi::kSuccess) return kUnknown;
  const year_month_day date(year(now.Year), month(now.Month), day(now.Day));
  if (!date.ok()) return kUnknown;
  if (nanoseconds) *nanoseconds = now.Nanosecond;
  return SecondsAt(date) + now.Hour * 3600 + now.Minute * 60 + now.Second;
}

}  // namespace

extern "C" {

// The compiler's headers turn time, gmtime, localtime and mktime into these.

int64_t _time64(int64_t* copy) {
  const int64_t time = ReadClock();
  if (copy) *copy = time;
  return time;
}

// Null for times before 1970: one of them means that there is no clock.
tm* _gmtime64(const int64_t* time) {
  static const int64_t kEnd = SecondsAt(year(10000) / 1 / 1);
  if (*time < 0 || *time >= kEnd) return nullptr;
  const sys_seconds moment{seconds(*time)};
  const sys_days today = floor<days>(moment);
  const year_month_day date(today);
  const hh_mm_ss clock(moment - today);
  static tm result;
  result = {};
  result.tm_sec = int(clock.seconds().count());
  result.tm_min = int(clock.minutes().count());
  result.tm_hour = int(clock.hours().count());
  result.tm_mday = int(unsigned(date.day()));
  result.tm_mon = int(unsigned(date.month())) - 1;
  result.tm_year = int(date.year()) - 1900;
  result.tm_wday = int(weekday(today).c_encoding());
  result.tm_yday = int((today - sys_days(date.year() / 1 / 1)).count());
  return &result;
}

tm* _localtime64(const int64_t* time) {
  return _gmtime64(time);
}

// Fields beyond their range count on into the next one.
int64_t _mktime64(tm* local) {
  const year_month month = year(local->tm_year + 1900) / January + months(local->tm_mon);
  const int64_t time = SecondsAt(month / 1) + (local->tm_mday - 1) * int64_t{86400} +
                       local->tm_hour * int64_t{3600} + local->tm_min * int64_t{60} + local->tm_sec;
  const tm* const normal = _gmtime64(&time);
  if (!normal) return kUnknown;
  *local = *normal;
  return time;
}

int gettimeofday(timeval* now, void*) {
  uint32_t nanoseconds = 0;
  const int64_t time = ReadClock(&nanoseconds);
  if (time == kUnknown) return -1;
  now->tv_sec = decltype(now->tv_sec)(time);
  now->tv_usec = int(nanoseconds / 1000);
  return 0;
}

}  // extern "C"

void Platform::Sleep(uint32_t seconds) {
  for (; seconds > 0; seconds--) boot_services->Stall(1'000'000);
}
