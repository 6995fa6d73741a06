// What runs on the firmware alone of the image's runtime.
#include <cstdlib>
#include <stdexcept>
#include <string>

#include "platform/runtime/runtime.h"
#include "tests/simulated/firmware.h"

namespace {

// The firmware has no time zones, so that local time is UTC.
[[maybe_unused]] const int no_time_zone = setenv("TZ", "", 1);

}  // namespace

namespace Platform {

void Stop(const char* reason, const char* subject) {
  throw std::logic_error(std::string(reason) + subject);
}

}  // namespace Platform
