/*
 * Derives a short name from the name wanted for a new entry and tells how faithful it is. One pass
 * over the upper-case name fills the eight places of the base and, from the extension's dot on,
 * the last three. Whether a tail is free isn't looked up here; the result only says where one
 * could stand.
 */
#include "core/file/filesys/fat/short_names.h"

#include <algorithm>
#include <string_view>

#include "core/common/file_errors.h"
#include "core/common/text.h"

namespace fat {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/short_names"};

constexpr uint32_t kBaseSize = 8;
constexpr std::string_view kForbidden = "\"*/:<>?\\|";
constexpr std::string_view kReplaced = "+,;=[]\x7F";

// Returns where the extension's dot is: the last one, if it has something before it.
size_t FindExtension(const std::u16string& name) {
  const size_t dot = name.rfind(u'.');
  const size_t first = name.find_first_not_of(u" .");
  // "a.tar.gz" is split at its last dot, but ".profile" has nothing before the dot and so no
  // extension.
  return dot != name.npos && first < dot ? dot : name.npos;
}

}  // namespace

ShortNameCandidate GetShortNameForCreate(const std::u16string& name) {
  std::u16string upper = name;
  Common::ToUpper(upper);
  const size_t extension = FindExtension(upper);

  ShortNameCandidate result{
      .name = {}, .lossless = true, .needs_long_name = false, .hex_tail = 0, .digit_tail = 0};
  result.name.fill(' ');
  uint32_t position = 0;
  uint32_t limit = kBaseSize;
  const auto use_placeholder = [&] {
    result.name[0] = '_';
    result.hex_tail = result.digit_tail = 1;
    result.lossless = false;
  };
  for (size_t i = 0; i < upper.size(); ++i) {
    if (i == extension) {
      if (position == 0) use_placeholder();
      // Skips what is left of the base, which stays filled with spaces.
      position = kBaseSize;
      limit = uint32_t(result.name.size());
      continue;
    }
    std::string bytes(1, char(upper[i]));
    if (upper[i] >= 0x80) {
      result.needs_long_name = true;
      if (!Common::UnicodeToFat(bytes, &upper[i], 1) || bytes.empty()) {
        bytes = "_";
        result.lossless = false;
      }
    }
    const char first = bytes[0];
    // Tested before the room is, so a forbidden character raises the error even where it would
    // have been cut off.
    if (uint8_t(first) < ' ' || kForbidden.find(first) != kForbidden.npos) {
      throw Common::Error(kHere.At(), Common::kCreateFailed);
    }
    // "my file.html" becomes "MYFILE  HTM" here and is no longer lossless.
    if (position >= limit || first == ' ' || first == '.') {
      result.lossless = false;
      continue;
    }
    if (kReplaced.find(first) != kReplaced.npos) {
      bytes = "_";
      result.lossless = false;
    }
    if (bytes.size() > limit - position) bytes = " ";
    std::copy(bytes.begin(), bytes.end(), result.name.begin() + position);
    position += uint32_t(bytes.size());
    // Leaves room for the tails within eight bytes: "README" gives 2 and 6, as in "RE~" with five
    // digits and "README~1". In the extension the position is past 8, so neither changes.
    if (position < 3) {
      result.hex_tail = result.digit_tail = position;
    } else if (position < 7) {
      result.digit_tail = position;
    }
  }
  // Happens for a name such as "...", of which nothing is kept.
  if (position == 0) use_placeholder();
  // Such a first byte would mean that the entry is deleted.
  if (result.name[0] == ShortEntry::kDeleted) result.name[0] = ShortEntry::kReplacesE5;
  result.needs_long_name |= !result.lossless || upper != name;
  return result;
}

}  // namespace fat
