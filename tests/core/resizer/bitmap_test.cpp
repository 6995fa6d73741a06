/*
 * Checks how resizer::Bitmap orders its bits and which indexes it refuses. A range includes its
 * start and excludes its end.
 */
#include "core/resizer/bitmap.h"

#include <gtest/gtest.h>

#include "core/common/error.h"

namespace {

uint32_t CodeOf(const std::function<void()>& operation) {
  try {
    operation();
    return 0;
  } catch (const Common::Error& error) {
    return error.Code();
  }
}

TEST(Bitmap, SetsRangesOfBits) {
  resizer::Bitmap bits;
  bits.Resize(32);
  // Bits 3 to 20, lowest first: F8 holds 3 to 7, FF 8 to 15 and 1F 16 to 20.
  bits.SetRange(3, 21, true);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(bits.Data()), 4), std::string("\xF8\xFF\x1F\0", 4));
  bits.SetRange(4, 6, false);
  EXPECT_TRUE(bits.Test(3) && !bits.Test(4) && !bits.Test(5) && bits.Test(6));
  const resizer::Bitmap copy = bits;
  bits.Set(31);
  EXPECT_TRUE(copy.Test(20) && !copy.Test(31));
}

TEST(Bitmap, RefusesIndexesWithoutABit) {
  resizer::Bitmap bits;
  bits.Resize(33);
  EXPECT_EQ(CodeOf([&] { bits.Set(32); }), 0u);
  EXPECT_EQ(CodeOf([&] { bits.Set(33); }), 0x70001u);
  EXPECT_EQ(CodeOf([&] { (void)bits.Test(33); }), 0x70001u);
  // Refused as a whole, so bit 30 stays clear. An empty range passes even beyond the end.
  EXPECT_EQ(CodeOf([&] { bits.SetRange(30, 34, true); }), 0x70001u);
  EXPECT_EQ(CodeOf([&] { bits.SetRange(99, 99, true); }), 0u);
  EXPECT_FALSE(bits.Test(30));
}

}  // namespace
