#include "core/common/clock.h"

#include <sys/time.h>

#include <type_traits>

int64_t GetCurrentTimeMs() {
  timeval now{};
  gettimeofday(&now, nullptr);
  // Where the seconds have 32 bits, they turn negative in 2038; without a sign they last to 2106.
  const std::make_unsigned_t<decltype(now.tv_sec)> seconds = now.tv_sec;
  return int64_t(seconds) * 1000 + now.tv_usec / 1000;
}
