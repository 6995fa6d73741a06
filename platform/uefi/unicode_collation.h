#pragma once

#include "platform/uefi/base.h"

namespace efi {

// Case mapping and the 8-bit names of FAT volumes, as EFI 1.1 has it.
struct UnicodeCollation {
  int32_t (*StriColl)(UnicodeCollation* self, const char16_t* left, const char16_t* right);
  Boolean (*MetaiMatch)(UnicodeCollation* self, const char16_t* text, const char16_t* pattern);
  void (*StrLwr)(UnicodeCollation* self, char16_t* text);
  void (*StrUpr)(UnicodeCollation* self, char16_t* text);

  // Neither need write a terminator.
  void (*FatToStr)(UnicodeCollation* self, Uintn fat_size, const char* fat, char16_t* text);
  // True when a character had to be replaced.
  Boolean (*StrToFat)(UnicodeCollation* self, const char16_t* text, Uintn fat_size, char* fat);
  char* SupportedLanguages;
};
static_assert(LiesAt(offsetof(UnicodeCollation, StrToFat), 20));

constexpr Guid kUnicodeCollationGuid{
    0x1D85CD7F, 0xF43D, 0x11D2, {0x9A, 0x0C, 0x00, 0x90, 0x27, 0x3F, 0xC1, 0x4D}};

}  // namespace efi
