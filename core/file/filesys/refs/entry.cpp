#include "core/file/filesys/refs/entry.h"

namespace refs {
namespace {

// Gives milliseconds since 1970.
int64_t ToTime(uint64_t time) {
  constexpr uint64_t k1970 = 116444736000000000;
  return int64_t(time - k1970) / 10000;
}

}  // namespace

void EntryDetails::SetTimes(const Times& times) {
  created = ToTime(times.created);
  modified = ToTime(times.modified);
  changed = ToTime(times.changed);
  accessed = ToTime(times.accessed);
}

// The directory stands in the low bits, and its width in the top six.
uint64_t PackInode(uint64_t file, uint64_t directory) {
  uint32_t width = 0;
  while (width < 60 && directory >> width) width += 4;
  if (directory >> width || file >> (60 - width)) return 0;
  return uint64_t(width) << 58 | file << width | directory;
}

bool IsName(const Record& entry, NameKind kind) {
  const auto& key = At<DirectoryKey>(entry.key);
  return key.type == kNameKey && key.kind == kind;
}

const LinkRecord* GetLink(const Record& entry) {
  if (!IsName(entry, kLinkName) || entry.value.size() < sizeof(LinkRecord)) return nullptr;
  return &At<LinkRecord>(entry.value);
}

}  // namespace refs
