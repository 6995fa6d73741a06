/*
 * Converts GUIDs to text and back and creates random ones. Reading is lenient about case, a
 * leading space and trailing text, but strict about the groups and hyphens, and a failure must not
 * touch the caller's GUID.
 */
#include "core/common/guid.h"

#include <gtest/gtest.h>

namespace {

constexpr efi::Guid kGuid{
    0x1d85cd7f, 0xf43d, 0x11d2, {0x9a, 0x0c, 0x00, 0x90, 0x27, 0x3f, 0xc1, 0x4d}};

TEST(Guid, TextReadsInEitherCaseAndPrintsInUpperCase) {
  efi::Guid guid{};
  EXPECT_TRUE(Common::StringToGuid("1d85cd7f-f43d-11d2-9a0c-0090273fc14d", guid));
  EXPECT_EQ(guid, kGuid);
  EXPECT_EQ(Common::GuidToString(guid), "1D85CD7F-F43D-11D2-9A0C-0090273FC14D");
  guid = {};
  EXPECT_TRUE(Common::StringToGuid(u" 1D85CD7F-F43D-11D2-9A0C-0090273FC14D and more", guid));
  EXPECT_EQ(guid, kGuid);
}

// Each try starts from a filled GUID, so even a partly written result would show.
TEST(Guid, OtherTextLeavesItAlone) {
  const char* const texts[] = {
      nullptr,
      "",
      "{1d85cd7f-f43d-11d2-9a0c-0090273fc14d}",
      "1d85cd7f-f43d-11d2-0090273fc14d",
      "1d85cd7f-f43d-11d2-9a0c-0090273fc1",
      "1d85cd7ff43d-11d2-9a0c-0090273fc14d",
  };
  for (const char* text : texts) {
    efi::Guid guid = kGuid;
    EXPECT_FALSE(Common::StringToGuid(text, guid)) << text;
    EXPECT_EQ(guid, kGuid);
  }
}

TEST(Guid, RandomOnesDifferAndCarryTheirVersion) {
  efi::Guid one{}, other{};
  ASSERT_TRUE(Common::CreateRandomGuid(one, false));
  ASSERT_TRUE(Common::CreateRandomGuid(other, false));
  EXPECT_NE(one, other);
  const std::string text = Common::GuidToString(one);
  // Position 14 follows two groups and two hyphens (8 + 1 + 4 + 1) and holds the version.
  EXPECT_EQ(text[14], '4');
  // The digit at 19 starts the fourth group; its two top bits must be 10, which leaves 8, 9, A or
  // B.
  EXPECT_NE(std::string("89AB").find(text[19]), std::string::npos);
  EXPECT_FALSE(Common::CreateRandomGuid(one, true));
  EXPECT_EQ(Common::GuidToString(one), text);
}

}  // namespace
