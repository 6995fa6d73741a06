#include "core/file/filesys/ntfs/index_node.h"

#include <boost/endian/conversion.hpp>

#include "core/common/file_errors.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/index_node"};

constexpr uint32_t kVcnSize = 8;

void Require(bool condition, const Common::ErrorLocation& at) {
  if (!condition) throw Common::Error(at, Common::kFileCorrupted);
}

}  // namespace

int WordCollation::Compare(Bytes a, Bytes b, bool) const {
  for (uint32_t i = 0; i < 4 * words_; i += 4) {
    const uint32_t left = boost::endian::load_little_u32(&a[i]);
    const uint32_t right = boost::endian::load_little_u32(&b[i]);
    if (left != right) return left < right ? -1 : 1;
  }
  return 0;
}

IndexNode::IndexNode(Bytes bytes, uint32_t header_offset, const Collation& collation,
                     uint32_t vcns_per_block)
    : header_offset_(header_offset) {
  Require(bytes.size() >= header_offset + sizeof(NodeHeader), kHere.At());
  const Bytes node = bytes.subspan(header_offset);
  const auto& header = *reinterpret_cast<const NodeHeader*>(node.data());
  const uint32_t first = header.first_entry;
  const uint32_t used = header.used;
  Require(first >= sizeof(header) && first % 8 == 0 && first <= used && used <= node.size(),
          kHere.At());
  start_.assign(bytes.begin(), node.begin() + first);
  entries_.assign(node.begin() + first, node.begin() + used);

  for (uint32_t offset = 0;; offset = Next(offset)) {
    const uint32_t room = uint32_t(entries_.size()) - offset;
    Require(room >= sizeof(IndexEntry), kHere.At());
    const IndexEntry& entry = Entry(offset);
    const uint32_t least = sizeof(entry) + (entry.HasSubnode() ? kVcnSize : 0);
    Require(entry.length % 8 == 0 && entry.length >= least && entry.length <= room, kHere.At());
    Require(entry.HasSubnode() == HasSubnodes(), kHere.At());
    Require(!entry.HasSubnode() || Subnode(offset) % vcns_per_block == 0, kHere.At());
    if (entry.IsLast()) {
      entries_.resize(offset + entry.length);
      return;
    }
    Require(entry.key_length <= entry.length - least && collation.IsKey(Key(offset)), kHere.At());
  }
}

Bytes IndexNode::Key(uint32_t offset) const {
  return {&entries_[offset] + sizeof(IndexEntry), Entry(offset).key_length};
}

Bytes IndexNode::Data(uint32_t offset) const {
  const uint64_t place = Entry(offset).file_reference;
  const auto start = uint16_t(place);
  const auto size = uint16_t(place >> 16);
  Require(start + size <= Entry(offset).length, kHere.At());
  return {&entries_[offset] + start, size};
}

uint64_t IndexNode::Subnode(uint32_t offset) const {
  return boost::endian::load_little_u64(entries_.data() + Next(offset) - kVcnSize);
}

}  // namespace ntfs
