#include <algorithm>
#include <cstdio>

#include "core/common/text.h"

namespace {

template <uint32_t width, typename Number>
void FormatDecimal(char16_t* buffer, Number value, uint32_t flags) {
  if (flags & kClearWithSpaces) std::fill_n(buffer, width, u' ');
  char16_t digits[width];
  uint32_t first = width;
  do {
    digits[--first] = char16_t(u'0' + value % 10);
    value /= 10;
  } while (value);
  if (flags & kFillWithSpaces) buffer = std::fill_n(buffer, first, u' ');
  buffer = std::copy(digits + first, digits + width, buffer);
  if (flags & kTerminate) *buffer = 0;
}

void FormatHexDigits(char16_t* buffer, uint64_t value, uint32_t digits, uint32_t flags) {
  if (flags & (kHexPrefix | kHexSuffix)) *buffer++ = u'0';
  if (flags & kHexPrefix) *buffer++ = flags & kUpperCaseMark ? u'X' : u'x';
  while (digits--) *buffer++ = u"0123456789ABCDEF"[value >> 4 * digits & 15];
  if (flags & kHexSuffix) *buffer++ = flags & kUpperCaseMark ? u'H' : u'h';
  if (flags & kTerminate) *buffer = 0;
}

constexpr bool IsHexMark(char16_t c) {
  return c == u'h' || c == u'H';
}

}  // namespace

void FormatDecimal8(char16_t* buffer, uint8_t value, uint32_t flags) {
  FormatDecimal<3>(buffer, value, flags);
}
void FormatDecimal16(char16_t* buffer, uint16_t value, uint32_t flags) {
  FormatDecimal<5>(buffer, value, flags);
}
void FormatDecimal32(char16_t* buffer, uint32_t value, uint32_t flags) {
  FormatDecimal<10>(buffer, value, flags);
}
void FormatDecimal64(char16_t* buffer, uint64_t value, uint32_t flags) {
  FormatDecimal<20>(buffer, value, flags);
}

void FormatHexDigits8(char16_t* buffer, uint8_t value, uint32_t flags) {
  FormatHexDigits(buffer, value, 2, flags);
}
void FormatHexDigits16(char16_t* buffer, uint16_t value, uint32_t flags) {
  FormatHexDigits(buffer, value, 4, flags);
}
void FormatHexDigits32(char16_t* buffer, uint32_t value, uint32_t flags) {
  FormatHexDigits(buffer, value, 8, flags);
}
void FormatHexDigits64(char16_t* buffer, uint64_t value, uint32_t flags) {
  FormatHexDigits(buffer, value, 16, flags);
}

std::string FormatHex64(uint64_t number) {
  char text[32];
  snprintf(text, sizeof text, "0x%llx", static_cast<unsigned long long>(number));
  return text;
}

std::string FormatSigned64(int64_t number) {
  return number < 0 ? "-" + FormatHex64(-uint64_t(number)) : FormatHex64(number);
}

std::string FormatUnsigned64(uint64_t number) {
  char text[32];
  snprintf(text, sizeof text, "%llu", static_cast<unsigned long long>(number));
  return text;
}

bool ParseNumber(uint64_t& out, const char16_t* text, uint32_t base) {
  const bool notations = base == 10;
  if (notations) {
    if (!*text) return false;
    const char16_t* end = text + std::char_traits<char16_t>::length(text);
    while (end != text && end[-1] == u' ') --end;
    if (end != text && IsHexMark(end[-1])) base = 16;
  }
  while (*text == u' ') ++text;
  out = 0;
  bool has_digit = false;
  bool prefixed = false;
  for (; *text && *text != u' '; ++text) {
    const char16_t c = *text;
    if (notations && IsHexMark(c) && !prefixed) {
      ++text;
      break;
    }
    if (notations && (c == u'x' || c == u'X') && !prefixed && has_digit && out == 0) {
      prefixed = true;
      has_digit = false;
      base = 16;
      continue;
    }
    const uint8_t digit = DigitValue(c);
    if (digit >= base) return false;
    if (out > (UINT64_MAX - digit) / base) return false;
    out = out * base + digit;
    has_digit = true;
  }
  while (*text == u' ') ++text;
  return has_digit && !*text;
}
