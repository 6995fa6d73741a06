#pragma once

#include <map>
#include <string>
#include <vector>

#include "core/file/filesys/ntfs/index_node.h"
#include "core/file/filesys/ntfs/record.h"

namespace ntfs {

// An index of a file: a tree of nodes, the root in the file's record and the others in blocks. Each
// block is read once and kept.
class ITreeT {
 public:
  // A place in the index: the steps from the root down to an entry. Empty behind the last entry.
  // Good until the index changes.
  struct Step {
    uint64_t vcn;  // of the node
    uint32_t offset;
  };
  struct Position {
    std::vector<Step> path;
    uint64_t descents = 0;  // made so far; in a sound index never more than it has blocks

    explicit operator bool() const { return !path.empty(); }
  };

  // The record and the collation outlive the tree. Raises "The file is corrupted." when the record
  // has no such index.
  ITreeT(BaseFileRecord& record, const std::u16string& name, const Collation& collation);

  // The entry with this key; without one, an entry that differs in letter case only.
  Position FindNode(Bytes key);
  // The first entry that doesn't come before the key.
  Position LowerBound(Bytes key, bool exact = true);
  Position Begin();
  Position FindLast();
  void Next(Position& position);

  const IndexEntry& Entry(const Position& position);
  Bytes Key(const Position& position);
  Bytes Data(const Position& position);

 private:
  static constexpr uint64_t kRoot = ~uint64_t(0);  // stands for its VCN

  IndexNode& Node(uint64_t vcn);
  IndexNode ReadRoot();
  IndexNode GetIndexBuffer(uint64_t vcn);
  Position Place(Bytes key, bool exact);
  void Descend(Position& position);
  void SkipEnds(Position& position);

  BaseFileRecord& record_;
  const std::u16string name_;
  const Collation& collation_;
  uint32_t block_size_;
  uint32_t vcns_per_block_;
  AttributeRef allocation_;  // holds the blocks; opened with the first
  IndexNode root_;
  std::map<uint64_t, IndexNode> blocks_;  // by VCN
};

}  // namespace ntfs
