/*
 * Gathers an inode's extended attributes into one flat list of records, and checks and renews the
 * checksum of the separate block that can hold some of them. ListAttributes runs the same entry
 * parser over two areas: first the space in the inode's own record, then the attribute block, if
 * the inode names one. The areas differ in where their offsets count from: after the magic in the
 * inode, but from the very start of the block, header included. Lengths and offsets come from the
 * disk, so they are checked against the area before the bytes behind them are used.
 */
#include "core/file/filesys/extfs/attributes.h"

#include <cstring>
#include <span>
#include <string>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/framework/backup_records.h"

namespace extfs {
namespace {

using boost::endian::little_uint64_t;

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/attributes"};

// The checksum covers the block's number, then its contents with the checksum as 0.
uint32_t Checksum(const ExtfsDriver& driver, const FileSystemBufferHolder::BufferRef& block) {
  // FirstBlock counts in disk blocks, while the checksum takes the number in file system blocks:
  // with 8 disk blocks to a block, disk block 80 gives 10.
  const little_uint64_t number(block.FirstBlock() / driver.DiskBlocksPerBlock());
  // A copy, so that zeroing the checksum leaves the cached block as it is.
  AttributeHeader header = block.At<AttributeHeader>(0);
  header.checksum = 0;
  uint32_t sum = Crc32c(driver.ChecksumSeed(), &number, sizeof(number));
  sum = Crc32c(sum, &header, sizeof(header));
  return Crc32c(sum, block.Data() + sizeof(header), driver.BytesPerBlock() - sizeof(header));
}

// Attributes lie here in memory that holds both entries and values, which offsets count from its
// start.
using Area = std::span<const uint8_t>;

// Returns a reference into the area and not a copy, so it's valid only while the buffer below is
// held.
template <class T>
const T& At(Area area, uint64_t offset) {
  Require(offset + sizeof(T) <= area.size(), kHere.At());
  return reinterpret_cast<const T&>(area[offset]);
}

enum NameIndex : uint8_t { kAccessList = 2, kDefaultAccessList = 3 };

// A prefix with a dot at its end takes the name after it, so index 1 and "color" give
// "user.color". The two access lists have fixed names, and what the entry stores as a name is
// dropped. Index 0 and those past the table count as "user.".
std::string FullName(uint8_t index, std::string_view name) {
  constexpr const char* kPrefixes[] = {
      "user.",   "user.",    "system.posix_acl_access", "system.posix_acl_default", "trusted.",
      "lustre.", "security."};
  std::string prefix = kPrefixes[index < std::size(kPrefixes) ? index : 0];
  return prefix.ends_with('.') ? prefix.append(name) : prefix;
}

// Converts an access list into the form in which it's handed out: that has another version, and an
// id in each entry.
std::vector<uint8_t> ConvertAclToXAttr(Area stored) {
  const little_uint32_t no_id(0xFFFFFFFF);
  // An empty value fails here too, as it has no room for the version.
  Require(At<little_uint32_t>(stored, 0) == 1, kHere.At());
  std::vector<uint8_t> list;
  Append(list, little_uint32_t(2));
  for (size_t position = sizeof(little_uint32_t); position < stored.size();) {
    const auto& entry = At<AccessEntry>(stored, position);
    position += sizeof(entry);
    Append(list, entry);
    switch (entry.tag) {
      case kNamedUser:
      case kNamedGroup:
        // Only entries for a named user or group are stored with an id. The others get the filler
        // id, so a list of three entries without ids grows by 12 bytes.
        Append(list, At<little_uint32_t>(stored, position));
        position += sizeof(little_uint32_t);
        break;
      case kOwner:
      case kOwningGroup:
      case kMask:
      case kOthers:
        Append(list, no_id);
        break;
      default:
        // Without knowing the tag, one can't tell whether an id follows, nor where the next entry
        // begins.
        Require(false, kHere.At());
    }
  }
  return list;
}

// Adds a record for each entry from the offset on.
void ProcessEASpace(Area area, uint64_t cursor, size_t most, std::vector<uint8_t>& records) {
  while (cursor + sizeof(AttributeEntry) <= area.size()) {
    // Four zero bytes end the entries; otherwise they end where no whole entry fits any more.
    if (At<little_uint32_t>(area, cursor) == 0) break;
    const auto& entry = At<AttributeEntry>(area, cursor);
    const uint64_t name_at = cursor + sizeof(entry);
    // Names are padded to a multiple of 4, so one of 5 bytes takes 8. From here on the cursor
    // stands on the next entry, and the check below also covers the name that is read after it.
    cursor = name_at + ((entry.name_length + 3) & ~3u);
    Require(cursor <= area.size(), kHere.At());
    const std::string name =
        FullName(entry.name_index,
                 {reinterpret_cast<const char*>(area.data()) + name_at, entry.name_length});

    Area value;
    if (entry.value_size != 0) {
      const uint64_t end = uint64_t(entry.value_offset) + entry.value_size;
      // A value must lie behind its own entry and name. The end is computed in 64 bits, so a large
      // offset and size can't wrap round to a small one.
      Require(entry.value_offset >= cursor && end <= area.size(), kHere.At());
      value = area.subspan(entry.value_offset, entry.value_size);
    }
    std::vector<uint8_t> list;
    if (entry.name_index == kAccessList || entry.name_index == kDefaultAccessList) {
      // The converted bytes belong to `list`, and `value` merely points at them, so `list` has to
      // live until the record is written.
      value = list = ConvertAclToXAttr(value);
    }
    // Damaged entries can share one large value.
    Require(
        records.size() + sizeof(ExtendedAttributeHeader) + name.size() + 1 + value.size() <= most,
        kHere.At());
    // The name's length counts its terminator, which is copied along with it below.
    Append(records, ExtendedAttributeHeader{little_uint16_t(uint16_t(name.size() + 1)),
                                            little_uint64_t(value.size())});
    records.insert(records.end(), name.c_str(), name.c_str() + name.size() + 1);
    records.insert(records.end(), value.begin(), value.end());
  }
}

// Finds the attributes in the inode's own record, without the magic before them.
Area GetInlineArea(const InodeFields& inode) {
  const Area area = inode.GetInlineAttributes();
  constexpr size_t kMagicSize = sizeof(little_uint32_t);
  if (area.size() < kMagicSize || At<little_uint32_t>(area, 0) != kAttributeMagic) return {};
  return area.subspan(kMagicSize);
}

}  // namespace

// Looks no further than the block number and the magic, so the list can still turn out empty when
// this is true.
bool HasExtendedAttributes(const InodeFields& inode) {
  return inode.GetAttributeBlock() || !GetInlineArea(inode).empty();
}

std::vector<uint8_t> ListAttributes(ExtfsDriver& driver, const InodeFields& inode, size_t most) {
  std::vector<uint8_t> records;
  ProcessEASpace(GetInlineArea(inode), 0, most, records);
  if (const uint64_t number = inode.GetAttributeBlock()) {
    const auto block = ReadAttributeBlock(driver, number);
    // The area begins with the header, though the entries come after it, because value offsets
    // count from the block's start. Both calls add to the same records, so `most` limits their
    // sum.
    ProcessEASpace({block.Data(), driver.BytesPerBlock()}, sizeof(AttributeHeader), most, records);
  }
  return records;
}

FileSystemBufferHolder::BufferRef ReadAttributeBlock(ExtfsDriver& driver, uint64_t block) {
  const auto buffer = driver.GetBlockBuffer(block);
  const auto& header = buffer.At<AttributeHeader>(0);
  Require(header.magic == kAttributeMagic && header.references != 0 && header.blocks == 1,
          kHere.At());
  // The header's fields are checked at each call, but the checksum just once for a buffer, which
  // is marked after it has passed.
  if (driver.HasMetadataChecksums() && !IsBufferVerified(buffer)) {
    Require(header.checksum == Checksum(driver, buffer), kHere.At());
    MarkBufferVerified(buffer);
  }
  return buffer;
}

void CommitAttributeBlock(const ExtfsDriver& driver, FileSystemBufferHolder::BufferRef& block) {
  if (driver.HasMetadataChecksums()) {
    // The old checksum needn't be cleared first, as Checksum counts that field as 0. Any change
    // made to the block after this call needs another one.
    block.Change<AttributeHeader>(0).checksum = Checksum(driver, block);
  }
}

}  // namespace extfs
