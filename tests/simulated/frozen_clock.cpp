#include "tests/simulated/frozen_clock.h"

#include <sys/time.h>
#include <time.h>

namespace {

int frozen;

}  // namespace

// Stands in front of the C library's.
extern "C" int gettimeofday(timeval* now, void*) noexcept {
  timespec time{1'790'000'000, 0};
  if (!frozen) clock_gettime(CLOCK_REALTIME, &time);
  now->tv_sec = time.tv_sec;
  now->tv_usec = time.tv_nsec / 1000;
  return 0;
}

namespace Simulated {

FrozenClock::FrozenClock() {
  ++frozen;
}
FrozenClock::~FrozenClock() {
  --frozen;
}

}  // namespace Simulated
