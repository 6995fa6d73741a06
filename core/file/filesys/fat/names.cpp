/*
 * Converts between the eleven bytes of a short name and its text, trims dots and computes the
 * checksum for long names. Parsing and showing mirror each other: both split after the eighth
 * byte, and both swap a first byte of 0xE5, which would mark a deleted entry, with 0x05.
 */
#include "core/file/filesys/fat/names.h"

#include <algorithm>

#include "core/common/text.h"

namespace fat {
namespace {

constexpr size_t kBaseSize = 8;

std::string WithoutSpaces(const char* part, const char* end) {
  while (end != part && end[-1] == ' ') --end;
  return {part, end};
}

}  // namespace

// Turns "readme.txt" into "README  TXT". Lengths are checked after the conversion, in bytes of the
// code page. A name without a base, such as ".txt", or with a second dot, such as "a.b.c", gives
// nothing.
std::optional<ShortName> ParseShortName(std::u16string name) {
  Common::ToUpper(name);
  std::string bytes;
  if (!Common::UnicodeToFat(bytes, name.c_str())) return {};
  const size_t dot = bytes.find('.');
  const std::string base = bytes.substr(0, dot);
  const std::string extension = dot == bytes.npos ? "" : bytes.substr(dot + 1);
  if (base.empty() || base.size() > kBaseSize || base.ends_with(' ')) return {};
  if (extension.size() > 3 || extension.find('.') != extension.npos || extension.ends_with(' ')) {
    return {};
  }
  ShortName result;
  result.fill(' ');
  std::copy(base.begin(), base.end(), result.begin());
  std::copy(extension.begin(), extension.end(), result.begin() + kBaseSize);
  if (result[0] == ShortEntry::kDeleted) result[0] = ShortEntry::kReplacesE5;
  return result;
}

std::u16string ShortNameToString(const ShortEntry& entry) {
  const char* const name = entry.name.data();
  std::string base = WithoutSpaces(name, name + kBaseSize);
  const std::string extension = WithoutSpaces(name + kBaseSize, name + entry.name.size());
  // This must come before the conversion, which needs the character's real byte.
  if (base.starts_with(ShortEntry::kReplacesE5)) base[0] = ShortEntry::kDeleted;

  std::u16string text, ending;
  if (!Common::FatToUnicode(text, base.data(), uint32_t(base.size())) || text.empty() ||
      !Common::FatToUnicode(ending, extension.data(), uint32_t(extension.size()))) {
    return {};
  }
  if (entry.shown_in_lower_case & 0x08) Common::ToLower(text);
  if (entry.shown_in_lower_case & 0x10) Common::ToLower(ending);
  return ending.empty() ? text : text + u'.' + ending;
}

std::u16string WithoutDotsAtEnd(const std::u16string& name) {
  const size_t last = name.find_last_not_of(u'.');
  // "abc.." becomes "abc", while ".." has no other character to end at and is returned whole.
  return last == name.npos ? name : name.substr(0, last + 1);
}

uint8_t Checksum(const ShortName& name) {
  uint8_t sum = 0;
  // Rotates the sum right by one bit before adding, so 0x03 becomes 0x81; the cast drops the bits
  // above the eighth.
  for (const char c : name) sum = uint8_t((sum << 7 | sum >> 1) + uint8_t(c));
  return sum;
}

}  // namespace fat
