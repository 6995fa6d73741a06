#pragma once

#include <string_view>
#include <vector>

namespace ntfs {

class NTFSDriver;

// The volume's own capital letters. Names that only differ by them are equal.
class UpcaseTable {
 public:
  explicit UpcaseTable(std::vector<char16_t> capitals);  // raises "The file is corrupted."

  char16_t Upcase(char16_t letter) const {
    return letter < capitals_.size() ? capitals_[letter] : letter;
  }
  // Returns -1, 0 or 1. `exact` compares the letters as they are.
  int Compare(std::u16string_view a, std::u16string_view b, bool exact) const;

 private:
  const std::vector<char16_t> capitals_;
};

}  // namespace ntfs
