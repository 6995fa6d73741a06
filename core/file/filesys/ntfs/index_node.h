#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/index_format.h"

namespace ntfs {

// The order in which an index keeps its keys.
class Collation {
 public:
  explicit Collation(CollationRule rule) : rule_(rule) {}
  virtual ~Collation() = default;

  CollationRule Rule() const { return rule_; }
  // Tells whether the key has all that is compared.
  virtual bool IsKey(Bytes key) const = 0;
  // Returns a negative number when `a` comes first. Names that differ only in letter case are equal
  // unless `exact`.
  virtual int Compare(Bytes a, Bytes b, bool exact) const = 0;

 private:
  const CollationRule rule_;
};

// Orders by 32-bit numbers: ids, hashes, references.
class WordCollation : public Collation {
 public:
  WordCollation(CollationRule rule, uint32_t words) : Collation(rule), words_(words) {}

  bool IsKey(Bytes key) const override { return key.size() >= 4 * words_; }
  int Compare(Bytes a, Bytes b, bool exact) const override;

 private:
  const uint32_t words_;
};

// An entry by itself, as it stands in a node without sub-nodes.
using LooseEntry = std::vector<uint8_t>;
inline const IndexEntry& EntryOf(const LooseEntry& entry) {
  return *reinterpret_cast<const IndexEntry*>(entry.data());
}
inline Bytes KeyOf(const IndexEntry& entry) {
  return {reinterpret_cast<const uint8_t*>(&entry + 1), entry.key_length};
}

// One node of an index, in memory: the entries, known by their offset, and what stands before them.
class IndexNode {
 public:
  // Reads a root or a block, with its node header at `header_offset`. Checks every entry, so that
  // nobody else needs to, and raises "The file is corrupted.".
  IndexNode(Bytes bytes, uint32_t header_offset, const Collation& collation,
            uint32_t vcns_per_block);

  bool HasSubnodes() const { return Header().flags & kInnerNode; }
  bool HasKeys() const { return !Entry(0).IsLast(); }
  const IndexEntry& Entry(uint32_t offset) const {
    return *reinterpret_cast<const IndexEntry*>(&entries_[offset]);
  }
  uint32_t Next(uint32_t offset) const { return offset + Entry(offset).length; }
  uint32_t LastEntry() const;  // the offset of the one behind all keys
  uint32_t LastKey() const;    // the offset of the last entry with a key; there must be one
  Bytes Key(uint32_t offset) const { return KeyOf(Entry(offset)); }
  // What an entry tells beside its key, in indexes other than directories.
  Bytes Data(uint32_t offset) const;
  uint64_t Subnode(uint32_t offset) const;  // of an entry that has one
  LooseEntry Copy(uint32_t offset) const;

  // --- Changes. They may let a node outgrow its block; then it must be split.

  // Adds an entry at this offset. The sub-node counts only where the others have one, too.
  void Insert(uint32_t offset, const LooseEntry& entry, uint64_t subnode);
  void Erase(uint32_t offset);
  void SetSubnode(uint32_t offset, uint64_t vcn);
  void Replace(uint32_t offset, const LooseEntry& entry);  // whose key is as long as the old one
  void SetVcn(uint64_t vcn);                               // where a block lies now
  // Lets the node end at `offset`, with a last entry in the place of all that follow. The sub-node
  // can only be left out when no entry with one is left.
  void End(uint32_t offset, std::optional<uint64_t> subnode);
  // Takes the place of all entries with those of another node from `offset` on.
  void CopyFrom(const IndexNode& other, uint32_t offset);

  uint32_t Size() const { return uint32_t(start_.size() + entries_.size()); }
  // Finds the key to split at, so that the larger half becomes as small as it can. Returns 0 when
  // there are too few for two halves.
  uint32_t Middle() const;
  // Returns the node as it's stored, in `size` bytes.
  std::vector<uint8_t> Store(uint32_t size) const;
  // Takes over what stands before the entries as it was stored.
  void TakeStart(Bytes stored) { start_.assign(stored.begin(), stored.begin() + start_.size()); }

 private:
  const NodeHeader& Header() const {
    return *reinterpret_cast<const NodeHeader*>(&start_[header_offset_]);
  }
  void SetHasSubnodes(bool value);

  uint32_t header_offset_;
  std::vector<uint8_t> start_;    // all before the first entry
  std::vector<uint8_t> entries_;  // the ones in use
};

}  // namespace ntfs
