#include "core/file/filesys/ntfs/names.h"

#include <cstring>

namespace ntfs {

NameValue MakeName(const FileName& header, std::u16string_view letters) {
  NameValue name(sizeof(header) + letters.size() * sizeof(char16_t));
  memcpy(name.data(), &header, sizeof(header));
  reinterpret_cast<FileName*>(name.data())->length = uint8_t(letters.size());
  memcpy(name.data() + sizeof(header), letters.data(), letters.size() * sizeof(char16_t));
  return name;
}

bool NameCollation::IsKey(Bytes key) const {
  return key.size() >= sizeof(FileName) && key.size() >= sizeof(FileName) + 2u * NameOf(key).length;
}

int NameCollation::Compare(Bytes a, Bytes b, bool exact) const {
  const std::u16string_view left = LettersOf(NameOf(a));
  const std::u16string_view right = LettersOf(NameOf(b));
  const int order = upcase_.Compare(left, right, false);
  return order == 0 && exact ? upcase_.Compare(left, right, true) : order;
}

}  // namespace ntfs
