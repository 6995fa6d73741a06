#include "core/common/clock.h"

#include <gtest/gtest.h>

#include <ctime>

namespace {

TEST(Clock, CountsMillisecondsSince1970) {
  const int64_t before = time(nullptr);
  const int64_t now = GetCurrentTimeMs();
  EXPECT_GE(now, before * 1000);
  EXPECT_LE(now, (int64_t(time(nullptr)) + 1) * 1000);
}

}  // namespace
