#include "core/file/filesys/ntfs/encryption.h"

#include "core/file/filesys/ntfs/record.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/encryption"};

constexpr char16_t kKeysName[] = u"$EFS";
constexpr uint32_t kMaxSize = 0x40000;

// The attribute "$EFS" holds, for each user who may read the file, its key in a form that only this
// user can decipher, and the same for those who may recover it.
struct KeyLists {
  little_uint32_t size;
  uint8_t unused[0x3C];
  little_uint32_t users_offset;
  little_uint32_t recovery_offset;
};
static_assert(sizeof(KeyLists) == 0x48);

}  // namespace

bool HasKeys(BaseFileRecord& record) {
  return !!record.GetAttribute(kLoggedUtilityStream, kKeysName);
}

std::vector<uint8_t> ReadKeys(BaseFileRecord& record) {
  return record.NeedAttribute(kLoggedUtilityStream, kKeysName)->ReadAll(kMaxSize);
}

void RefuseEncrypted(BaseFileRecord& record) {
  const std::vector<uint8_t> data = ReadKeys(record);
  const auto& lists = At<KeyLists>(data, 0, kHere.At());
  Require(lists.size == data.size(), kHere.At());
  Require(lists.users_offset || lists.recovery_offset, kHere.At());
  Require(lists.users_offset < data.size() && lists.recovery_offset < data.size(), kHere.At());
  throw Common::Error(kHere.At(), Common::kAccessDenied);
}

}  // namespace ntfs
