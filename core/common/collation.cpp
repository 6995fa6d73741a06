#include <algorithm>

#include "core/common/text.h"
#include "platform/system.h"

// Each firmware is asked once, whatever it answers.
efi::UnicodeCollation* GetUnicodeCollation() {
  static const efi::BootServices* asked = nullptr;
  static void* collation = nullptr;
  if (asked != Platform::boot_services) {
    asked = Platform::boot_services;
    if (!asked ||
        asked->LocateProtocol(&efi::kUnicodeCollationGuid, nullptr, &collation) != efi::kSuccess) {
      collation = nullptr;
    }
  }
  return static_cast<efi::UnicodeCollation*>(collation);
}

namespace Common::inline Vantrel {
namespace {

template <char16_t first, char16_t last>
void ChangeAsciiCase(std::u16string& text) {
  for (char16_t& unit : text) {
    if (unit >= first && unit <= last) unit ^= 0x20;
  }
}

// The firmware works up to the first terminator; what it left is the text.
void CutAtTerminator(std::u16string& text) {
  text.resize(std::char_traits<char16_t>::length(text.c_str()));
}

}  // namespace

void ToLower(std::u16string& text) {
  if (efi::UnicodeCollation* collation = GetUnicodeCollation()) {
    collation->StrLwr(collation, text.data());
    CutAtTerminator(text);
  } else {
    ChangeAsciiCase<u'A', u'Z'>(text);
  }
}

void ToUpper(std::u16string& text) {
  if (efi::UnicodeCollation* collation = GetUnicodeCollation()) {
    collation->StrUpr(collation, text.data());
    CutAtTerminator(text);
  } else {
    ChangeAsciiCase<u'a', u'z'>(text);
  }
}

bool UnicodeToFat(std::string& out, const char16_t* name, uint32_t count) {
  if (Utf16ToAscii(out, name, count)) return true;
  efi::UnicodeCollation* collation = GetUnicodeCollation();
  if (!collation) return false;
  for (uint32_t i = 0; i < count && name[i]; ++i) {
    if (name[i] < 0x80) {
      out += char(name[i]);
      continue;
    }
    char16_t unit[] = {name[i], 0};
    char bytes[5] = {};  // the firmware need not write a terminator
    if (collation->StrToFat(collation, unit, 4, bytes)) {
      out.clear();
      return false;
    }
    out += bytes;
  }
  return true;
}

bool FatToUnicode(std::u16string& out, const char* name, uint32_t count) {
  uint32_t length = 0;
  while (length < count && name[length]) ++length;
  out.assign(name, name + length);
  if (std::all_of(name, name + length, [](char c) { return uint8_t(c) < 0x80; })) return true;
  out.clear();
  efi::UnicodeCollation* collation = GetUnicodeCollation();
  if (!collation) return false;
  out.assign(length, u'\0');  // the firmware need not write a terminator
  collation->FatToStr(collation, length, const_cast<char*>(name), out.data());
  CutAtTerminator(out);
  return true;
}

}  // namespace Common::inline Vantrel
