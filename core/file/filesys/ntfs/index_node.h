#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "core/file/filesys/ntfs/index_format.h"

namespace ntfs {

using Bytes = std::span<const uint8_t>;

// In which order an index keeps its keys.
class Collation {
 public:
  explicit Collation(CollationRule rule) : rule_(rule) {}
  virtual ~Collation() = default;

  CollationRule Rule() const { return rule_; }
  // Whether the key has all that is compared.
  virtual bool IsKey(Bytes key) const = 0;
  // Negative when `a` comes first. Names that differ only in letter case are equal unless `exact`.
  virtual int Compare(Bytes a, Bytes b, bool exact) const = 0;

 private:
  const CollationRule rule_;
};

// By 32-bit numbers: ids, hashes, references.
class WordCollation : public Collation {
 public:
  WordCollation(CollationRule rule, uint32_t words) : Collation(rule), words_(words) {}

  bool IsKey(Bytes key) const override { return key.size() >= 4 * words_; }
  int Compare(Bytes a, Bytes b, bool exact) const override;

 private:
  const uint32_t words_;
};

// One node of an index, in memory: the entries, known by their offset, and what stands before them.
class IndexNode {
 public:
  // From a root or a block, with its node header at `header_offset`. Checks every entry, so that
  // nobody else needs to, and raises "The file is corrupted.".
  IndexNode(Bytes bytes, uint32_t header_offset, const Collation& collation,
            uint32_t vcns_per_block);

  bool HasSubnodes() const { return Header().flags & kInnerNode; }
  const IndexEntry& Entry(uint32_t offset) const {
    return *reinterpret_cast<const IndexEntry*>(&entries_[offset]);
  }
  uint32_t Next(uint32_t offset) const { return offset + Entry(offset).length; }
  Bytes Key(uint32_t offset) const;
  // What an entry tells beside its key, in indexes other than directories.
  Bytes Data(uint32_t offset) const;
  uint64_t Subnode(uint32_t offset) const;  // of an entry that has one

 private:
  const NodeHeader& Header() const {
    return *reinterpret_cast<const NodeHeader*>(&start_[header_offset_]);
  }

  uint32_t header_offset_;
  std::vector<uint8_t> start_;    // all before the first entry
  std::vector<uint8_t> entries_;  // the ones in use
};

}  // namespace ntfs
