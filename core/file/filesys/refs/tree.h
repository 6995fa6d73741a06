#pragma once

#include <boost/smart_ptr/shared_ptr.hpp>
#include <optional>
#include <vector>

#include "core/file/filesys/framework/buffer_holder.h"
#include "core/file/filesys/refs/bytes.h"
#include "core/file/filesys/refs/format.h"

// All metadata of a volume stand in trees of records, sorted by key. A record can hold a whole tree
// itself: a file is one.
namespace refs {

class Comparison;
class ReFSVolume;

struct Record {
  Bytes key;
  Bytes value;
};

// What keeps a node's bytes in memory: their run in the cache, or a copy when they lie scattered.
struct HeldMemory {
  FileSystemBufferHolder::BufferRef run;
  boost::shared_ptr<uint8_t[]> copy;
};

// A node whose index was checked, so that its records can be asked for. The memory stays as long as
// one of the nodes on it lives.
class TreeNode {
 public:
  enum class Layout { kV1, kV3 };

  // Raises "The file is corrupted." unless the body's index fits into it.
  TreeNode(Layout layout, Bytes body, HeldMemory memory);

  Layout GetLayout() const { return layout_; }
  const HeldMemory& Memory() const { return memory_; }
  uint32_t Count() const { return count_; }
  bool IsBranch() const;
  // These raise "The file is corrupted." for a record that isn't inside the node.
  Record GetRecord(uint32_t position) const;
  Bytes GetExtent(uint32_t position) const;  // an `ExtentRecord` with its checksums

 private:
  Bytes BytesFrom(uint32_t position, uint32_t least) const;

  Layout layout_;
  Bytes index_;  // to the node's end
  uint32_t records_start_;
  uint32_t records_end_;
  uint32_t slots_;
  uint32_t count_;
  HeldMemory memory_;
};

// A position in a tree. Its records lie in the nodes that it holds: they are good until it moves.
class TreeCursor {
 public:
  // Stands before the first record. The other nodes must belong to the table.
  TreeCursor(ReFSVolume& volume, TreeNode root, uint64_t table);

  // The record with this key, or none.
  std::optional<Record> Find(const Comparison& wanted);
  // The next one in the order of the keys. After a search without success, one that follows the
  // key's place.
  std::optional<Record> Next();
  void Reset();

  // A cursor over the tree in the value of the record that this cursor stands on.
  TreeCursor Inside(Bytes value) const;
  // What the record that it stands on lies in.
  const HeldMemory& Memory() const { return levels_.back().node.Memory(); }

 protected:
  struct Level {
    TreeNode node;
    uint32_t next = 0;  // position
  };

  // Goes to the next leaf record; false at the end.
  bool Step();
  // Loads the child that the deepest node's record leads to.
  void Descend(uint32_t position);
  // The first record that isn't before the one wanted, or the last. `compare` takes a position and
  // is never asked for the last record, which may have no key in a branch.
  template <class Compare>
  static uint32_t Search(uint32_t count, Compare&& compare) {
    uint32_t low = 0;
    uint32_t high = count - 1;
    while (low < high) {
      const uint32_t middle = low + (high - low) / 2;
      const int order = compare(middle);
      if (order == 0) return middle;
      if (order < 0) {
        high = middle;
      } else {
        low = middle + 1;
      }
    }
    return low;
  }

  std::vector<Level> levels_;  // from the root to the deepest node

 private:
  ReFSVolume* volume_;
  uint64_t table_;
  uint64_t nodes_loaded_ = 0;  // since the last reset
};

// Goes over a file's extents in 3.x, whose records have a form of their own.
class ExtentTreeCursor : public TreeCursor {
 public:
  explicit ExtentTreeCursor(TreeCursor tree) : TreeCursor(std::move(tree)) {}

  // The extent that holds the file's cluster or the first one behind it, as an `ExtentRecord` with
  // its checksums. Empty when there is none.
  Bytes Find(uint64_t cluster);
  Bytes Next();

 private:
  Bytes Current() const;
  bool StepBack();
};

}  // namespace refs
