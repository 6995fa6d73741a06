#pragma once

#include <string>

#include "core/file/filesys/fat/format.h"

namespace fat {

// The short name that a new entry gets, as far as the name itself tells. Unless it's lossless, a
// "~" and a tail that no other entry has take the place of its base's end.
struct ShortNameCandidate {
  ShortName name;
  bool lossless;         // it differs from the name in letter case alone
  bool needs_long_name;  // the short entry alone doesn't show the name
  uint32_t hex_tail;     // where the "~" stands before four random digits and a tail digit
  uint32_t digit_tail;   // where it stands before a digit alone
};

// Raises "Error occurred while creating the file." for a character that no name may have.
ShortNameCandidate GetShortNameForCreate(const std::u16string& name);

}  // namespace fat
