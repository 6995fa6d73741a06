#include "core/file/filesys/ntfs/secure_storage.h"

#include "core/file/filesys/ntfs/checks.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/secure_storage"};

const WordCollation kSecurityIds(kSecurityIdOrder, 1);

// Stands before each stored descriptor, and in the indexes.
struct StoredDescriptor {
  little_uint32_t hash;
  little_uint32_t id;
  little_uint64_t offset;  // its own
  little_uint32_t length;  // with this
};
static_assert(sizeof(StoredDescriptor) == 20);

}  // namespace

SecureStorage::SecureStorage(FileRecordRef record)
    : record_(std::move(record)),
      data_(record_->NeedAttribute(kData, u"$SDS")),
      by_id_(*record_, u"$SII", kSecurityIds) {}

std::vector<uint8_t> SecureStorage::ReadSecurityDescriptor(uint32_t id) {
  const little_uint32_t key(id);
  const auto position = by_id_.FindNode({reinterpret_cast<const uint8_t*>(&key), sizeof(key)});
  if (!position) throw Common::Error(kHere.At(), Common::kFileNotFound);
  const auto stored = At<StoredDescriptor>(by_id_.Data(position), 0, kHere.At());
  Require(stored.length >= sizeof(stored) && stored.length <= kMaxDescriptorSize, kHere.At());
  std::vector<uint8_t> descriptor(stored.length - sizeof(stored));
  Require(data_->Read(stored.offset + sizeof(stored), uint32_t(descriptor.size()),
                      descriptor.data()) == descriptor.size(),
          kHere.At());
  return descriptor;
}

}  // namespace ntfs
