#include "core/common/guid.h"

#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "core/common/text.h"

namespace {

// Tells how many digits a field of the text may have, and whether a dash stands before it.
struct Field {
  uint8_t digits;
  bool dash_before;
};
constexpr Field kFields[] = {{8, false}, {4, true},  {4, true},  {2, true},  {2, false}, {2, true},
                             {2, false}, {2, false}, {2, false}, {2, false}, {2, false}};

// Reads a hexadecimal field as the C library's formatted input does: blanks may stand before it,
// and it may be shorter than it is wide.
bool ReadField(const char*& text, uint32_t digits, uint32_t& value) {
  while (*text == ' ' || (*text >= '\t' && *text <= '\r')) ++text;
  const char* start = text;
  for (value = 0; digits && DigitValue(uint8_t(*text)) < 16; --digits) {
    value = value << 4 | DigitValue(uint8_t(*text++));
  }
  return text != start;
}

}  // namespace

bool GetRandomBytes(void* buffer, uint32_t count, bool strong) {
  static bool seeded = false;
  if (!seeded) srand(uint32_t(time(nullptr)));
  seeded = true;
  if (strong) return false;
  for (auto* byte = static_cast<uint8_t*>(buffer); count; --count) *byte++ = uint8_t(rand());
  return true;
}

namespace Common::inline Vantrel {

bool CreateRandomGuid(efi::Guid& guid, bool strong) {
  if (!GetRandomBytes(&guid, sizeof guid, strong)) return false;
  guid.data3 = (guid.data3 & 0x0FFF) | 0x4000;    // version 4: random
  guid.data4[0] = (guid.data4[0] & 0x3F) | 0x80;  // the variant of RFC 4122
  return true;
}

char* FormatGuid(char* buffer, const efi::Guid& guid) {
  const uint8_t* d = guid.data4;
  if (buffer) {
    snprintf(buffer, 37, "%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X", guid.data1, guid.data2,
             guid.data3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
  }
  return buffer;
}

std::string GuidToString(const efi::Guid& guid) {
  char text[37];
  return FormatGuid(text, guid);
}

bool StringToGuid(const char* text, efi::Guid& guid) {
  if (!text) return false;
  uint32_t values[std::size(kFields)];
  for (size_t i = 0; i < std::size(kFields); ++i) {
    if (kFields[i].dash_before && *text++ != '-') return false;
    if (!ReadField(text, kFields[i].digits, values[i])) return false;
  }
  guid.data1 = values[0];
  guid.data2 = uint16_t(values[1]);
  guid.data3 = uint16_t(values[2]);
  for (int i = 0; i < 8; ++i) guid.data4[i] = uint8_t(values[3 + i]);
  return true;
}

bool StringToGuid(const char16_t* text, efi::Guid& guid) {
  if (!text) return false;
  std::string narrow;
  Utf16ToUtf8(narrow, text);
  return StringToGuid(narrow.c_str(), guid);
}

}  // namespace Common::inline Vantrel
