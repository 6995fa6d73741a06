#include "core/file/filesys/ntfs/index_node.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>

#include "core/file/filesys/ntfs/checks.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/index_node"};

constexpr uint32_t kVcnSize = 8;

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

uint32_t IndexNode::LastEntry() const {
  uint32_t offset = 0;
  while (!Entry(offset).IsLast()) offset = Next(offset);
  return offset;
}

uint32_t IndexNode::LastKey() const {
  uint32_t offset = 0;
  while (!Entry(Next(offset)).IsLast()) offset = Next(offset);
  return offset;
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

LooseEntry IndexNode::Copy(uint32_t offset) const {
  const uint32_t length = Entry(offset).length - (HasSubnodes() ? kVcnSize : 0);
  LooseEntry copy(&entries_[offset], &entries_[offset] + length);
  auto& header = *reinterpret_cast<IndexEntry*>(copy.data());
  header.length = length;
  header.flags = header.flags & ~kHasSubnode;
  return copy;
}

void IndexNode::Insert(uint32_t offset, const LooseEntry& entry, uint64_t subnode) {
  entries_.insert(entries_.begin() + offset, entry.begin(), entry.end());
  if (!HasSubnodes()) return;
  entries_.insert(entries_.begin() + offset + entry.size(), kVcnSize, 0);
  auto& header = *reinterpret_cast<IndexEntry*>(&entries_[offset]);
  header.length += kVcnSize;
  header.flags |= kHasSubnode;
  SetSubnode(offset, subnode);
}

void IndexNode::Erase(uint32_t offset) {
  entries_.erase(entries_.begin() + offset, entries_.begin() + Next(offset));
}

void IndexNode::SetSubnode(uint32_t offset, uint64_t vcn) {
  boost::endian::store_little_u64(entries_.data() + Next(offset) - kVcnSize, vcn);
}

void IndexNode::Replace(uint32_t offset, const LooseEntry& entry) {
  reinterpret_cast<IndexEntry&>(entries_[offset]).file_reference = EntryOf(entry).file_reference;
  std::ranges::copy(KeyOf(EntryOf(entry)), entries_.begin() + offset + sizeof(IndexEntry));
}

void IndexNode::SetVcn(uint64_t vcn) {
  reinterpret_cast<IndexBlock*>(start_.data())->vcn = vcn;
}

void IndexNode::SetHasSubnodes(bool value) {
  reinterpret_cast<NodeHeader*>(&start_[header_offset_])->flags = value ? kInnerNode : 0;
}

void IndexNode::End(uint32_t offset, std::optional<uint64_t> subnode) {
  IndexEntry last{};
  last.length = sizeof(last);
  last.flags = kLastEntry;
  const auto* bytes = reinterpret_cast<const uint8_t*>(&last);
  entries_.resize(offset);
  SetHasSubnodes(subnode.has_value());
  Insert(offset, LooseEntry(bytes, bytes + sizeof(last)), subnode.value_or(0));
}

void IndexNode::CopyFrom(const IndexNode& other, uint32_t offset) {
  entries_.assign(other.entries_.begin() + offset, other.entries_.end());
  SetHasSubnodes(other.HasSubnodes());
}

uint32_t IndexNode::Middle() const {
  const auto larger_half = [&](uint32_t key) {
    return std::max(key, uint32_t(entries_.size()) - Next(key));
  };
  uint32_t middle = 0;
  const uint32_t last_key = LastKey();
  for (uint32_t key = Next(0); key < last_key; key = Next(key)) {
    if (middle == 0 || larger_half(key) < larger_half(middle)) middle = key;
  }
  return middle;
}

std::vector<uint8_t> IndexNode::Store(uint32_t size) const {
  std::vector<uint8_t> stored = start_;
  stored.insert(stored.end(), entries_.begin(), entries_.end());
  auto& header = *reinterpret_cast<NodeHeader*>(&stored[header_offset_]);
  header.used = Size() - header_offset_;
  header.allocated = size - header_offset_;
  stored.resize(size);
  return stored;
}

}  // namespace ntfs
