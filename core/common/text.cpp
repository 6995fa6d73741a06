#include "core/common/text.h"

#include <algorithm>

namespace {

constexpr char16_t kReplacement = 0xFFFD;

constexpr bool IsHighSurrogate(char16_t unit) {
  return (unit & 0xFC00) == 0xD800;
}
constexpr bool IsLowSurrogate(char16_t unit) {
  return (unit & 0xFC00) == 0xDC00;
}

// Answers how many bytes follow a lead byte, 0 when it is none.
constexpr uint32_t ContinuationCount(uint8_t lead) {
  if ((lead & 0xE0) == 0xC0) return 1;
  if ((lead & 0xF0) == 0xE0) return 2;
  if ((lead & 0xF8) == 0xF0) return 3;
  return 0;
}

}  // namespace

std::string WideToNarrow(std::u16string_view text) {
  std::string narrow(text.size(), '\0');
  std::transform(text.begin(), text.end(), narrow.begin(), [](char16_t c) { return char(c); });
  return narrow;
}

std::u16string WidenBytes(std::string_view text) {
  std::u16string wide(text.size(), u'\0');
  std::transform(text.begin(), text.end(), wide.begin(), [](char c) { return uint8_t(c); });
  return wide;
}

bool Utf16ToAscii(std::string& out, const char16_t* text, uint32_t count) {
  out.clear();
  for (uint32_t i = 0; i < count && text[i]; ++i) {
    if (text[i] >= 0x80) {
      out.clear();
      return false;
    }
    out += char(text[i]);
  }
  return true;
}

namespace Common::inline Vantrel {

void Utf16ToUtf8(std::string& out, const char16_t* text, uint32_t count) {
  out.clear();
  for (uint32_t i = 0; i < count && text[i]; ++i) {
    uint32_t c = text[i];
    if (c < 0x80) {
      out += char(c);
      continue;
    }
    if (c < 0x800) {
      out += char(0xC0 | c >> 6);
    } else if (IsHighSurrogate(text[i]) && i + 1 < count && IsLowSurrogate(text[i + 1])) {
      c = ((c & 0x3FF) << 10 | (text[++i] & 0x3FF)) + 0x10000;
      out += char(0xF0 | c >> 18);
      out += char(0x80 | (c >> 12 & 0x3F));
      out += char(0x80 | (c >> 6 & 0x3F));
    } else {
      out += char(0xE0 | c >> 12);
      out += char(0x80 | (c >> 6 & 0x3F));
    }
    out += char(0x80 | (c & 0x3F));
  }
}

bool Utf8ToUtf16(std::u16string& out, const char* text, uint32_t count) {
  constexpr uint32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};  // by continuation bytes
  out.clear();
  bool well_formed = true;
  for (uint32_t i = 0; i < count && text[i]; ++i) {
    const uint8_t lead = uint8_t(text[i]);
    if (lead < 0x80) {
      out += char16_t(lead);
      continue;
    }
    const uint32_t expected = ContinuationCount(lead);
    uint32_t c = lead & 0x3F >> expected;
    uint32_t found = 0;
    while (found < expected && found + 1 < count - i && (text[i + 1 + found] & 0xC0) == 0x80) {
      c = c << 6 | (text[i + 1 + found++] & 0x3F);
    }
    if (expected == 0 || found < expected) {  // only the lead byte is used up
      out += kReplacement;
      well_formed = false;
      continue;
    }
    i += expected;
    if (c < kSmallest[expected] || c > 0x10FFFF) well_formed = false;
    if (c < 0x10000) {
      out += char16_t(c);
    } else if (c <= 0x10FFFF) {
      out += char16_t(0xD800 | (c - 0x10000) >> 10);
      out += char16_t(0xDC00 | (c & 0x3FF));
    } else {
      out += kReplacement;
    }
  }
  return well_formed;
}

}  // namespace Common::inline Vantrel
