#include "core/file/filesys/hfsplus/names.h"

#include <algorithm>
#include <string_view>

#include "core/common/file_errors.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/names"};

// Units that count as others when case doesn't matter: each `step`th one from `first` to `last`.
// The first counts as `small`, and the next ones follow; where that is 0, they don't count at all.
// This is the format's own table: every driver must order names by it.
struct FoldedUnits {
  uint16_t first;
  uint16_t last;
  uint16_t step;
  uint16_t small;
};
constexpr FoldedUnits kFoldedUnits[] = {
    {0x0041, 0x005A, 1, 0x0061}, {0x00C6, 0x00C6, 1, 0x00E6}, {0x00D0, 0x00D0, 1, 0x00F0},
    {0x00D8, 0x00D8, 1, 0x00F8}, {0x00DE, 0x00DE, 1, 0x00FE}, {0x0110, 0x0110, 1, 0x0111},
    {0x0126, 0x0126, 1, 0x0127}, {0x0132, 0x0132, 1, 0x0133}, {0x013F, 0x0141, 2, 0x0140},
    {0x014A, 0x014A, 1, 0x014B}, {0x0152, 0x0152, 1, 0x0153}, {0x0166, 0x0166, 1, 0x0167},
    {0x0181, 0x0181, 1, 0x0253}, {0x0182, 0x0184, 2, 0x0183}, {0x0186, 0x0186, 1, 0x0254},
    {0x0187, 0x0187, 1, 0x0188}, {0x0189, 0x018A, 1, 0x0256}, {0x018B, 0x018B, 1, 0x018C},
    {0x018E, 0x018E, 1, 0x01DD}, {0x018F, 0x018F, 1, 0x0259}, {0x0190, 0x0190, 1, 0x025B},
    {0x0191, 0x0191, 1, 0x0192}, {0x0193, 0x0193, 1, 0x0260}, {0x0194, 0x0194, 1, 0x0263},
    {0x0196, 0x0196, 1, 0x0269}, {0x0197, 0x0197, 1, 0x0268}, {0x0198, 0x0198, 1, 0x0199},
    {0x019C, 0x019C, 1, 0x026F}, {0x019D, 0x019D, 1, 0x0272}, {0x019F, 0x019F, 1, 0x0275},
    {0x01A2, 0x01A4, 2, 0x01A3}, {0x01A7, 0x01A7, 1, 0x01A8}, {0x01A9, 0x01A9, 1, 0x0283},
    {0x01AC, 0x01AC, 1, 0x01AD}, {0x01AE, 0x01AE, 1, 0x0288}, {0x01B1, 0x01B2, 1, 0x028A},
    {0x01B3, 0x01B5, 2, 0x01B4}, {0x01B7, 0x01B7, 1, 0x0292}, {0x01B8, 0x01B8, 1, 0x01B9},
    {0x01BC, 0x01BC, 1, 0x01BD}, {0x01C4, 0x01C4, 1, 0x01C6}, {0x01C5, 0x01C5, 1, 0x01C6},
    {0x01C7, 0x01C7, 1, 0x01C9}, {0x01C8, 0x01C8, 1, 0x01C9}, {0x01CA, 0x01CA, 1, 0x01CC},
    {0x01CB, 0x01CB, 1, 0x01CC}, {0x01E4, 0x01E4, 1, 0x01E5}, {0x01F1, 0x01F1, 1, 0x01F3},
    {0x01F2, 0x01F2, 1, 0x01F3}, {0x0391, 0x03A1, 1, 0x03B1}, {0x03A3, 0x03A9, 1, 0x03C3},
    {0x03E2, 0x03EE, 2, 0x03E3}, {0x0402, 0x0404, 2, 0x0452}, {0x0405, 0x0406, 1, 0x0455},
    {0x0408, 0x040B, 1, 0x0458}, {0x040F, 0x040F, 1, 0x045F}, {0x0410, 0x0418, 1, 0x0430},
    {0x041A, 0x042F, 1, 0x043A}, {0x0460, 0x0474, 2, 0x0461}, {0x0478, 0x0480, 2, 0x0479},
    {0x0490, 0x04BE, 2, 0x0491}, {0x04C3, 0x04C3, 1, 0x04C4}, {0x04C7, 0x04C7, 1, 0x04C8},
    {0x04CB, 0x04CB, 1, 0x04CC}, {0x0531, 0x0556, 1, 0x0561}, {0x10A0, 0x10C5, 1, 0x10D0},
    {0x200C, 0x200F, 1, 0x0000}, {0x202A, 0x202E, 1, 0x0000}, {0x206A, 0x206F, 1, 0x0000},
    {0x2160, 0x216F, 1, 0x2170}, {0xFEFF, 0xFEFF, 1, 0x0000}, {0xFF21, 0xFF3A, 1, 0xFF41},
};

constexpr std::u16string_view kJournalFile = u".journal";
constexpr std::u16string_view kJournalInfoFile = u".journal_info_block";

// Takes units from the name up to the next one that counts, and returns that, or 0 at the end.
uint16_t TakeFolded(NameUnits& name) {
  while (!name.empty()) {
    const uint16_t unit = FoldCharacter(name.front());
    name = name.subspan(1);
    if (unit) return unit;
  }
  return 0;
}

}  // namespace

std::u16string ToText(NameUnits name) {
  return {name.begin(), name.end()};
}

std::u16string ConvertFrom(const std::u16string& component) {
  if (component.size() > kLongestName) throw Common::Error(kHere.At(), Common::kNotSupported);
  std::u16string name = component;
  std::replace(name.begin(), name.end(), u':', u'/');
  return name;
}

std::u16string ConvertToComponent(std::u16string name) {
  std::replace(name.begin(), name.end(), u'/', u':');
  return name;
}

int CompareNamesBinary(NameUnits a, NameUnits b) {
  const auto [in_a, in_b] = std::mismatch(a.begin(), a.end(), b.begin(), b.end());
  if (in_a == a.end()) return in_b == b.end() ? 0 : -1;
  return in_b == b.end() || *in_a > *in_b ? 1 : -1;
}

int CompareNamesCaseFolding(NameUnits a, NameUnits b) {
  for (;;) {
    const uint16_t in_a = TakeFolded(a);
    const uint16_t in_b = TakeFolded(b);
    if (in_a != in_b) return in_a < in_b ? -1 : 1;
    if (in_a == 0) return 0;
  }
}

uint16_t FoldCharacter(uint16_t unit) {
  if (unit == 0) return 0xFFFF;
  const auto* next = std::upper_bound(
      std::begin(kFoldedUnits), std::end(kFoldedUnits), unit,
      [](uint16_t value, const FoldedUnits& units) { return value < units.first; });
  if (next == std::begin(kFoldedUnits)) return unit;
  const FoldedUnits& units = *std::prev(next);
  if (unit > units.last || (unit - units.first) % units.step != 0) return unit;
  return units.small ? uint16_t(units.small + (unit - units.first)) : 0;
}

std::u16string MakePrivateDataDirectoryName() {
  return std::u16string(4, u'\0') + u"HFS+ Private Data";
}

std::u16string MakeINodeName(uint32_t number) {
  const std::string digits = std::to_string(number);
  return u"iNode" + std::u16string(digits.begin(), digits.end());
}

bool IsJournalFileName(const std::u16string& name, uint32_t parent_id) {
  return parent_id == kRootFolderId && (name == kJournalFile || name == kJournalInfoFile);
}

}  // namespace hfsplus
