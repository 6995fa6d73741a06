#include "platform/system.h"

#include <locale.h>
#include <wctype.h>

#include <algorithm>
#include <string_view>

// What answers in the firmware's place: it knows letters, since the core asks for their case and
// for those of short file names. Nobody calls anything else there without firmware.
namespace {

// The upper half of the code page 437, in which other systems read short names too.
constexpr std::u16string_view kLetters =
    u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄"
    u"▌▐▀"
    u"αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0";
static_assert(kLetters.size() == 128);

// The letters of all languages, whichever the program has chosen.
locale_t AllLetters() {
  static const locale_t letters = [] {
    const locale_t all = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return all ? all : newlocale(LC_CTYPE_MASK, "C", nullptr);
  }();
  return letters;
}

// Only pairs change. Others, such as the Turkish "ı", would become a letter that has another pair,
// and two names one.
template <wint_t (*change)(wint_t, locale_t), wint_t (*change_back)(wint_t, locale_t)>
void ChangeCase(efi::UnicodeCollation*, char16_t* text) {
  for (; *text; ++text) {
    const wint_t changed = change(*text, AllLetters());
    if (change_back(changed, AllLetters()) == *text) *text = char16_t(changed);
  }
}

void FatToStr(efi::UnicodeCollation*, efi::Uintn size, const char* fat, char16_t* text) {
  std::transform(fat, fat + size, text, [](char c) {
    const auto byte = uint8_t(c);
    return byte < 0x80 ? char16_t(byte) : kLetters[byte - 0x80];
  });
}

efi::Boolean StrToFat(efi::UnicodeCollation*, const char16_t* text, efi::Uintn size, char* fat) {
  bool replaced = false;
  for (; size && *text; --size, ++text) {
    const size_t place = kLetters.find(*text);
    *fat++ = place != kLetters.npos ? char(0x80 + place) : *text < 0x80 ? char(*text) : '_';
    replaced |= place == kLetters.npos && *text >= 0x80;
  }
  return replaced;
}

efi::UnicodeCollation collation{nullptr,
                                nullptr,
                                ChangeCase<towlower_l, towupper_l>,
                                ChangeCase<towupper_l, towlower_l>,
                                FatToStr,
                                StrToFat,
                                nullptr};

efi::Status LocateProtocol(const efi::Guid* protocol, void*, void** interface) {
  if (*protocol != efi::kUnicodeCollationGuid) return efi::kNotFound;
  *interface = &collation;
  return efi::kSuccess;
}

constinit efi::BootServices services = [] {
  efi::BootServices answers{};
  answers.LocateProtocol = LocateProtocol;
  return answers;
}();

}  // namespace

namespace Platform {

efi::Handle image_handle;
efi::SystemTable* system_table;
efi::BootServices* boot_services = &services;
efi::RuntimeServices* runtime_services;

}  // namespace Platform
