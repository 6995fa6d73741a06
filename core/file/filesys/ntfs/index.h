#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "core/file/filesys/ntfs/attribute_record.h"
#include "core/file/filesys/ntfs/index_node.h"
#include "core/file/filesys/ntfs/placement.h"

namespace ntfs {

class JointChange;
class JointWrite;

// What an operation does to an index, until all of it can be stored.
struct IndexChange {
  explicit IndexChange(const Placement& where) : placement(where) {}

  const Placement& placement;
  std::map<uint64_t, IndexNode> nodes;  // that differ, by VCN
  std::vector<uint8_t> bits;            // of the blocks in use, once one is taken or given up
  std::vector<uint64_t> created;        // blocks
  std::vector<uint64_t> dropped;
  std::vector<uint64_t> known;    // where dropped ones lie that the disk leads to until a flush
  bool has_taken_blocks = false;  // see ITreeT::TakeBlocks
};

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
    uint64_t descents = 0;  // made so far

    explicit operator bool() const { return !path.empty(); }
  };

  // The record and the collation outlive the tree. Raises "The file is corrupted." when the record
  // has no such index.
  ITreeT(BaseFileRecord& record, const std::u16string& name, const Collation& collation);

  // Finds the entry with this key or, without one, an entry that differs in letter case only.
  Position FindNode(Bytes key);
  // Finds the first entry that doesn't come before the key.
  Position LowerBound(Bytes key, bool exact = true);
  Position Begin();
  Position FindLast();
  void Next(Position& position);

  const IndexEntry& Entry(const Position& position);
  Bytes Key(const Position& position);
  Bytes Data(const Position& position);

  // --- Changes. When one raises, nothing has changed.

  // Raises "The file (folder) already exists." when there's such a key, letter case aside.
  void Insert(const LooseEntry& entry);
  void Delete(const Position& position);
  void Replace(const Position& position, const LooseEntry& entry);  // whose key is equal to the old
  uint64_t Generation() const { return generation_; }               // grows with each change

  // Makes the value of the root of an empty index.
  static std::vector<uint8_t> MakeRoot(NTFSDriver& driver, uint32_t attribute_type,
                                       CollationRule rule);

 private:
  static constexpr uint64_t kRoot = ~uint64_t(0);  // stands for its VCN

  // These are the index's part in a change of several.
  friend class JointChange;
  const BaseFileRecord& Record() const { return record_; }
  void JoinChange(const Placement& placement) { change_.emplace(placement); }
  void Prepare(JointChange& change, JointWrite& write);
  bool HasBlocksToGiveUp() const;
  void TakeBlocks();
  void FinishChange();
  void DropChange();

  void Run(const std::function<void()>& operation);
  bool IsNew(uint64_t vcn);
  std::vector<Step> PathTo(uint64_t vcn);
  void MoveKnownBlocks();
  void LeaveFreeBlocks();
  IndexNode& Edit(uint64_t vcn);
  void InsertEntry(const LooseEntry& entry);
  void InsertAt(std::vector<Step> path, LooseEntry entry, uint64_t subnode);
  void MakeFit(std::vector<Step> path);
  LooseEntry Split(uint64_t vcn, uint64_t& rest);
  void PushIndexRoot();
  bool RootFits(uint32_t size);
  Position FindBefore(const Position& position);
  std::optional<LooseEntry> Prune(std::vector<Step>& path);
  uint64_t CreateIndexBuffer();
  uint64_t TakeBlock();
  std::vector<uint8_t>& Bits();
  uint64_t OffsetOf(uint64_t vcn) const { return vcn / vcns_per_block_ * block_size_; }
  FileSystemDriver::WriteOrder OrderInPlace(uint64_t vcn);
  void GiveUpBlocks();
  AttributeRecord StoreFirstBlocks(FileLayout& layout,
                                   const std::map<uint64_t, std::vector<uint8_t>>& blocks);
  AttributeRecord StoredRoot(const IndexNode& root) const;

  IndexNode& Node(uint64_t vcn);
  IndexNode ReadRoot();
  IndexNode GetIndexBuffer(uint64_t vcn);
  Position Place(Bytes key, bool exact);
  void CountDescent(Position& position);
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
  std::optional<IndexChange> change_;     // under way
  uint64_t last_taken_ = 0;               // block
  uint64_t generation_ = 0;
};

}  // namespace ntfs
