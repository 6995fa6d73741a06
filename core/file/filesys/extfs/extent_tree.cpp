#include <algorithm>
#include <bit>
#include <cstring>
#include <set>
#include <span>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/extent_tree"};

using BufferRef = FileSystemBufferHolder::BufferRef;

constexpr uint32_t kMostDepth = 15;

// Checks the node that fills a piece of memory of this size.
const ExtentHeader& ValidateHeader(const void* node, uint32_t size) {
  const auto& header = *static_cast<const ExtentHeader*>(node);
  Require(header.magic == kExtentMagic && header.count <= header.limit, kHere.At());
  Require(sizeof(header) + header.limit * sizeof(Extent) <= size, kHere.At());
  Require(header.depth <= kMostDepth && (header.depth == 0 || header.count != 0), kHere.At());
  return header;
}

// Counts the bytes up to the node's checksum.
uint32_t SizeOf(const ExtentHeader& header) {
  return uint32_t(sizeof(header) + header.limit * sizeof(Extent));
}

const ExtentHeader& Root(const InodeRecord& inode) {
  return ValidateHeader(inode.block_area, sizeof(inode.block_area));
}

template <class Entry>
std::span<const Entry> Entries(const ExtentHeader& header) {
  return {reinterpret_cast<const Entry*>(&header + 1), header.count};
}

// The entries, with room for as many as the node can have.
template <class Entry>
Entry* Entries(ExtentHeader& header) {
  return reinterpret_cast<Entry*>(&header + 1);
}

// Counts the entries that begin at or before the block.
template <class Entry>
uint32_t CountUpTo(std::span<const Entry> entries, uint64_t block) {
  const auto next =
      std::upper_bound(entries.begin(), entries.end(), block,
                       [](uint64_t at, const Entry& entry) { return at < entry.first; });
  return uint32_t(next - entries.begin());
}

template <class Entry>
uint64_t BlockOf(const Entry& entry) {
  return (uint64_t(entry.block_high) << 32) + entry.block;
}

template <class Entry>
void SetBlock(Entry& entry, uint64_t block) {
  entry.block = uint32_t(block);
  entry.block_high = uint16_t(block >> 32);
}

bool IsWritten(const Extent& extent) {
  return extent.length <= kLongestExtent;
}

uint32_t LengthOf(const Extent& extent) {
  return extent.length - (IsWritten(extent) ? 0 : kLongestExtent);
}

Extent MakeExtent(uint64_t first, uint64_t block, uint64_t length, bool written) {
  Extent extent{};
  extent.first = uint32_t(first);
  extent.length = uint16_t(length + (written ? 0 : kLongestExtent));
  SetBlock(extent, block);
  return extent;
}

ExtentIndex MakeIndex(uint32_t first, const AllocatedBlocks& node) {
  ExtentIndex entry{};
  entry.first = first;
  SetBlock(entry, node.Run().block);
  return entry;
}

// An extent without what it has of the file's blocks from `from` to before `to`. Each part may be
// empty.
struct ExcludedExtent {
  Extent before;
  Extent removed;
  Extent after;
};

ExcludedExtent Exclude(const Extent& extent, uint64_t from, uint64_t to) {
  const uint64_t start = extent.first;
  const auto part = [&](uint64_t first, uint64_t end) {
    first = std::max(first, start);
    end = std::min(end, start + LengthOf(extent));
    if (first >= end) return Extent{};
    return MakeExtent(first, BlockOf(extent) + (first - start), end - first, IsWritten(extent));
  };
  return {part(0, from), part(from, to), part(to, UINT64_MAX)};
}

// Adds an extent to others, which it may continue.
void Append(std::vector<Extent>& extents, const Extent& next) {
  const uint32_t length = LengthOf(next);
  if (length == 0) return;
  if (!extents.empty()) {
    Extent& last = extents.back();
    const bool written = IsWritten(last);
    if (written == IsWritten(next) && last.first + LengthOf(last) == next.first &&
        BlockOf(last) + LengthOf(last) == BlockOf(next) &&
        LengthOf(last) + length <= kLongestExtent - !written) {
      last.length = uint16_t(last.length + length);
      return;
    }
  }
  extents.push_back(next);
}

const ExtentHeader& VerifyNode(const ExtfsDriver& driver, const ExtfsInode& inode,
                               const BufferRef& node, const ExtentHeader& parent) {
  const ExtentHeader& header = ValidateHeader(node.Data(), driver.BytesPerBlock());
  Require(header.depth < parent.depth, kHere.At());
  if (driver.HasMetadataChecksums() && !IsBufferVerified(node)) {
    const uint32_t size = SizeOf(header);
    const uint32_t checksum = node.At<little_uint32_t>(size);
    Require(checksum == Crc32c(inode.ChecksumSeed(), node.Data(), size), kHere.At());
    MarkBufferVerified(node);
  }
  return header;
}

// Renews the checksum after a change. The root has no buffer, since it lies in the inode.
void CommitNode(const ExtfsDriver& driver, const ExtfsInode& inode, BufferRef& node) {
  if (!node || !driver.HasMetadataChecksums()) return;
  const uint32_t size = SizeOf(node.At<ExtentHeader>(0));
  node.Change<little_uint32_t>(size) = Crc32c(inode.ChecksumSeed(), node.Data(), size);
  MarkBufferVerified(node);
}

// The way down an inode's tree: the nodes from the root to the leaf that has a block of the file.
//
// A node that is on the disk only ever gains or loses entries in one step. What moves goes to new
// nodes, which one entry above then leads to: so the disk has a whole tree at any time.
class ExtentsTree {
 public:
  ExtentsTree(ExtfsDriver& driver, ExtfsInode& inode, uint64_t block);

  const ExtentHeader& Leaf() const { return *nodes_.back().header; }
  uint64_t End() const { return end_; }  // of the blocks that the leaf covers

  // Makes the tree wider, or else higher. The way to the block is another one afterwards.
  void MakeRoom();
  // Puts an extent behind all others into a leaf of its own, so that full ones stay full, and
  // counts so many blocks `more`. False when the tree had to become higher first.
  bool AppendLeaf(const Extent& extent, uint64_t more);
  // Puts other extents in place of the leaf's from `from` to before `to`. There must be room.
  void Replace(uint32_t from, uint32_t to, const std::vector<Extent>& extents);

 private:
  struct Node {
    BufferRef buffer;  // none for the root
    const ExtentHeader* header;
    uint32_t followed = 0;  // the entry that leads to the next node
  };

  size_t FindRoom() const;
  void FillNode(const AllocatedBlocks& block, uint32_t depth,
                std::span<const Extent> entries) const;
  ExtentHeader& Change(Node& node) const;
  void GrowTree();
  void Split(Node& parent, const Node& child);
  void InsertBehind(Node& parent, const ExtentIndex& entry);

  ExtfsDriver& driver_;
  ExtfsInode& inode_;
  std::vector<Node> nodes_;
  uint64_t end_ = UINT32_MAX;
};

ExtentsTree::ExtentsTree(ExtfsDriver& driver, ExtfsInode& inode, uint64_t block)
    : driver_(driver), inode_(inode) {
  nodes_.push_back({{}, &Root(inode.Record())});
  while (Leaf().depth != 0) {
    const auto entries = Entries<ExtentIndex>(Leaf());
    // The first child has all that lies before the others.
    const uint32_t next = std::max(CountUpTo(entries, block), 1u);
    if (next != entries.size()) end_ = entries[next].first;
    nodes_.back().followed = next - 1;
    BufferRef child = inode.Path().GetIndirect(BlockOf(entries[next - 1]), nodes_.size() - 1);
    const ExtentHeader& header = VerifyNode(driver, inode, child, Leaf());
    nodes_.push_back({std::move(child), &header});
  }
}

ExtentHeader& ExtentsTree::Change(Node& node) const {
  if (node.buffer) {
    node.buffer.Change();
  } else {
    inode_.Change();
  }
  return const_cast<ExtentHeader&>(*node.header);
}

// Returns the level below the lowest node, above the leaf, that isn't full, or 0 if all are.
size_t ExtentsTree::FindRoom() const {
  size_t level = nodes_.size() - 1;
  while (level != 0 && nodes_[level - 1].header->count == nodes_[level - 1].header->limit) --level;
  return level;
}

void ExtentsTree::MakeRoom() {
  if (const size_t level = FindRoom()) {
    Split(nodes_[level - 1], nodes_[level]);
  } else {
    GrowTree();
  }
}

// Makes a new node. Its entries may be those of an index, which are as long.
void ExtentsTree::FillNode(const AllocatedBlocks& block, uint32_t depth,
                           std::span<const Extent> entries) const {
  auto node = driver_.GetBlockBuffer(block.Run().block, true);
  // A damaged bitmap may call a node of this tree free.
  for (const Node& old : nodes_) {
    Require(!old.buffer || old.buffer.FirstBlock() != node.FirstBlock(), kHere.At());
  }
  memset(node.Change(), 0, driver_.BytesPerBlock());
  auto& header = node.Change<ExtentHeader>(0);
  header.magic = kExtentMagic;
  header.count = uint16_t(entries.size());
  header.limit = uint16_t((driver_.BytesPerBlock() - sizeof(header)) / sizeof(Extent));
  header.depth = uint16_t(depth);
  std::copy(entries.begin(), entries.end(), Entries<Extent>(header));
  CommitNode(driver_, inode_, node);
}

void ExtentsTree::GrowTree() {
  const ExtentHeader& old = *nodes_[0].header;
  if (old.depth >= kMostDepth) throw Common::Error(kHere.At(), Common::kDiskFull);
  Require(old.count != 0, kHere.At());
  AllocatedBlocks block(driver_, 1);
  FillNode(block, old.depth, Entries<Extent>(old));
  inode_.SetBlockCount(inode_.GetBlockCount() + 1);

  ExtentHeader& root = Change(nodes_[0]);
  root.count = 1;
  root.depth += 1;
  ExtentIndex& entry = *Entries<ExtentIndex>(root);  // its key lies where an extent's did
  entry = MakeIndex(entry.first, block);
  block.Keep();
}

// Puts the entry behind the one that leads further down.
void ExtentsTree::InsertBehind(Node& parent, const ExtentIndex& entry) {
  // On a damaged volume the node may be the bitmap in which blocks were taken just now.
  const uint32_t size =
      parent.buffer ? driver_.BytesPerBlock() : uint32_t(sizeof(InodeRecord::block_area));
  ValidateHeader(parent.header, size);
  Require(parent.followed < parent.header->count && parent.header->count < parent.header->limit,
          kHere.At());
  ExtentHeader& header = Change(parent);
  ExtentIndex* const entries = Entries<ExtentIndex>(header);
  ExtentIndex* const place = entries + parent.followed + 1;
  std::copy_backward(place, entries + header.count, entries + header.count + 1);
  *place = entry;
  header.count += 1;
  CommitNode(driver_, inode_, parent.buffer);
}

void ExtentsTree::Split(Node& parent, const Node& child) {
  const auto entries = Entries<Extent>(*child.header);
  Require(entries.size() >= 2, kHere.At());
  const size_t half = entries.size() - entries.size() / 2;
  ExtentList released(driver_, 1);
  released.Append(BlockOf(Entries<ExtentIndex>(*parent.header)[parent.followed]));
  released.Check();
  AllocatedBlocks left(driver_, 1);
  AllocatedBlocks right(driver_, 1);
  FillNode(left, child.header->depth, entries.first(half));
  FillNode(right, child.header->depth, entries.subspan(half));
  inode_.SetBlockCount(inode_.GetBlockCount() + 1);

  SetBlock(Entries<ExtentIndex>(Change(parent))[parent.followed], left.Run().block);
  InsertBehind(parent, MakeIndex(entries[half].first, right));
  left.Keep();
  right.Keep();
  inode_.Path().Clear();
  released.FreeLater();
}

bool ExtentsTree::AppendLeaf(const Extent& extent, uint64_t more) {
  const size_t room = FindRoom();
  if (room == 0) {
    GrowTree();
    return false;
  }
  std::vector<AllocatedBlocks> taken;
  Extent entry = extent;
  for (size_t level = nodes_.size(); level-- > room;) {
    const AllocatedBlocks& block = taken.emplace_back(driver_, 1);
    FillNode(block, nodes_[level].header->depth, {&entry, 1});
    entry = std::bit_cast<Extent>(MakeIndex(extent.first, block));
  }
  inode_.SetBlockCount(inode_.GetBlockCount() + taken.size() + more);
  InsertBehind(nodes_[room - 1], std::bit_cast<ExtentIndex>(entry));
  for (AllocatedBlocks& block : taken) block.Keep();
  return true;
}

void ExtentsTree::Replace(uint32_t from, uint32_t to, const std::vector<Extent>& extents) {
  ExtentHeader& leaf = Change(nodes_.back());
  Extent* const entries = Entries<Extent>(leaf);
  memmove(entries + from + extents.size(), entries + to, (leaf.count - to) * sizeof(Extent));
  std::copy(extents.begin(), extents.end(), entries + from);
  leaf.count = uint16_t(leaf.count - (to - from) + extents.size());
  CommitNode(driver_, inode_, nodes_.back().buffer);

  // An index entry's key is the first block of the file below it.
  for (size_t level = nodes_.size() - 1; level != 0; --level) {
    const auto first = Entries<ExtentIndex>(*nodes_[level].header)[0].first;
    Node& parent = nodes_[level - 1];
    if (Entries<ExtentIndex>(*parent.header)[parent.followed].first == first) break;
    Entries<ExtentIndex>(Change(parent))[parent.followed].first = first;
    CommitNode(driver_, inode_, parent.buffer);
  }
}

// Takes the file's blocks from `first` to before `end` out of copies of the nodes that have them.
class ExtentsCut {
 public:
  ExtentsCut(ExtfsDriver& driver, ExtfsInode& inode, uint64_t first, uint64_t end,
             ExtentList& released);
  void Apply();

 private:
  struct ChangedNode {
    BufferRef buffer;  // none for the root
    std::vector<uint8_t> bytes;

    ExtentHeader& Header() { return reinterpret_cast<ExtentHeader&>(bytes[0]); }
  };

  void Cut(ExtentHeader& node);
  void CutLeaf(ExtentHeader& leaf);

  ExtfsDriver& driver_;
  ExtfsInode& inode_;
  const uint64_t first_;
  const uint64_t end_;
  ExtentList& released_;
  std::vector<ChangedNode> changes_;
  BlockRun zeros_{};               // blocks that stay
  std::set<uint64_t> seen_nodes_;  // by block
};

ExtentsCut::ExtentsCut(ExtfsDriver& driver, ExtfsInode& inode, uint64_t first, uint64_t end,
                       ExtentList& released)
    : driver_(driver), inode_(inode), first_(first), end_(end), released_(released) {
  Root(inode.Record());
  const auto* const root = reinterpret_cast<const uint8_t*>(inode.Record().block_area);
  ChangedNode copy{{}, {root, root + sizeof(InodeRecord::block_area)}};
  Cut(copy.Header());
  changes_.push_back(std::move(copy));
}

void ExtentsCut::Cut(ExtentHeader& node) {
  if (node.depth == 0) return CutLeaf(node);
  ExtentIndex* const entries = Entries<ExtentIndex>(node);
  uint32_t kept = 0;
  for (uint32_t i = 0; i < node.count; ++i) {
    ExtentIndex entry = entries[i];
    const bool is_before = i + 1u < node.count && entries[i + 1].first <= first_;
    const bool is_behind = i != 0 && entry.first >= end_;
    if (!is_before && !is_behind) {
      // On a damaged volume many entries can name the same node, and each would get a copy.
      Require(
          seen_nodes_.insert(BlockOf(entry)).second && seen_nodes_.size() <= inode_.GetBlockCount(),
          kHere.At());
      const BufferRef child = driver_.GetBlockBuffer(BlockOf(entry));
      VerifyNode(driver_, inode_, child, node);
      ChangedNode copy{child, {child.Data(), child.Data() + child.Size()}};
      Cut(copy.Header());
      if (copy.Header().count == 0) {
        released_.Append(BlockOf(entry));
        continue;
      }
      entry.first = Entries<Extent>(copy.Header())->first;
      if (memcmp(copy.bytes.data(), child.Data(), copy.bytes.size()) != 0) {
        changes_.push_back(std::move(copy));
      }
    }
    entries[kept++] = entry;
  }
  node.count = uint16_t(kept);
  if (kept == 0) node.depth = 0;
}

void ExtentsCut::CutLeaf(ExtentHeader& leaf) {
  std::vector<Extent> rest;
  for (const Extent& extent : Entries<Extent>(std::as_const(leaf))) {
    const auto [before, removed, after] = Exclude(extent, first_, end_);
    if (LengthOf(removed) == 0) {
      rest.push_back(extent);
      continue;
    }
    if (LengthOf(before) && LengthOf(after) && leaf.count == leaf.limit) {
      // There is no room for both ends, so the blocks stay, and read as zeros.
      if (IsWritten(removed)) zeros_ = {BlockOf(removed), LengthOf(removed)};
      return;
    }
    released_.Append(BlockOf(removed), LengthOf(removed));
    if (LengthOf(before)) rest.push_back(before);
    if (LengthOf(after)) rest.push_back(after);
  }
  std::copy(rest.begin(), rest.end(), Entries<Extent>(leaf));
  leaf.count = uint16_t(rest.size());
}

void ExtentsCut::Apply() {
  driver_.ZeroBlocks(zeros_.block, zeros_.count);
  for (ChangedNode& node : changes_) {
    uint8_t* const to =
        node.buffer ? node.buffer.Change() : reinterpret_cast<uint8_t*>(inode_.Change().block_area);
    std::copy(node.bytes.begin(), node.bytes.end(), to);
    CommitNode(driver_, inode_, node.buffer);
  }
}

}  // namespace

uint64_t ExtentsLocationProcessor::GetFirstBlock(const InodeRecord& inode) const {
  const ExtentHeader& root = Root(inode);
  if (root.count == 0) return 0;
  return root.depth ? BlockOf(Entries<ExtentIndex>(root)[0]) : BlockOf(Entries<Extent>(root)[0]);
}

FileRun ExtentsLocationProcessor::Lookup(ExtfsInode& inode, uint64_t block) {
  if (block >= GetMaxBlocks()) throw Common::Error(kHere.At(), Common::kSeekFailed);
  const ExtentsTree tree(driver_, inode, block);
  const auto extents = Entries<Extent>(tree.Leaf());
  const uint32_t next = CountUpTo(extents, block);
  if (next != 0) {
    const Extent& extent = extents[next - 1];
    // Neither occurs on a sound volume, and a damaged file must not read as zeros.
    Require(extent.length != 0 && BlockOf(extent) != 0, kHere.At());
    const uint64_t skipped = block - extent.first;
    if (skipped < LengthOf(extent)) {
      const uint64_t found = BlockOf(extent) + skipped;
      const uint64_t count = LengthOf(extent) - skipped;
      return IsWritten(extent) ? FileRun{found, count} : FileRun{kHole, count, found};
    }
  }
  const uint64_t end = next != extents.size() ? uint64_t(extents[next].first) : tree.End();
  Require(block < end, kHere.At());
  return {kHole, end - block};
}

void ExtentsLocationProcessor::InitBlockMap(InodeRecord& inode) const {
  memset(inode.block_area, 0, sizeof(inode.block_area));
  auto& root = *reinterpret_cast<ExtentHeader*>(inode.block_area);
  root.magic = kExtentMagic;
  root.limit = (sizeof(inode.block_area) - sizeof(root)) / sizeof(Extent);
}

void ExtentsLocationProcessor::MapBlocks(ExtfsInode& inode, uint64_t block, const BlockRun& run,
                                         MappedBlocks kind) {
  const uint64_t end = block + run.count;
  const Extent added = MakeExtent(block, run.block, run.count, kind != kEmptyBlocks);
  const uint64_t more = kind == kOwnBlocks ? 0 : run.count;
  for (;;) {
    ExtentsTree tree(driver_, inode, block);
    const auto extents = Entries<Extent>(tree.Leaf());
    // The one that has the block, or lies before it, and its neighbours: what is left of them may
    // continue the new one, or be continued by it.
    const uint32_t next = CountUpTo(extents, block);
    const uint32_t from = next - std::min(next, 2u);
    const uint32_t to = std::min(next + 1, uint32_t(extents.size()));
    const auto around = extents.subspan(from, to - from);
    std::vector<Extent> changed;
    for (const Extent& old : around) Append(changed, Exclude(old, block, end).before);
    Append(changed, added);
    for (const Extent& old : around) Append(changed, Exclude(old, block, end).after);
    if (extents.size() - around.size() + changed.size() <= tree.Leaf().limit) {
      inode.SetBlockCount(inode.GetBlockCount() + more);
      return tree.Replace(from, to, changed);
    }
    const bool is_last = tree.End() == UINT32_MAX && next == extents.size() && next != 0 &&
                         !LengthOf(Exclude(extents.back(), block, UINT64_MAX).removed);
    if (!is_last) {
      tree.MakeRoom();
    } else if (tree.AppendLeaf(added, more)) {
      return;
    }
  }
}

void ExtentsLocationProcessor::Free(ExtfsInode& inode, uint64_t first, uint64_t end,
                                    ExtentList& released) {
  ExtentsCut cut(driver_, inode, first, end, released);
  released.Check();
  cut.Apply();
}

}  // namespace extfs
