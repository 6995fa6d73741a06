/*
 * Turns the extended attributes of an XFS inode into backup records, one for each successful call
 * of Next. Create picks the reader by the fork's format: one steps through entries packed inside
 * the inode, the other goes down a tree to its first leaf and then follows the chain of leaves.
 * Both pass flags, name and value to MakeRecord, which forms the Linux name and converts
 * access-control lists. Attributes flagged incomplete are left out, and a failed check of the
 * volume's data raises an error instead of ending the walk early.
 */
#include "core/file/filesys/xfs/attributes.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/backup_records.h"

namespace {

using namespace xfs;

constexpr Common::SourceFile kHere{"core/file/filesys/xfs/attributes"};

// Bounds the descent in ReadFirstLeaf; a root that claims more levels is taken for damage.
constexpr uint32_t kMostLevels = 5;
constexpr uint32_t kAccessListVersion = 2;  // of the form that Linux hands out

// Turns a big-endian count and its entries into a little-endian version followed by tag,
// permissions and id. The tag shrinks to 16 bits, so an entry takes 8 bytes: three entries give 4
// + 3 * 8 = 28.
std::string ConvertACL(std::string_view stored) {
  using boost::endian::little_uint16_t;
  // The remainder is the count's own size. A value of just 4 bytes passes as a list without
  // entries, while an empty one fails here, before its count would be read.
  Require(stored.size() % sizeof(AccessEntry) == sizeof(big_uint32_t), kHere.At());
  const size_t count = stored.size() / sizeof(AccessEntry);
  Require(*reinterpret_cast<const big_uint32_t*>(stored.data()) == count, kHere.At());
  const auto* entries = reinterpret_cast<const AccessEntry*>(stored.data() + sizeof(big_uint32_t));
  std::string list;
  Append(list, little_uint32_t(kAccessListVersion));
  for (const AccessEntry& entry : std::span(entries, count)) {
    Append(list, little_uint16_t(uint16_t(entry.tag)));
    Append(list, little_uint16_t(entry.permissions));
    Append(list, little_uint32_t(entry.id));
  }
  return list;
}

// Builds header, name with its closing zero, and value. The secure flag wins if the root flag is
// set too; with neither, the name goes under "user.".
std::string MakeRecord(uint8_t flags, std::string_view name, std::string_view value) {
  std::string shown = flags & kSecureAttribute ? "security."
                      : flags & kRootAttribute ? "trusted."
                                               : "user.";
  shown += name;
  std::string list;
  // Compared with the prefix on, so that a "user." attribute of the same name keeps its value
  // unconverted.
  const bool is_default = shown == "trusted.SGI_ACL_DEFAULT";
  if (is_default || shown == "trusted.SGI_ACL_FILE") {
    shown = is_default ? "system.posix_acl_default" : "system.posix_acl_access";
    // `value` is only a view, so `list` must live outside this block until the record is complete.
    value = list = ConvertACL(value);
  }
  std::string record;
  // The name's length counts the closing zero: "user.a" is stored as 7. The value's length is
  // taken after conversion.
  Append(record, ExtendedAttributeHeader{boost::endian::little_uint16_t(uint16_t(shown.size() + 1)),
                                         boost::endian::little_uint64_t(value.size())});
  record.append(shown.c_str(), shown.size() + 1).append(value);
  return record;
}

std::string_view Text(const uint8_t* data, size_t length) {
  return {reinterpret_cast<const char*>(data), length};
}

}  // namespace

std::unique_ptr<XFSDriver::XAttrBackupper> XFSDriver::XAttrBackupper::Create(
    XFSDriver& driver, const InodeRef& inode) {
  const Inode::Fork& fork = inode->Attributes();
  if (fork.size == 0) return nullptr;
  if (fork.format == ForkFormat::kLocal) return std::make_unique<LocalXAttrBackupper>(inode);
  if (fork.extents == 0) return nullptr;
  return std::make_unique<BTreeXAttrBackupper>(driver, inode);
}

// The inode saw to it that the fork holds what the header says.
XFSDriver::LocalXAttrBackupper::LocalXAttrBackupper(const InodeRef& inode) : inode_(inode) {
  const uint8_t* data = inode->Attributes().data;
  const auto& header = *reinterpret_cast<const ShortAttributes*>(data);
  rest_ = {data + sizeof(header), header.size - sizeof(header)};
  entries_left_ = header.count;
}

bool XFSDriver::LocalXAttrBackupper::Next(std::string& record) {
  record.clear();
  while (entries_left_) {
    // The fixed part must fit before its lengths are read; the sum of both lengths is then checked
    // before name and value are touched.
    Require(rest_.size() >= sizeof(ShortAttribute), kHere.At());
    const auto& entry = *reinterpret_cast<const ShortAttribute*>(rest_.data());
    const size_t behind_name = sizeof(entry) + entry.name_length;
    const size_t length = behind_name + entry.value_length;
    Require(length <= rest_.size(), kHere.At());
    if (!(entry.flags & kIncomplete)) {
      record = MakeRecord(entry.flags, Text(&rest_[0] + sizeof(entry), entry.name_length),
                          Text(rest_.data() + behind_name, entry.value_length));
    }
    rest_ = rest_.subspan(length);
    --entries_left_;
    // MakeRecord puts in at least a header, so an empty record means that the entry was skipped
    // and the loop goes on.
    if (!record.empty()) return true;
  }
  // Bytes left over mean that the header's count and size disagree. This shows only on the call
  // behind the last entry.
  Require(rest_.empty(), kHere.At());
  return false;
}

XFSDriver::BTreeXAttrBackupper::BTreeXAttrBackupper(XFSDriver& driver, const InodeRef& inode)
    : driver_(driver),
      locator_(driver, inode, inode->Attributes()),
      layout_(driver.IsVersion5() ? kAttributeBlock5 : kAttributeBlock4) {}

FileSystemDriver::BufferRef XFSDriver::BTreeXAttrBackupper::ReadAttributeBlock(
    uint32_t block, AttributeBlockCounts& counts) const {
  BufferRef buffer = driver_.ReadBlock(locator_.Find(block));
  // Version 4 blocks carry no such identity; for them only the magic numbers, links and ranges are
  // checked.
  Require(!driver_.IsVersion5() ||
              driver_.IsIdentified(buffer, locator_.Owner().Number(), kAttributeIdentity),
          kHere.At());
  counts = buffer.At<AttributeBlockCounts>(layout_.counts);
  return buffer;
}

// Goes down the leftmost edge of the tree. If block 0 isn't a node, it must be the only leaf, and
// TakeLeaf checks that.
void XFSDriver::BTreeXAttrBackupper::ReadFirstLeaf() {
  uint32_t leaf = 0;
  AttributeBlockCounts counts;
  BufferRef block = ReadAttributeBlock(leaf, counts);
  if (block.At<AttributeBlock>(0).magic == layout_.node_magic) {
    const uint32_t levels = counts.level;
    Require(levels >= 1 && levels <= kMostLevels, kHere.At());
    // Each node must be exactly one level below its parent. From a root of level 2 the path is
    // level 2, level 1, leaf, so even a child that points back up can't keep the loop going.
    for (uint32_t level = levels; level > 0; --level) {
      Require(block.At<AttributeBlock>(0).magic == layout_.node_magic && counts.level == level &&
                  counts.count != 0,
              kHere.At());
      block.CheckRange(layout_.node_entries, counts.count * sizeof(AttributeNodeEntry));
      leaf = block.At<AttributeNodeEntry>(layout_.node_entries).child;
      block = ReadAttributeBlock(leaf, counts);
    }
  }
  TakeLeaf(leaf, std::move(block), counts.count, 0);
}

void XFSDriver::BTreeXAttrBackupper::TakeLeaf(uint32_t block, BufferRef leaf, uint32_t count,
                                              uint32_t previous) {
  const auto& header = leaf.At<AttributeBlock>(0);
  // A leaf can be entered only from the one it names as previous, and the first must name 0. If
  // leaf 3 leads to 7, then 7 must name 3, and a later link back to 7 from another leaf fails.
  Require(header.magic == layout_.leaf_magic && header.previous == previous, kHere.At());
  leaf.CheckRange(layout_.leaf_entries, count * sizeof(AttributeLeafEntry));
  // Stored only after the checks, so that a leaf that fails them never becomes the current one.
  leaf_ = std::move(leaf);
  leaf_block_ = block;
  entry_ = 0;
  entry_count_ = count;
}

bool XFSDriver::BTreeXAttrBackupper::Next(std::string& record) {
  record.clear();
  if (!leaf_) ReadFirstLeaf();
  while (true) {
    // A loop rather than a single step, because the next leaf may be empty too. At the end of the
    // chain nothing changes, so further calls return false again.
    if (entry_ == entry_count_) {
      const uint32_t next = leaf_.At<AttributeBlock>(0).next;
      if (next == 0) return false;
      AttributeBlockCounts counts;
      BufferRef leaf = ReadAttributeBlock(next, counts);
      TakeLeaf(next, std::move(leaf), counts.count, leaf_block_);
      continue;
    }
    const auto& entry =
        leaf_.At<AttributeLeafEntry>(layout_.leaf_entries + entry_++ * sizeof(AttributeLeafEntry));
    if (entry.flags & kIncomplete) continue;
    const uint32_t offset = entry.offset;
    // Names and values lie behind the table of entries; a smaller offset would read the table
    // itself as an attribute.
    Require(offset >= layout_.leaf_entries + entry_count_ * sizeof(AttributeLeafEntry), kHere.At());
    if (entry.flags & kLocalValue) {
      const auto& local = leaf_.At<LocalAttribute>(offset);
      const uint8_t* name = leaf_.Data() + offset + sizeof(local);
      leaf_.CheckRange(offset + sizeof(local), local.name_length + local.value_length);
      record = MakeRecord(entry.flags, Text(name, local.name_length),
                          Text(name + local.name_length, local.value_length));
    } else {
      const auto& remote = leaf_.At<RemoteAttribute>(offset);
      const uint8_t* name = leaf_.Data() + offset + sizeof(remote);
      leaf_.CheckRange(offset + sizeof(remote), remote.name_length);
      // The temporary string with the value lives until MakeRecord has copied it into the record.
      record = MakeRecord(entry.flags, Text(name, remote.name_length),
                          ReadRemoteValue(remote.value_block, remote.value_length));
    }
    return true;
  }
}

// On version 5 each block has a header.
std::string XFSDriver::BTreeXAttrBackupper::ReadRemoteValue(uint32_t block, uint32_t length) const {
  // Checked first, since the length sets how much is read and kLongestRecord relies on this limit.
  Require(length <= kLongestValue, kHere.At());
  const uint32_t block_size = driver_.BytesPerBlock();
  const uint32_t header_size = driver_.IsVersion5() ? sizeof(RemoteHeader) : 0;
  const uint32_t payload = block_size - header_size;
  // Rounds up to whole blocks: on version 4 with blocks of 4096 bytes, a length of 5000 takes
  // (5000 + 4095) / 4096 = 2. A length of 0 takes none and gives an empty value.
  const uint64_t end = uint64_t(block) + (length + payload - 1) / payload;
  std::string value;
  for (uint64_t next = block; next < end;) {
    ExtentLocator::Piece piece;
    // The piece must start right at `next`: a hole inside a value is damage, not zeros.
    Require(locator_.Find(next, end, piece) && piece.file_block == next, kHere.At());
    next = piece.End();
    const uint64_t disk_block = driver_.BlockToSector(piece.block, piece.count);
    const uint32_t per_block = driver_.DiskBlocksPerBlock();
    const BufferPtr run = NewBuffer(piece.count * block_size, driver_.BlockSize());
    driver_.ReadNoCache(run->data, disk_block, piece.count * per_block, per_block, 0);
    for (uint64_t i = 0; i < piece.count; ++i) {
      const uint8_t* data = run->data + i * block_size;
      // The last block is cut to what is missing. In the example above the parts are 4096 and 904
      // bytes.
      const size_t part = std::min<size_t>(payload, length - value.size());
      if (header_size) {
        const auto& header = *reinterpret_cast<const RemoteHeader*>(data);
        // The header must repeat the part's place in the value and its length, so blocks out of
        // order are noticed.
        Require(header.magic == kValueMagic && header.offset == value.size() &&
                    header.length == part &&
                    driver_.IsIdentified(data, block_size, disk_block + i * per_block,
                                         locator_.Owner().Number(), kRemoteIdentity),
                kHere.At());
      }
      value += Text(data + header_size, part);
    }
  }
  return value;
}
