// The parts of the image's runtime that run anywhere, judged by this machine's C library.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "platform/runtime/format.h"
#include "tests/simulated/firmware.h"

extern "C" {
// The prefix lets these functions stand beside the host's own of the same names, so one program
// can call both and compare.
void* runtime_memchr(const void*, int, size_t);
int runtime_memcmp(const void*, const void*, size_t);
void* runtime_memmove(void*, const void*, size_t);
void* runtime_memset(void*, int, size_t);
size_t runtime_strlen(const char*);
size_t runtime_strnlen(const char*, size_t);
int runtime_strcmp(const char*, const char*);
int runtime_strncmp(const char*, const char*, size_t);
char* runtime_strncpy(char*, const char*, size_t);
char* runtime_strchr(const char*, int);
char* runtime_strrchr(const char*, int);
char* runtime_strstr(const char*, const char*);
size_t runtime_strspn(const char*, const char*);
size_t runtime_strcspn(const char*, const char*);
char* runtime_strpbrk(const char*, const char*);
int runtime_isspace(int);
int runtime_tolower(int);

// `long` has the host's width here, so the limits of these two are judged for that width.
long runtime_strtol(const char*, char**, int);
unsigned long runtime_strtoul(const char*, char**, int);
long long runtime_strtoll(const char*, char**, int);
unsigned long long runtime_strtoull(const char*, char**, int);
void runtime_qsort(void*, size_t, size_t, int (*)(const void*, const void*));
char* runtime_getenv(const char*);

int64_t _time64(int64_t*);
tm* _gmtime64(const int64_t*);
int64_t _mktime64(tm*);
}

namespace {

// ---- Formatted text

class Text : public Platform::TextOutput {
 public:
  // Units are collected as they come, without a terminator.
  void Put(char16_t unit) override { text += unit; }
  std::u16string text;
};

// The format may be narrow or wide; the output is UTF-16 either way.
template <typename Unit>
std::u16string Format(const Unit* format, ...) {
  Text output;
  va_list arguments;
  va_start(arguments, format);
  Platform::Format(output, format, arguments);
  va_end(arguments);
  return output.text;
}

template <typename... Arguments>
void ExpectAsPrintf(const char* format, Arguments... arguments) {
  // The buffer must hold the longest result, because `length` is used unchecked below. The largest
  // double with "%.1100f" takes 309 digits, the point and 1100 more, 1410 characters in all.
  char expected[2000];
  const int length = snprintf(expected, sizeof expected, format, arguments...);
  const std::u16string text = Format(format, arguments...);
  // Narrowing the units back to `char` keeps their low bytes, so bytes beyond ASCII can be
  // compared as well.
  EXPECT_EQ(std::string(text.begin(), text.end()), std::string(expected, length)) << format;
}

TEST(Format, WritesNumbersAsPrintfDoes) {
  for (const char* format : {"%d", "%i", "%u", "%x", "%X", "%5d|", "%-5d|", "%05d", "%+d", "% d",
                             "%.3d", "%8.3d|", "%08.3d|", "%.0d|", "%hd", "%hhu", "%hx"}) {
    // 70000 does not fit the short conversions: "%hd" has to print 4464, which is 70000 - 65536.
    for (const int number : {0, 1, -1, 42, -4242, 70000, INT32_MAX, INT32_MIN})
      ExpectAsPrintf(format, number);
  }
  for (const char* format : {"%lld", "%llu", "%llX", "%020lld", "%-25lld|", "%jd"}) {
    // The cast matters because int64_t may be `long` on the host, while "%lld" takes `long long`.
    for (const int64_t number : {int64_t{0}, int64_t{-1}, INT64_MAX, INT64_MIN})
      ExpectAsPrintf(format, static_cast<long long>(number));
  }
  ExpectAsPrintf("%ld %lu %zu %td", -5L, 5UL, size_t{7}, ptrdiff_t{-9});
  // A star takes the width or the precision from the arguments, ahead of the number itself. The
  // result is "     1|2     |003".
  ExpectAsPrintf("%*d|%-*d|%.*d", 6, 1, 6, 2, 3, 3);
  ExpectAsPrintf("100%% %p", static_cast<const void*>("anywhere"));
}

TEST(Format, WritesTextAsPrintfDoes) {
  for (const char* format : {"%s", "%10s|", "%-10s|", "%.2s|", "%8.2s|"}) {
    // The last text is one letter in two bytes of UTF-8. Width and precision count bytes, so
    // "%.2s" prints it whole.
    for (const char* text : {"", "a", "some text", "\xC3\xA4"}) ExpectAsPrintf(format, text);
  }
  ExpectAsPrintf("%c|%3c|%-3c|", 'a', 'b', 'c');
  // Text that its precision ends needs no terminator.
  const char unterminated[2] = {'a', 'b'};
  // Looking for a terminator before counting would read behind the array.
  ExpectAsPrintf("%.2s", unterminated);
}

TEST(Format, WritesDoublesExactly) {
  for (const char* format :
       {"%f", "%.0f", "%.1f", "%10.2f|", "%-10.2f|", "%010.2f", "%+f", "%.20f", "%.1100f"}) {
    // Exact ties go to the even digit: "%.0f" makes 0.5 to 0 but 1.5 and 2.5 both to 2. The
    // smallest double has 1074 decimal places, so "%.1100f" shows it completely and then zeros.
    for (const double number : {0.0, -0.0, 0.5, 1.5, 2.5, 0.125, 9.995, 0.1, -123456.789, 1e22,
                                1.7976931348623157e308, 4.9406564584124654e-324, 999999.9999999,
                                double(INFINITY), -double(INFINITY), double(NAN)})
      ExpectAsPrintf(format, number);
  }
  // The fixed seed gives the same numbers in each run, so a failure can be repeated.
  std::mt19937_64 random(1);
  for (int i = 0; i < 2000; i++) {
    // Random bits reach the whole range of exponents, which evenly spread numbers would not.
    // Infinities and NaN are left out here, as the list above has them.
    const double number = std::bit_cast<double>(random());
    if (std::isfinite(number)) ExpectAsPrintf("%.*f", int(random() % 30), number);
  }
}

TEST(Format, TakesBothKindsOfText) {
  // "%s" and "%c" follow the format's own width: wide text in a wide format, narrow text in a
  // narrow one. "%hs" is narrow and "%ls" wide in both.
  EXPECT_EQ(Format(u"%s|%hs|%ls|%c|%3s", u"\u4E2D", "narrow", u"wide", u'\u4E2D', u"a"),
            u"\u4E2D|narrow|wide|\u4E2D|  a");
  EXPECT_EQ(Format("%s|%hs|%ls", "narrow", "narrow", u"\u4E2D"), u"narrow|narrow|\u4E2D");
  EXPECT_EQ(Format(u"%s", static_cast<const char16_t*>(nullptr)), u"(null)");
}

TEST(Format, StopsAtWhatItDoesNotKnow) {
  // What is not supported throws and is not skipped, because the arguments behind it could no
  // longer be matched to their conversions. A format that ends in "%" counts as well.
  for (const char* format : {"%g", "%n", "%", "%#x"})
    EXPECT_THROW(Format(format, 1), std::logic_error) << format;
}

// ---- Time

TEST(Time, FollowsTheCalendar) {
  // Among these are the first and last second of 29 February 2000, the start of 1 March 2100, a
  // year without a leap day, and the last seconds of 2107 and 9999.
  std::vector<int64_t> times{0,          86399,      951782400,  951868799,   INT32_MAX,
                             UINT32_MAX, 4107542400, 4354819199, 253402300799};
  std::mt19937_64 random(2);
  for (int i = 0; i < 10'000; i++) times.push_back(int64_t(random() % 253402300800));
  for (const int64_t time : times) {
    const time_t host_time = time;
    tm expected;
    gmtime_r(&host_time, &expected);
    tm* const got = _gmtime64(&time);
    // The fields are read next, so a null result has to end the test here.
    ASSERT_TRUE(got) << time;
    EXPECT_EQ(std::tie(got->tm_sec, got->tm_min, got->tm_hour, got->tm_mday, got->tm_mon,
                       got->tm_year, got->tm_wday, got->tm_yday),
              std::tie(expected.tm_sec, expected.tm_min, expected.tm_hour, expected.tm_mday,
                       expected.tm_mon, expected.tm_year, expected.tm_wday, expected.tm_yday))
        << time;
    // The way back must give the same number, which also shows that _mktime64 takes its fields as
    // UTC. It may change them, so they are compared first.
    EXPECT_EQ(_mktime64(got), time);
  }
}

TEST(Time, CarriesFieldsBeyondTheirRange) {
  tm got{};
  // Month 14 of 2024 is March 2025, and its day -3 is 25 February. 49 hours later it is 01:00 on
  // the 27th, and 70 seconds less make 00:58:50. So `tm_mday` becomes 27 and `tm_mon` 1.
  got.tm_year = 124;
  got.tm_mon = 14;
  got.tm_mday = -3;
  got.tm_hour = 49;
  got.tm_sec = -70;
  // Both functions put the fields in order in place, so the copy has to be made before the first
  // call.
  tm expected = got;
  EXPECT_EQ(_mktime64(&got), timegm(&expected));
  EXPECT_EQ(got.tm_mday, expected.tm_mday);
  EXPECT_EQ(got.tm_mon, expected.tm_mon);
}

TEST(Time, ComesFromTheFirmwareWhenItHasAny) {
  Simulated::Firmware firmware;
  firmware.time = {};
  firmware.time.Year = 2107;
  firmware.time.Month = 12;
  firmware.time.Day = 31;
  firmware.time.Hour = 23;
  firmware.time.Minute = 59;
  firmware.time.Second = 58;
  // This is one second before the end of 2107, and a null pointer is allowed.
  EXPECT_EQ(_time64(nullptr), 4354819198);
  // Month 0 is no date, so the time is unknown. `time` starts as 0, which _gmtime64 would accept
  // as 1970; the null result below therefore shows that -1 was stored through the pointer and is
  // refused.
  firmware.time.Month = 0;
  int64_t time = 0;
  EXPECT_EQ(_time64(&time), -1);
  EXPECT_EQ(_gmtime64(&time), nullptr);
}

// ---- Numbers in text

template <typename Number>
void ExpectSameNumber(const char* text, int base, Number (*judge)(const char*, char**, int),
                      Number (*runtime)(const char*, char**, int)) {
  char *expected_end, *end;
  // The functions set errno on failure but do not clear it on success, so it is reset before each
  // call.
  errno = 0;
  const Number expected = judge(text, &expected_end, base);
  const int expected_error = errno == ERANGE ? ERANGE : 0;  // it also reports missing digits
  errno = 0;
  EXPECT_EQ(runtime(text, &end, base), expected) << text << " in base " << base;
  // The end shows how much was read, which tells a real 0 from text without digits: "0" ends at 1
  // and "abc" in base 10 at 0.
  EXPECT_EQ(end - text, expected_end - text) << text << " in base " << base;
  EXPECT_EQ(errno, expected_error) << text << " in base " << base;
}

TEST(Strtol, ReadsWhatTheMachinesOwnReads) {
  // Besides odd signs and prefixes, the texts lie on both sides of the limits of 32-bit and 64-bit
  // numbers, signed and unsigned.
  for (const char* text : {"",
                           " ",
                           "0",
                           "-0",
                           "12",
                           "+12",
                           "-12",
                           " \t\n12 3",
                           "12abc",
                           "abc",
                           "0x",
                           "0x1F",
                           "0xg",
                           "0X1f",
                           "-0x10",
                           "017",
                           "08",
                           "zz",
                           "- 1",
                           "+-1",
                           "2147483647",
                           "2147483648",
                           "-2147483648",
                           "-2147483649",
                           "4294967295",
                           "4294967296",
                           "-4294967296",
                           "9223372036854775807",
                           "9223372036854775808",
                           "-9223372036854775808",
                           "-9223372036854775809",
                           "18446744073709551615",
                           "18446744073709551616",
                           "-18446744073709551616",
                           "99999999999999999999999999x"}) {
    // In base 0 the text chooses: "0x1F" is 31, "017" is 15, and "08" ends after its 0 because 8
    // is no octal digit. In base 36 the letters are digits too, so "zz" is 35 * 36 + 35 = 1295.
    for (const int base : {0, 2, 8, 10, 16, 36}) {
      ExpectSameNumber(text, base, strtol, runtime_strtol);
      ExpectSameNumber(text, base, strtoul, runtime_strtoul);
      ExpectSameNumber(text, base, strtoll, runtime_strtoll);
      ExpectSameNumber(text, base, strtoull, runtime_strtoull);
    }
  }
}

// ---- Memory and text

int Sign(int number) {
  // The comparing functions promise a sign and no particular number, so results are reduced to -1,
  // 0 or 1.
  return (number > 0) - (number < 0);
}

TEST(Strings, AnswerAsTheMachinesOwn) {
  std::mt19937 random(3);
  const auto make_text = [&](size_t longest) {
    std::string text(random() % (longest + 1), ' ');
    // With three letters, matches and common beginnings are frequent. 0xFF shows whether bytes are
    // compared without a sign, as it must come after 'a' and not before.
    for (char& c : text) c = "ab\xFF"[random() % 3];
    return text;
  };
  for (int i = 0; i < 20'000; i++) {
    const std::string left = make_text(8), right = make_text(3);
    const char *a = left.c_str(), *b = right.c_str();
    // At most the shorter text and its terminator are covered, so the memory functions stay within
    // both texts. It is also at most 4, which fits the six characters of `copy`.
    const size_t size = std::min<size_t>(random() % 5, std::min(left.size(), right.size()) + 1);
    // Index 3 is a zero byte, for which strchr and strrchr must find the terminator. Where `char`
    // is signed, 0xFF arrives as -1 and has to be cut to a byte again.
    const int c = "ab\xFF\0"[random() % 4];
    EXPECT_EQ(runtime_strlen(a), strlen(a));
    EXPECT_EQ(runtime_strnlen(a, size), strnlen(a, size));
    EXPECT_EQ(Sign(runtime_strcmp(a, b)), Sign(strcmp(a, b)));
    EXPECT_EQ(Sign(runtime_strncmp(a, b, size)), Sign(strncmp(a, b, size)));
    EXPECT_EQ(Sign(runtime_memcmp(a, b, size)), Sign(memcmp(a, b, size)));
    EXPECT_EQ(runtime_memchr(a, c, size), memchr(a, c, size));
    EXPECT_EQ(runtime_strchr(a, c), strchr(a, c));
    EXPECT_EQ(runtime_strrchr(a, c), strrchr(a, c));
    EXPECT_EQ(runtime_strstr(a, b), strstr(a, b));
    EXPECT_EQ(runtime_strspn(a, b), strspn(a, b));
    EXPECT_EQ(runtime_strcspn(a, b), strcspn(a, b));
    EXPECT_EQ(runtime_strpbrk(a, b), strpbrk(a, b));
    std::string copy(6, '?'), expected = copy;
    runtime_strncpy(copy.data(), b, size);
    strncpy(expected.data(), b, size);
    EXPECT_EQ(copy, expected);
  }
  for (int c = 0; c < 256; c++) {
    // Any value but 0 means yes, so just that is compared. For tolower the exact result counts.
    EXPECT_EQ(runtime_isspace(c) != 0, isspace(c) != 0) << c;
    EXPECT_EQ(runtime_tolower(c), tolower(c)) << c;
  }
}

TEST(Strings, FillMemory) {
  for (size_t size = 0; size < 20; size++) {
    std::string got(24, 'a');
    // Of 0x1FE just the low byte 0xFE may be written. One character before the area and at least
    // four behind it must stay 'a'.
    runtime_memset(got.data() + 1, 0x1FE, size);
    EXPECT_EQ(got, "a" + std::string(size, '\xFE') + std::string(23 - size, 'a'));
  }
}

TEST(Strings, MoveOverlappingMemory) {
  for (size_t from = 0; from < 20; from++) {
    // Both positions are at most 19, so ten bytes end within the 30. Distances below ten overlap
    // in either direction: from 0 to 1, a plain forward copy would spread the 'a' over the whole
    // area.
    for (size_t to = 0; to < 20; to++) {
      std::string got = "abcdefghijklmnopqrstuvwxyz0123", expected = got;
      runtime_memmove(got.data() + to, got.data() + from, 10);
      memmove(expected.data() + to, expected.data() + from, 10);
      EXPECT_EQ(got, expected) << from << " to " << to;
    }
  }
}

TEST(Qsort, Sorts) {
  std::mt19937 random(4);
  // The counts include 0 and 1, and from 51 on some of the 50 possible values must repeat.
  for (size_t count = 0; count < 100; count++) {
    std::vector<uint16_t> got(count);
    for (uint16_t& number : got) number = uint16_t(random() % 50);
    std::vector<uint16_t> expected = got;
    std::sort(expected.begin(), expected.end());
    runtime_qsort(got.data(), count, sizeof got[0], [](const void* a, const void* b) {
      // Both numbers become `int` before the subtraction, so the difference cannot overflow.
      return *static_cast<const uint16_t*>(a) - *static_cast<const uint16_t*>(b);
    });
    EXPECT_EQ(got, expected);
  }
}

TEST(Environment, IsTheShells) {
  Simulated::Firmware firmware;
  // The shell stores no terminator.
  firmware.runtime.SetVariable(u"USE_STDERR_DEV", &efi::kShellVariableGuid,
                               efi::kVariableBootserviceAccess, 2, u"Y");
  // Just the two bytes of "Y" were stored, so runtime_getenv has to add the end itself.
  EXPECT_STREQ(runtime_getenv("USE_STDERR_DEV"), "Y");
  EXPECT_EQ(runtime_getenv("SecureBoot"), nullptr);
}

}  // namespace
