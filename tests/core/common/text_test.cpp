/*
 * Covers conversion between UTF-16, UTF-8 and ASCII, and the parsing and printing of numbers. The
 * cases also fix what is left in the output on failure, which differs by function: replaced
 * characters, an empty string or the digits read so far. Number fields are written in place, with
 * flags for padding and termination.
 */
#include "core/common/text.h"

#include <gtest/gtest.h>

namespace {

using Common::Utf16ToUtf8;
using Common::Utf8ToUtf16;

// A lone surrogate, or a pair in the wrong order, becomes three bytes per half and reads back as
// valid, so arbitrary 16-bit names survive the round trip.
TEST(Text, Utf16AndUtf8ReadBackUnchanged) {
  const std::pair<std::u16string, std::string> cases[] = {
      {u"A\u00E9\u20AC\U0001F600", "A\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
      {{0xD800}, "\xED\xA0\x80"},  // a lone surrogate
      {{0xDC00, 0xD83D}, "\xED\xB0\x80\xED\xA0\xBD"},
      {u"\u07FF\u0800\uFFFF\U00010000\U0010FFFF",
       "\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF\xF0\x90\x80\x80\xF4\x8F\xBF\xBF"},
  };
  for (const auto& [wide, narrow] : cases) {
    // Old content shows that the output is replaced, not appended to.
    std::string to_narrow = "old";
    std::u16string to_wide = u"old";
    Utf16ToUtf8(to_narrow, wide.c_str());
    EXPECT_EQ(to_narrow, narrow);
    EXPECT_TRUE(Utf8ToUtf16(to_wide, narrow.c_str()));
    EXPECT_EQ(to_wide, wide);
  }
}

// False means that something was wrong, but the text is still usable. Each byte of a cut-off
// sequence gives its own U+FFFD. Overlong forms are decoded yet reported: E0 81 81 carries 1 << 6
// | 1, which is "A". F4 90 80 80 would be 0x110000, beyond the last code point, and gives a single
// U+FFFD.
TEST(Text, MalformedUtf8IsReplacedAndReported) {
  const std::pair<std::string, std::u16string> cases[] = {
      {"a\xFF"
       "b",
       u"a\uFFFDb"},
      {"\x80", u"\uFFFD"},
      {"\xE2\x82", u"\uFFFD\uFFFD"},
      {"\xE2\x82z", u"\uFFFD\uFFFDz"},
      {"\xC0\x80z", std::u16string(1, 0) + u"z"},
      {"\xE0\x81\x81", u"A"},
      {"\xF0\x80\x81\x81", u"A"},
      {"\xF4\x90\x80\x80", u"\uFFFD"},
  };
  for (const auto& [narrow, wide] : cases) {
    std::u16string to_wide;
    // A block of the exact length lets the sanitizer see a read past the count.
    const std::vector<char> exact(narrow.begin(), narrow.end());
    EXPECT_FALSE(Utf8ToUtf16(to_wide, exact.data(), uint32_t(exact.size())));
    EXPECT_EQ(to_wide, wide);
  }
}

// Whichever comes first, the count or the zero, ends the input.
TEST(Text, CountOrTerminatorEndsAConversion) {
  std::string narrow;
  std::u16string wide;
  Utf16ToUtf8(narrow, u"ab\0c", 4);
  EXPECT_EQ(narrow, "ab");
  Utf16ToUtf8(narrow, u"\U0001F600", 1);  // half a pair
  EXPECT_EQ(narrow, "\xED\xA0\xBD");
  EXPECT_TRUE(Utf8ToUtf16(wide, "abc", 2));
  EXPECT_EQ(wide, u"ab");
  EXPECT_TRUE(Utf8ToUtf16(wide, "ab\0c", 4));
  EXPECT_EQ(wide, u"ab");
  // A character from 0x80 on empties the output instead of leaving the part before it.
  EXPECT_FALSE(Utf16ToAscii(narrow, u"ab\u0080", 3));
  EXPECT_EQ(narrow, "");
  EXPECT_TRUE(Utf16ToAscii(narrow, u"ab\u0080", 2));
  EXPECT_EQ(narrow, "ab");
}

TEST(Text, NumbersParse) {
  struct Case {
    const char16_t* text;
    uint32_t base;
    bool valid;
    uint64_t value;
  };
  constexpr uint64_t kUntouched = 77;
  // In base 10 a "0x" prefix or an "h" suffix switches to hexadecimal, but not both at once; base
  // 16 takes bare digits only. A failed parse leaves the value read up to the bad character. On
  // overflow that is the value before the digit that no longer fits. Only empty text in base 10
  // leaves the variable alone.
  const Case cases[] = {
      {u"42", 10, true, 42},        {u" 42  ", 10, true, 42},
      {u"0x2A", 10, true, 42},      {u"2Ah", 10, true, 42},
      {u"2aH ", 10, true, 42},      {u"18446744073709551615", 10, true, UINT64_MAX},
      {u"2A", 16, true, 42},        {u"18446744073709551616", 10, false, 1844674407370955161},
      {u"", 10, false, kUntouched}, {u"   ", 10, false, 0},
      {u"", 16, false, 0},          {u"0x", 10, false, 0},
      {u"h", 10, false, 0},         {u"0x1h", 10, false, 1},
      {u"x2A", 10, false, 0},       {u"1x2", 10, false, 1},
      {u"4 2", 10, false, 4},       {u"12a", 10, false, 12},
      {u"0x2A", 16, false, 0},      {u"2Ah", 16, false, 42},
  };
  for (const Case& c : cases) {
    uint64_t value = kUntouched;
    EXPECT_EQ(ParseNumber(value, c.text, c.base), c.valid) << testing::PrintToString(c.text);
    EXPECT_EQ(value, c.value) << testing::PrintToString(c.text);
  }
}

TEST(Text, NumbersFillTheirField) {
  const auto decimal = [](uint16_t value, uint32_t flags) {
    // Five digits and a terminator fill the field exactly, and each "#" left marks a place that
    // wasn't written.
    std::u16string field(6, u'#');
    FormatDecimal16(field.data(), value, flags);
    return field;
  };
  EXPECT_EQ(decimal(42, kTerminate), std::u16string(u"42\0###", 6));
  EXPECT_EQ(decimal(42, kTerminate | kFillWithSpaces), std::u16string(u"   42\0", 6));
  EXPECT_EQ(decimal(42, kClearWithSpaces), u"42   #");
  EXPECT_EQ(decimal(0, 0), u"0#####");
  EXPECT_EQ(decimal(65535, 0), u"65535#");

  char16_t text[24];
  FormatDecimal64(text, UINT64_MAX, kTerminate);
  EXPECT_EQ(std::u16string(text), u"18446744073709551615");
  FormatHexDigits64(text, 0x0123456789ABCDEF, kTerminate);
  EXPECT_EQ(std::u16string(text), u"0123456789ABCDEF");
  FormatHexDigits16(text, 0x1A, kTerminate | kHexPrefix | kUpperCaseMark);
  EXPECT_EQ(std::u16string(text), u"0X001A");
  // The suffix brings an extra leading zero: the two digits 0F become 00Fh.
  FormatHexDigits8(text, 0x0F, kTerminate | kHexSuffix);
  EXPECT_EQ(std::u16string(text), u"00Fh");
}

}  // namespace
