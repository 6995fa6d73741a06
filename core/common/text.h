#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace efi {
struct UnicodeCollation;
}

// These write numbers as text into buffers of the caller. The flags add up.
enum NumberFormat : uint32_t {
  kFillWithSpaces = 0x01,   // decimal: a space for each leading zero, so the number stands right
  kClearWithSpaces = 0x02,  // decimal: the whole field is set to spaces first
  kTerminate = 0x04,        // a 0 unit behind the number
  kUpperCaseMark = 0x10,    // "X" or "H" instead of "x" or "h"
  kHexPrefix = 0x20,        // "0x" before the digits
  kHexSuffix = 0x40,        // "0" before and "h" behind the digits
};

// Writes no leading zeros. The field has 3, 5, 10 or 20 units.
void FormatDecimal8(char16_t* buffer, uint8_t value, uint32_t flags);
void FormatDecimal16(char16_t* buffer, uint16_t value, uint32_t flags);
void FormatDecimal32(char16_t* buffer, uint32_t value, uint32_t flags);
void FormatDecimal64(char16_t* buffer, uint64_t value, uint32_t flags);

// Always writes 2, 4, 8 or 16 digits, in upper case.
void FormatHexDigits8(char16_t* buffer, uint8_t value, uint32_t flags);
void FormatHexDigits16(char16_t* buffer, uint16_t value, uint32_t flags);
void FormatHexDigits32(char16_t* buffer, uint32_t value, uint32_t flags);
void FormatHexDigits64(char16_t* buffer, uint64_t value, uint32_t flags);

std::string FormatHex64(uint64_t number);       // 0x2a
std::string FormatSigned64(int64_t number);     // -0x2a
std::string FormatUnsigned64(uint64_t number);  // 42

// Reads a number. Base 10 takes "42", "0x2A" and "2Ah", base 16 only plain digits; spaces may stand
// on both sides. On failure `out` holds the number before the first wrong character; empty text in
// base 10 leaves it as it was.
bool ParseNumber(uint64_t& out, const char16_t* text, uint32_t base);

// Answers the value of a digit, letters counting from 10 in either case, and 255 for anything else.
constexpr uint8_t DigitValue(char16_t c) {
  if (c >= '0' && c <= '9') return uint8_t(c - '0');
  if (c >= 'A' && c <= 'Z') return uint8_t(c - 'A' + 10);
  if (c >= 'a' && c <= 'z') return uint8_t(c - 'a' + 10);
  return 255;
}

// These convert text between the two widths without decoding it: they keep the low byte of each
// unit, or make each byte a unit.
std::string WideToNarrow(std::u16string_view text);
std::u16string WidenBytes(std::string_view text);

// Answers the firmware's tables for letter case and short file names, or null. It asks for them
// once.
efi::UnicodeCollation* GetUnicodeCollation();

// Answers false, with `out` empty, when a unit isn't ASCII.
bool Utf16ToAscii(std::string& out, const char16_t* text, uint32_t count);

// All conversions end at the count or at a terminator, whichever comes first, and replace `out`.
namespace Common::inline Vantrel {

inline constexpr uint32_t kUpToTerminator = 0xFFFFFFFF;

// Lone surrogates become three bytes each, which Utf8ToUtf16 takes back: names on disks hold them.
void Utf16ToUtf8(std::string& out, const char16_t* text, uint32_t count = kUpToTerminator);

// Answers false when something wasn't well-formed; `out` then has U+FFFD in its place.
bool Utf8ToUtf16(std::u16string& out, const char* text, uint32_t count = kUpToTerminator);

// These convert short file names from and to the firmware's 8-bit code page. They answer false,
// with `out` empty, for a character that it lacks. Without the firmware's tables only ASCII passes.
bool UnicodeToFat(std::string& out, const char16_t* name, uint32_t count = kUpToTerminator);
bool FatToUnicode(std::u16string& out, const char* name, uint32_t count = kUpToTerminator);

// Without the firmware's tables only the letters A to Z change.
void ToLower(std::u16string& text);
void ToUpper(std::u16string& text);

}  // namespace Common::inline Vantrel
