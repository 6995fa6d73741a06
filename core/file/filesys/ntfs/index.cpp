/*
 * Looks up and walks the entries of an index in key order, reading its blocks as they are needed.
 * A position is the path from the root to an entry, and an entry's sub-node holds what comes
 * before that entry. Searches and steps therefore go down through Descend and come back up through
 * SkipEnds when a node is used up. Node is where they get their nodes, so that they see a change
 * under way before what was read.
 */
#include "core/file/filesys/ntfs/index.h"

#include <bit>

#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/update_sequence.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/index"};

constexpr uint32_t kMaxBlockSize = 65536;

}  // namespace

ITreeT::ITreeT(BaseFileRecord& record, const std::u16string& name, const Collation& collation)
    : record_(record), name_(name), collation_(collation), root_(ReadRoot()) {}

// Runs while root_ is being initialized, so record_, name_ and collation_ must stay declared
// before it.
IndexNode ITreeT::ReadRoot() {
  const std::vector<uint8_t> bytes =
      record_.NeedAttribute(kIndexRoot, name_)->ReadAll(kMaxBlockSize);
  const auto& root = At<IndexRoot>(bytes, 0, kHere.At());
  block_size_ = root.block_size;
  vcns_per_block_ = root.vcns_per_block;
  Require(root.collation_rule == collation_.Rule(), kHere.At());
  Require(std::has_single_bit(block_size_) && block_size_ >= 512 && block_size_ <= kMaxBlockSize,
          kHere.At());
  // This also rules out 0, by which block numbers are divided later.
  Require(std::has_single_bit(vcns_per_block_), kHere.At());
  return {bytes, offsetof(IndexRoot, node), collation_, vcns_per_block_};
}

IndexNode ITreeT::GetIndexBuffer(uint64_t vcn) {
  if (!allocation_) allocation_ = record_.NeedAttribute(kIndexAllocation, name_);
  // With 2 VCNs per block, VCN 6 lies in block 3, which starts at 12288 when blocks have 4096
  // bytes. The check below stops a damaged sub-node number from leading past the last whole block.
  const uint64_t block = vcn / vcns_per_block_;
  Require(block < allocation_->Size() / block_size_, kHere.At());
  std::vector<uint8_t> bytes(block_size_);
  Require(allocation_->Read(block * block_size_, block_size_, bytes.data()) == block_size_,
          kHere.At());
  UnpatchRecord(bytes, sizeof(IndexBlock));
  return {bytes, offsetof(IndexBlock, node), collation_, vcns_per_block_};
}

IndexNode& ITreeT::Node(uint64_t vcn) {
  if (change_) {
    const auto changed = change_->nodes.find(vcn);
    if (changed != change_->nodes.end()) return changed->second;
  }
  if (vcn == kRoot) return root_;
  const auto found = blocks_.find(vcn);
  // References to nodes stay good while more blocks are read, since inserting into a map doesn't
  // move its elements.
  return found != blocks_.end() ? found->second
                                : blocks_.emplace(vcn, GetIndexBuffer(vcn)).first->second;
}

const IndexEntry& ITreeT::Entry(const Position& position) {
  const Step& step = position.path.back();
  return Node(step.vcn).Entry(step.offset);
}

Bytes ITreeT::Key(const Position& position) {
  const Step& step = position.path.back();
  return Node(step.vcn).Key(step.offset);
}

Bytes ITreeT::Data(const Position& position) {
  const Step& step = position.path.back();
  return Node(step.vcn).Data(step.offset);
}

// Sub-nodes of a damaged index may lead back up, or share their blocks. In a sound one each descent
// leads to another block, which has been read.
void ITreeT::CountDescent(Position& position) {
  const uint64_t created = change_ ? change_->created.size() : 0;
  // The count goes on through the whole walk. If three blocks have been read and none created, a
  // fourth descent must lead to a block seen before, and raises.
  Require(++position.descents <= blocks_.size() + created, kHere.At());
}

// Goes down to the first entry of the sub-node.
void ITreeT::Descend(Position& position) {
  const Step& step = position.path.back();
  const uint64_t vcn = Node(step.vcn).Subnode(step.offset);
  // Reads the block before the descent is counted, or the first visit to it would exceed the
  // limit.
  Node(vcn);
  CountDescent(position);
  position.path.push_back({vcn, 0});
}

// Goes from the end of a node to the entry above, which comes next.
void ITreeT::SkipEnds(Position& position) {
  while (position && Entry(position).IsLast()) position.path.pop_back();
}

// Finds where the key stands or would stand: then in a leaf, perhaps on its last entry.
ITreeT::Position ITreeT::Place(Bytes key, bool exact) {
  Position position{{{kRoot, 0}}};
  while (true) {
    Step& step = position.path.back();
    const IndexNode& node = Node(step.vcn);
    for (; !node.Entry(step.offset).IsLast(); step.offset = node.Next(step.offset)) {
      const int order = collation_.Compare(node.Key(step.offset), key, exact);
      // Without exact, an equal key isn't the end of the search: the sub-node may hold an earlier
      // one that is equal too, so the search goes on down.
      if (order == 0 && exact) return position;
      if (order >= 0) break;
    }
    if (!node.HasSubnodes()) return position;
    Descend(position);
  }
}

ITreeT::Position ITreeT::LowerBound(Bytes key, bool exact) {
  Position position = Place(key, exact);
  SkipEnds(position);
  return position;
}

ITreeT::Position ITreeT::FindNode(Bytes key) {
  // The exact key goes first, so that a name differing in case is found only when there is no
  // exact one.
  for (const bool exact : {true, false}) {
    Position position = LowerBound(key, exact);
    if (position && collation_.Compare(Key(position), key, exact) == 0) return position;
  }
  return {};
}

ITreeT::Position ITreeT::Begin() {
  Position position{{{kRoot, 0}}};
  while (Node(position.path.back().vcn).HasSubnodes()) Descend(position);
  SkipEnds(position);
  return position;
}

void ITreeT::Next(Position& position) {
  Step& step = position.path.back();
  // After an entry of an inner node comes the first one in the sub-node of its successor, so this
  // goes down to a leaf. In a leaf the next entry is enough. The position must not be empty.
  step.offset = Node(step.vcn).Next(step.offset);
  while (Node(position.path.back().vcn).HasSubnodes()) Descend(position);
  SkipEnds(position);
}

ITreeT::Position ITreeT::FindLast() {
  Position position{{{kRoot, 0}}};
  Position last;
  while (true) {
    Step& step = position.path.back();
    const IndexNode& node = Node(step.vcn);
    // Keeps the latest real entry seen on the way down the right edge. If the nodes further down
    // have none, the one from above stands, and an empty index gives an empty position.
    for (; !node.Entry(step.offset).IsLast(); step.offset = node.Next(step.offset)) last = position;
    if (!node.HasSubnodes()) return last;
    Descend(position);
  }
}

}  // namespace ntfs
