/*
 * Finds security descriptors through two indexes over one data stream: $SII is ordered by id, $SDH
 * by hash and then id. The entries of both carry the same 20-byte header that stands before the
 * descriptor in $SDS, with its offset and length. A read goes from the id to that header and on to
 * the bytes. A write first looks by hash for an equal descriptor. If there's none, it appends the
 * bytes twice and then adds the entries, so that no entry leads to bytes that aren't written yet.
 */
#include "core/file/filesys/ntfs/secure_storage.h"

#include <algorithm>
#include <bit>
#include <boost/endian/conversion.hpp>
#include <cstring>

#include "core/file/filesys/framework/errors.h"
#include "core/file/filesys/ntfs/checks.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/secure_storage"};

const WordCollation kSecurityIds(kSecurityIdOrder, 1);
const WordCollation kSecurityHashes(kSecurityHashOrder, 2);

constexpr uint32_t kFirstId = 0x100;
// The descriptors lie in blocks of this size, each of which has a copy behind it.
constexpr uint64_t kBlock = 0x40000;

// Stands before each stored descriptor, and in the indexes.
struct StoredDescriptor {
  little_uint32_t hash;
  little_uint32_t id;
  little_uint64_t offset;  // its own
  little_uint32_t length;  // with this
};
static_assert(sizeof(StoredDescriptor) == kBlock - kMaxDescriptorSize);

// Each 32-bit word is added after the sum is turned by 3 bits: the words 1 and 2 give 1 * 8 + 2 =
// 10. Up to three bytes at the end don't count, and different descriptors can share a hash.
uint32_t SecurityDescriptorHash(Bytes descriptor) {
  uint32_t hash = 0;
  for (size_t i = 0; i + 4 <= descriptor.size(); i += 4) {
    hash = std::rotl(hash, 3) + boost::endian::load_little_u32(&descriptor[i]);
  }
  return hash;
}

// An index entry whose data are the header of a stored descriptor.
template <size_t kWords>
LooseEntry MakeEntry(const little_uint32_t (&key)[kWords], const StoredDescriptor& stored) {
  constexpr uint32_t kDataOffset = sizeof(IndexEntry) + sizeof(key);
  LooseEntry entry((kDataOffset + sizeof(stored) + 7) / 8 * 8);
  auto& header = *reinterpret_cast<IndexEntry*>(entry.data());
  // These entries lead to no file. The field takes the offset of the data in its low 16 bits
  // instead, and their size above.
  header.file_reference = kDataOffset | uint32_t(sizeof(stored)) << 16;
  header.length = uint16_t(entry.size());
  header.key_length = sizeof(key);
  memcpy(&entry[sizeof(header)], key, sizeof(key));
  memcpy(&entry[kDataOffset], &stored, sizeof(stored));
  return entry;
}

}  // namespace

// The other members are built from record_, not from the parameter, which has been moved from by
// then. So record_ must stay the first one declared.
SecureStorage::SecureStorage(FileRecordRef record)
    : record_(std::move(record)),
      data_(record_->NeedAttribute(kData, u"$SDS")),
      by_id_(*record_, u"$SII", kSecurityIds),
      by_hash_(*record_, u"$SDH", kSecurityHashes) {}

std::vector<uint8_t> SecureStorage::ReadSecurityDescriptor(uint32_t id) {
  const little_uint32_t key(id);
  const auto position = by_id_.FindNode({reinterpret_cast<const uint8_t*>(&key), sizeof(key)});
  if (!position) throw Common::Error(kHere.At(), Common::kFileNotFound);
  const auto stored = At<StoredDescriptor>(by_id_.Data(position), 0, kHere.At());
  // The length counts the header too. A smaller one would wrap around in the subtraction below.
  Require(stored.length >= sizeof(stored) && stored.length <= kBlock, kHere.At());
  std::vector<uint8_t> descriptor(stored.length - sizeof(stored));
  Require(data_->Read(stored.offset + sizeof(stored), uint32_t(descriptor.size()),
                      descriptor.data()) == descriptor.size(),
          kHere.At());
  return descriptor;
}

uint32_t SecureStorage::WriteSecurityDescriptor(Bytes descriptor) {
  if (descriptor.empty()) return 0;
  StoredDescriptor stored{};
  if (descriptor.size() > kMaxDescriptorSize) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  stored.hash = SecurityDescriptorHash(descriptor);
  stored.length = uint32_t(sizeof(stored) + descriptor.size());
  // No id sorts before 0, so the lower bound is the first entry with this hash, and the others
  // with it follow directly.
  const little_uint32_t first_key[] = {stored.hash, little_uint32_t(0)};
  auto same = by_hash_.LowerBound({reinterpret_cast<const uint8_t*>(first_key), sizeof(first_key)});
  for (; same; by_hash_.Next(same)) {
    const auto known = At<StoredDescriptor>(by_hash_.Data(same), 0, kHere.At());
    if (known.hash != stored.hash) break;
    if (known.length == stored.length &&
        std::ranges::equal(ReadSecurityDescriptor(known.id), descriptor)) {
      return known.id;
    }
  }

  const auto last = by_id_.FindLast();
  stored.id = last ? boost::endian::load_little_u32(by_id_.Key(last).data()) + 1 : kFirstId;
  // The data end with the second copy, 0x40000 behind the first, so clearing that bit gives the
  // end of the first. With a size of 0x40078 that is 0x78; the next descriptor goes to 0x80 and
  // its copy to 0x40080.
  const uint64_t end = data_->Size() & ~kBlock;
  uint64_t offset = (end + 15) / 16 * 16;
  uint64_t unused_end = offset;
  if (offset % kBlock + stored.length > kBlock) {
    unused_end = offset / kBlock * kBlock + kBlock;
    offset = unused_end + kBlock;
  }
  stored.offset = offset;
  const uint64_t old_size = data_->Size();
  try {
    std::vector<uint8_t> bytes(unused_end - end);
    for (const uint64_t copy : {end, end + kBlock}) data_->Write(copy, bytes);
    bytes.resize(stored.length);
    memcpy(bytes.data(), &stored, sizeof(stored));
    std::ranges::copy(descriptor, bytes.begin() + sizeof(stored));
    for (const uint64_t copy : {offset, offset + kBlock}) data_->Write(copy, bytes);

    const little_uint32_t id_key[] = {stored.id};
    const little_uint32_t hash_key[] = {stored.hash, stored.id};
    // If the second index fails, this entry has to go again, or the id would lead to data that the
    // outer handler takes back.
    by_id_.Insert(MakeEntry(id_key, stored));
    try {
      by_hash_.Insert(MakeEntry(hash_key, stored));
    } catch (...) {
      // An index that is out of order may not show what was just put there.
      const auto added =
          by_id_.FindNode({reinterpret_cast<const uint8_t*>(id_key), sizeof(id_key)});
      if (added) by_id_.Delete(added);
      throw;
    }
  } catch (const Common::Error& error) {
    // What is stored without being in the indexes counts as damage, so it's taken back.
    Common::FirstFailure failure;
    failure.Add(error);
    failure.Try([&] {
      // In a block that was begun before, the first copy lies below the old size and is
      // overwritten with zeros. The second lies behind it and goes when the data are cut.
      if (offset < old_size) data_->Write(offset, std::vector<uint8_t>(stored.length));
      data_->SetSize(old_size);
    });
    failure.Raise();
  }
  return stored.id;
}

}  // namespace ntfs
