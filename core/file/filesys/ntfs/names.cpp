#include "core/file/filesys/ntfs/names.h"

namespace ntfs {

NameValue MakeName(const FileName& header, std::u16string_view letters) {
  const auto* start = reinterpret_cast<const uint8_t*>(&header);
  NameValue name(start, start + sizeof(header));
  reinterpret_cast<FileName*>(name.data())->length = uint8_t(letters.size());
  const auto* bytes = reinterpret_cast<const uint8_t*>(letters.data());
  name.insert(name.end(), bytes, bytes + 2 * letters.size());
  return name;
}

bool NameCollation::IsKey(Bytes key) const {
  return key.size() >= sizeof(FileName) &&
         key.size() >= sizeof(FileName) + 2u * NameOf(key).length;
}

int NameCollation::Compare(Bytes a, Bytes b, bool exact) const {
  const std::u16string_view left = LettersOf(NameOf(a));
  const std::u16string_view right = LettersOf(NameOf(b));
  const int order = upcase_.Compare(left, right, false);
  return order == 0 && exact ? upcase_.Compare(left, right, true) : order;
}

}  // namespace ntfs
