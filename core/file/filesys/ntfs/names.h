#pragma once

#include <string>

#include "core/file/filesys/ntfs/format.h"
#include "core/file/filesys/ntfs/index_node.h"
#include "core/file/filesys/ntfs/upcase_table.h"

namespace ntfs {

inline constexpr size_t kMaxNameLength = 255;

// Returns the letters that lie behind a FileName.
inline std::u16string_view LettersOf(const FileName& name) {
  return {reinterpret_cast<const char16_t*>(&name + 1), name.length};
}

// A FileName with its letters: a directory's key, and the value of a name in the file's record.
using NameValue = std::vector<uint8_t>;
NameValue MakeName(const FileName& header, std::u16string_view letters);
inline const FileName& NameOf(Bytes name) {
  return *reinterpret_cast<const FileName*>(name.data());
}
inline FileName& NameOf(NameValue& name) {
  return *reinterpret_cast<FileName*>(name.data());
}

// These tell what a directory's entry leads to.
bool IsDirectory(const IndexEntry& entry);
bool BelongsToSystem(const IndexEntry& entry);

// The order of names in a directory: without regard to case, and equal ones by their letters.
class NameCollation : public Collation {
 public:
  explicit NameCollation(const UpcaseTable& upcase) : Collation(kFileNameOrder), upcase_(upcase) {}

  bool IsKey(Bytes key) const override;
  int Compare(Bytes a, Bytes b, bool exact) const override;

 private:
  const UpcaseTable& upcase_;
};

}  // namespace ntfs
