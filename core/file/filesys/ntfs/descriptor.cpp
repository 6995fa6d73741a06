#include "core/file/filesys/ntfs/descriptor.h"

#include "core/file/filesys/ntfs/security_format.h"

namespace ntfs {
namespace {

// Returns the structure that lies `offset` bytes into the data, or null.
template <class T>
const T* Find(Bytes bytes, size_t offset) {
  if (offset > bytes.size() || bytes.size() - offset < sizeof(T)) return nullptr;
  return reinterpret_cast<const T*>(bytes.data() + offset);
}

bool IsSecurityId(Bytes bytes, size_t offset) {
  constexpr uint8_t kMostParts = 15;
  const auto* const id = Find<SecurityId>(bytes, offset);
  return id && id->revision == 1 && id->parts <= kMostParts &&
         bytes.size() - offset >= sizeof(*id) + 4u * id->parts;
}

bool IsAccessList(Bytes bytes, size_t offset) {
  constexpr uint8_t kFirstRevision = 2;
  constexpr uint8_t kLastRevision = 4;
  const auto* const list = Find<AccessList>(bytes, offset);
  if (!list || list->revision < kFirstRevision || list->revision > kLastRevision ||
      list->size < sizeof(*list) || list->size > bytes.size() - offset) {
    return false;
  }
  const Bytes entries = bytes.subspan(offset + sizeof(*list), list->size - sizeof(*list));
  size_t place = 0;
  for (uint32_t i = 0; i < list->count; ++i) {
    const auto* const entry = Find<AccessEntry>(entries, place);
    if (!entry || entry->size < sizeof(*entry) || entry->size > entries.size() - place) {
      return false;
    }
    constexpr size_t kIdOffset = sizeof(AccessEntry) + sizeof(uint32_t);
    if (entry->type <= kLastPlainEntry &&
        !IsSecurityId(entries.first(place + entry->size), place + kIdOffset)) {
      return false;
    }
    place += entry->size;
  }
  return true;
}

}  // namespace

bool IsSecurityDescriptor(Bytes bytes) {
  const auto* const header = Find<DescriptorHeader>(bytes, 0);
  return header && header->revision == 1 && header->control & kSelfRelative &&
         (header->owner == 0 || IsSecurityId(bytes, header->owner)) &&
         (header->group == 0 || IsSecurityId(bytes, header->group)) &&
         (header->system_list == 0 || IsAccessList(bytes, header->system_list)) &&
         (header->access_list == 0 || IsAccessList(bytes, header->access_list));
}

}  // namespace ntfs
