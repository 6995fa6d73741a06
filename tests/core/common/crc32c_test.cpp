#include "core/common/crc32c.h"

#include <gtest/gtest.h>

namespace {

TEST(Crc32c, CallsChain) {
  EXPECT_EQ(Common::UpdateCrc32c("123456789", 9, 0), 0xE3069283);
  EXPECT_EQ(Common::UpdateCrc32c("56789", 5, Common::UpdateCrc32c("1234", 4, 0)), 0xE3069283);
  EXPECT_EQ(Common::UpdateCrc32c("", 0, 0x1234), 0x1234u);
}

}  // namespace
