/*
 * Reads the nodes of a metadata tree and moves a cursor through them. A TreeNode checks its index
 * once, then checks records as they are asked for. TreeCursor keeps the path from the root to the
 * deepest node; Step, Find and Descend work on that stack and load children through the volume. In
 * a level, `next` is one past the record it stands on, so the current record is at next - 1.
 * ExtentTreeCursor adds a search by file cluster, which may have to step back a leaf.
 */
#include "core/file/filesys/refs/tree.h"

#include "core/file/filesys/refs/keys.h"
#include "core/file/filesys/refs/volume.h"

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/tree"};

constexpr size_t kMostLevels = 32;

uint64_t EndOf(const ExtentRecord& extent) {
  return extent.file_cluster + extent.cluster_count;
}

}  // namespace

TreeNode::TreeNode(Layout layout, Bytes body, HeldMemory memory)
    : layout_(layout), memory_(std::move(memory)) {
  const uint32_t index_size = layout == Layout::kV1 ? sizeof(NodeIndexV1) : sizeof(NodeIndex);
  const uint32_t index_offset = At<little_uint32_t>(body);
  Require(index_offset >= 8 && Contains(body, index_offset, index_size), kHere.At());
  // Offsets of records and slots count from the index, not from the body, so the view starts
  // there.
  index_ = body.subspan(index_offset);

  // Both layouts begin alike.
  const auto& index = At<NodeIndexV1>(index_);
  const uint32_t end = layout == Layout::kV1 ? index.end : At<NodeIndex>(index_).end;
  records_start_ = index.records_start;
  records_end_ = index.records_end;
  slots_ = index.slots;
  count_ = index.slot_count;
  // The chain of comparisons puts header, records and slots in this order inside the node.
  // Dividing the space for the slots, instead of multiplying the count, can't overflow.
  Require(records_start_ >= index_size && records_start_ <= records_end_ &&
              records_end_ <= slots_ && slots_ <= end && end <= index_.size() &&
              count_ <= (end - slots_) / sizeof(little_uint32_t),
          kHere.At());
}

// The record at this position and what follows it, at least so many bytes.
Bytes TreeNode::BytesFrom(uint32_t position, uint32_t least) const {
  Require(position < count_, kHere.At());
  uint32_t offset =
      At<little_uint32_t>(index_, slots_ + uint64_t(position) * sizeof(little_uint32_t));
  // In this layout the offset is in the low 16 bits of a slot; the upper ones must go before the
  // range check.
  if (layout_ == Layout::kV3) offset &= 0xFFFF;
  // The offset is compared with the end first, so that the subtraction can't wrap.
  Require(offset >= records_start_ && offset <= records_end_ && records_end_ - offset >= least,
          kHere.At());
  return index_.subspan(offset, records_end_ - offset);
}

Record TreeNode::GetRecord(uint32_t position) const {
  const Bytes bytes = BytesFrom(position, sizeof(RecordHeader));
  const auto& header = At<RecordHeader>(bytes);
  Require(header.key >= sizeof(RecordHeader) && header.value >= sizeof(RecordHeader), kHere.At());
  const Bytes record = Part(bytes, 0, header.length);
  return {Part(record, header.key, header.key_length),
          Part(record, header.value, header.value_length)};
}

Bytes TreeNode::GetExtent(uint32_t position) const {
  const Bytes bytes = BytesFrom(position, sizeof(ExtentRecord));
  const uint32_t length = At<ExtentRecord>(bytes).length;
  Require(length >= sizeof(ExtentRecord), kHere.At());
  return Part(bytes, 0, length);
}

// The flag of the last record decides for the whole node. An empty node counts as a leaf.
bool TreeNode::IsBranch() const {
  return count_ != 0 &&
         At<RecordHeader>(BytesFrom(count_ - 1, sizeof(RecordHeader))).flags & kLeadsToNode;
}

TreeCursor::TreeCursor(ReFSVolume& volume, TreeNode root, uint64_t table)
    : volume_(&volume), table_(table) {
  levels_.push_back({std::move(root)});
}

// In 1.x the nodes of a tree inside a record carry the table's number too.
TreeCursor TreeCursor::Inside(Bytes value) const {
  const TreeNode& around = levels_.back().node;
  return {*volume_, TreeNode(around.GetLayout(), value, around.Memory()),
          around.GetLayout() == TreeNode::Layout::kV1 ? table_ : uint64_t(kAnyTable)};
}

// Keeps the root, so a new pass doesn't load it again, and renews the allowance of nodes that
// Descend uses up.
void TreeCursor::Reset() {
  levels_.erase(levels_.begin() + 1, levels_.end());
  levels_.back().next = 0;
  nodes_loaded_ = 0;
}

// On a damaged volume a node can lead back to one above it, or two to the same.
void TreeCursor::Descend(uint32_t position) {
  Require(levels_.size() < kMostLevels && nodes_loaded_ < volume_->MostNodes(), kHere.At());
  ++nodes_loaded_;
  // Adding a level can move the others in memory, so a Level reference taken before this call must
  // not be used after it.
  levels_.push_back({volume_->LoadNode(levels_.back().node.GetRecord(position).value, table_)});
}

// Goes down from branches until it meets a leaf record, and drops a level once its records are
// used up. At the end the root stays, so a further call returns false again.
bool TreeCursor::Step() {
  for (;;) {
    Level& level = levels_.back();
    if (level.next < level.node.Count()) {
      const uint32_t position = level.next++;
      if (!level.node.IsBranch()) return true;
      Descend(position);
    } else if (levels_.size() > 1) {
      levels_.pop_back();
    } else {
      return false;
    }
  }
}

std::optional<Record> TreeCursor::Next() {
  if (!Step()) return {};
  const Level& level = levels_.back();
  return level.node.GetRecord(level.next - 1);
}

std::optional<Record> TreeCursor::Find(const Comparison& wanted) {
  Reset();
  for (;;) {
    Level& level = levels_.back();
    if (level.node.Count() == 0) return {};
    // In a branch with keys 10, 20 and a last record without one, 15 leads to the second child and
    // 25 to the third, whose key is never asked for.
    const uint32_t position = Search(level.node.Count(), [&](uint32_t probed) {
      return wanted(level.node.GetRecord(probed).key);
    });
    // Set before the outcome is known, so that Next can go on from here after a miss too.
    level.next = position + 1;
    if (!level.node.IsBranch()) {
      const Record found = level.node.GetRecord(position);
      if (wanted(found.key) != 0) return {};
      return found;
    }
    Descend(position);
  }
}

Bytes ExtentTreeCursor::Current() const {
  return levels_.back().node.GetExtent(levels_.back().next - 1);
}

Bytes ExtentTreeCursor::Next() {
  return Step() ? Current() : Bytes();
}

// Goes to the leaf record before the current one. Stays when there is none.
bool ExtentTreeCursor::StepBack() {
  size_t depth = levels_.size();
  while (depth != 0 && levels_[depth - 1].next < 2) --depth;
  if (depth == 0) return false;
  levels_.erase(levels_.begin() + depth, levels_.end());
  --levels_.back().next;
  while (levels_.back().node.IsBranch()) {
    Descend(levels_.back().next - 1);
    levels_.back().next = levels_.back().node.Count();
    // An empty node has no last record, and next - 1 would wrap.
    Require(levels_.back().next != 0, kHere.At());
  }
  return true;
}

// The keys of a branch tell where the last extents of its children end, or where they start.
Bytes ExtentTreeCursor::Find(uint64_t cluster) {
  Reset();
  while (levels_.back().node.IsBranch()) {
    Level& level = levels_.back();
    const uint32_t position = Search(level.node.Count(), [&](uint32_t probed) {
      const Bytes key = level.node.GetRecord(probed).key;
      Require(key.size() == sizeof(RegionKey), kHere.At());
      const uint64_t start = At<RegionKey>(key).start;
      return cluster < start ? -1 : cluster > start;
    });
    level.next = position + 1;
    Descend(position);
  }

  Level& leaf = levels_.back();
  if (leaf.node.Count() == 0) return {};
  leaf.next = 1 + Search(leaf.node.Count(), [&](uint32_t probed) {
                const auto& extent = At<ExtentRecord>(leaf.node.GetExtent(probed));
                return cluster < extent.file_cluster ? -1 : cluster >= EndOf(extent);
              });
  const Bytes found = Current();
  // The cluster lies behind the last extent of this leaf, so the answer is the first one of the
  // next leaf, if there is one.
  if (cluster >= EndOf(At<ExtentRecord>(found))) return Next();
  // With starts as keys, the extent can be the last one of the leaf before.
  if (cluster >= At<ExtentRecord>(found).file_cluster || leaf.next != 1 || !StepBack()) {
    return found;
  }
  const Bytes before = Current();
  // If the extent before ends too early, Next returns to the one found first. `found` itself can't
  // be used any more, as StepBack may have dropped its node.
  return cluster < EndOf(At<ExtentRecord>(before)) ? before : Next();
}

}  // namespace refs
