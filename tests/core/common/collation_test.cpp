#include <gtest/gtest.h>

#include "core/common/text.h"
#include "tests/simulated/firmware.h"

namespace {

// Knows one letter beside ASCII: e with an acute accent, 0x82 and 0x90 in the 8-bit code page. As
// real ones may, it writes no terminators.
constexpr char16_t kSmall = 0xE9, kLarge = 0xC9;
efi::UnicodeCollation collation{
    nullptr,
    nullptr,
    [](efi::UnicodeCollation*, char16_t* text) {
      for (; *text; ++text) *text = *text == kLarge ? kSmall : char16_t(*text | 0x20);
    },
    [](efi::UnicodeCollation*, char16_t* text) {
      for (; *text; ++text) *text = *text == kSmall ? kLarge : char16_t(*text & ~0x20);
    },
    [](efi::UnicodeCollation*, efi::Uintn size, const char* fat, char16_t* text) {
      for (; size && *fat; --size, ++fat) {
        *text++ = *fat == '\x82' ? kSmall : *fat == '\x90' ? kLarge : char16_t(*fat);
      }
    },
    [](efi::UnicodeCollation*, const char16_t* text, efi::Uintn size, char* fat) -> efi::Boolean {
      bool replaced = false;
      for (; size && *text; --size, ++text) {
        *fat++ = *text == kSmall ? '\x82' : *text == kLarge ? '\x90' : '_';
        replaced |= fat[-1] == '_';
      }
      return replaced;
    },
    nullptr,
};

TEST(Collation, WithoutTheFirmwaresTablesOnlyAsciiChanges) {
  Simulated::Firmware firmware;
  Simulated::Calls<&efi::BootServices::LocateProtocol> lookups(firmware.boot);
  std::u16string text = u"aZ\u00E9";
  Common::ToUpper(text);
  EXPECT_EQ(text, u"AZ\u00E9");
  Common::ToLower(text = u"aZ[\u00C9");
  EXPECT_EQ(text, u"az[\u00C9");
  std::string fat = "old";
  EXPECT_TRUE(Common::UnicodeToFat(fat, u"NAME", 3));
  EXPECT_EQ(fat, "NAM");
  EXPECT_FALSE(Common::UnicodeToFat(fat, u"\u00C9"));
  EXPECT_EQ(fat, "");
  EXPECT_TRUE(Common::FatToUnicode(text, "NAME", 3));
  EXPECT_EQ(text, u"NAM");
  EXPECT_FALSE(Common::FatToUnicode(text, "A\x90"));
  EXPECT_EQ(text, u"");
  EXPECT_EQ(lookups.made.size(), 1u);
}

TEST(Collation, TheFirmwaresTablesAreUsed) {
  Simulated::Firmware firmware;
  firmware.Install(efi::kUnicodeCollationGuid, &collation);
  std::u16string text = u"a\u00E9Z";
  Common::ToUpper(text);
  EXPECT_EQ(text, u"A\u00C9Z");
  Common::ToLower(text);
  EXPECT_EQ(text, u"a\u00E9z");
  std::string fat;
  EXPECT_TRUE(Common::UnicodeToFat(fat, u"A\u00C9B\u00C9", 3));
  EXPECT_EQ(fat,
            "A\x90"
            "B");
  EXPECT_FALSE(Common::UnicodeToFat(fat, u"A\u0416"));
  EXPECT_EQ(fat, "");
  EXPECT_TRUE(Common::FatToUnicode(text,
                                   "A\x90"
                                   "BC",
                                   3));
  EXPECT_EQ(text, u"A\u00C9B");
}

TEST(Collation, ProgramsWithoutFirmwareKnowAllLetters) {
  std::u16string text = u"Größe, Ж";
  Common::ToLower(text);
  EXPECT_EQ(text, u"größe, ж");
  Common::ToUpper(text);
  EXPECT_EQ(text, u"GRÖßE, Ж");
  const std::u16string odd = u"\u0131\u03C2\u00B5";  // dotless i, final sigma, micro sign: no pairs
  Common::ToUpper(text = odd);
  EXPECT_EQ(text, odd);
  std::string fat;
  EXPECT_TRUE(Common::UnicodeToFat(fat, u"GRÖßE"));
  EXPECT_EQ(fat,
            "GR\x99\xE1"
            "E");
  EXPECT_TRUE(Common::FatToUnicode(text, fat.c_str()));
  EXPECT_EQ(text, u"GRÖßE");
  EXPECT_FALSE(Common::UnicodeToFat(fat, u"Ж"));
}

}  // namespace
