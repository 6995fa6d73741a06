/*
 * Checks a volume's table of capitals once, when it's built, and then orders names by it, one
 * 16-bit unit at a time.
 */
#include "core/file/filesys/ntfs/upcase_table.h"

#include <algorithm>

#include "core/file/filesys/ntfs/checks.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/upcase_table"};

}  // namespace

UpcaseTable::UpcaseTable(std::vector<char16_t> capitals) : capitals_(std::move(capitals)) {
  Require(!capitals_.empty() && capitals_.size() <= 0x10000, kHere.At());
  for (size_t letter = 0; letter < capitals_.size(); ++letter) {
    const char16_t capital = capitals_[letter];
    // A capital must be in the table and be its own capital, so that folding a name twice changes
    // nothing.
    Require(capital < capitals_.size() && capitals_[capital] == capital, kHere.At());
    Require(letter == 0 || capital != 0, kHere.At());
    const bool small = letter >= u'a' && letter <= u'z';
    Require(letter >= 0x80 || capital == letter - (small ? 0x20 : 0), kHere.At());
  }
}

int UpcaseTable::Compare(std::u16string_view a, std::u16string_view b, bool exact) const {
  const size_t common = std::min(a.size(), b.size());
  for (size_t i = 0; i < common; ++i) {
    // Folding changes the order too: 'a' becomes 0x41 and sorts before '_' (0x5F), but as 0x61 it
    // sorts behind.
    const char16_t left = exact ? a[i] : Upcase(a[i]);
    const char16_t right = exact ? b[i] : Upcase(b[i]);
    if (left != right) return left < right ? -1 : 1;
  }
  return (a.size() > b.size()) - (a.size() < b.size());
}

}  // namespace ntfs
