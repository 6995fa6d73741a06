#include <algorithm>
#include <cstring>
#include <span>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/extent_tree"};

using BufferRef = FileSystemBufferHolder::BufferRef;

constexpr uint32_t kMostDepth = 15;

// The node that fills a piece of memory of this size.
const ExtentHeader& ValidateHeader(const void* node, uint32_t size) {
  const auto& header = *static_cast<const ExtentHeader*>(node);
  Require(header.magic == kExtentMagic && header.count <= header.limit, kHere.At());
  Require(sizeof(header) + header.limit * sizeof(Extent) <= size, kHere.At());
  Require(header.depth <= kMostDepth && (header.depth == 0 || header.count != 0), kHere.At());
  return header;
}

// Up to the place of the node's checksum.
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

// With room for as many as the node can have.
template <class Entry>
Entry* Entries(ExtentHeader& header) {
  return reinterpret_cast<Entry*>(&header + 1);
}

// How many entries begin at or before the block.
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

// Adds an extent to others, which it may continue.
void Append(std::vector<Extent>& extents, uint64_t first, uint64_t block, uint64_t length,
            bool written) {
  if (length == 0) return;
  if (!extents.empty()) {
    Extent& last = extents.back();
    const uint64_t joined = LengthOf(last) + length;
    if (IsWritten(last) == written && last.first + LengthOf(last) == first &&
        BlockOf(last) + LengthOf(last) == block && joined <= kLongestExtent - !written) {
      last.length = uint16_t(last.length + length);
      return;
    }
  }
  Extent& added = extents.emplace_back();
  added.first = uint32_t(first);
  added.length = uint16_t(length + (written ? 0 : kLongestExtent));
  SetBlock(added, block);
}

// The way down an inode's tree: the nodes from the root to the leaf that has a block of the file.
class ExtentsTree {
 public:
  ExtentsTree(ExtfsDriver& driver, ExtfsInode& inode, uint64_t block);

  const ExtentHeader& Leaf() const { return *nodes_.back().header; }
  uint64_t End() const { return end_; }  // of the blocks that the leaf covers

  // Makes the tree wider, or else higher. The way to the block is another one afterwards.
  void MakeRoom();
  // Puts others in place of some of the leaf's extents. There must be room for them.
  void Replace(uint32_t from, uint32_t to, const std::vector<Extent>& extents);
  // Takes out what lies behind the block, and the block itself.
  void Cut(uint64_t block, ExtentList& released);

 private:
  struct Node {
    BufferRef buffer;  // none for the root, which lies in the inode
    const ExtentHeader* header;
    uint32_t followed = 0;  // the entry that leads to the next node
  };

  const ExtentHeader& Verify(const BufferRef& node, const ExtentHeader& parent) const;
  void Collect(const ExtentHeader& node, uint32_t from, ExtentList& released) const;
  void FillNode(const AllocatedBlocks& block, const ExtentHeader& like, uint32_t from) const;
  ExtentHeader& Change(Node& node) const;
  void Commit(BufferRef& node) const;
  void GrowTree();
  void Split(Node& parent, Node& child);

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
    const ExtentHeader& header = Verify(child, Leaf());
    nodes_.push_back({std::move(child), &header});
  }
}

const ExtentHeader& ExtentsTree::Verify(const BufferRef& node, const ExtentHeader& parent) const {
  const ExtentHeader& header = ValidateHeader(node.Data(), driver_.BytesPerBlock());
  Require(header.depth < parent.depth, kHere.At());
  if (driver_.HasMetadataChecksums() && !IsBufferVerified(node)) {
    const uint32_t size = SizeOf(header);
    const uint32_t checksum = node.At<little_uint32_t>(size);
    Require(checksum == Crc32c(inode_.ChecksumSeed(), node.Data(), size), kHere.At());
    MarkBufferVerified(node);
  }
  return header;
}

ExtentHeader& ExtentsTree::Change(Node& node) const {
  if (node.buffer) {
    node.buffer.Change();
  } else {
    inode_.Change();
  }
  return const_cast<ExtentHeader&>(*node.header);
}

void ExtentsTree::Commit(BufferRef& node) const {
  if (!node || !driver_.HasMetadataChecksums()) return;
  const uint32_t size = SizeOf(node.At<ExtentHeader>(0));
  node.Change<little_uint32_t>(size) = Crc32c(inode_.ChecksumSeed(), node.Data(), size);
  MarkBufferVerified(node);
}

void ExtentsTree::MakeRoom() {
  // All nodes below this one are full, and the leaf is too full.
  size_t level = nodes_.size() - 1;
  while (level != 0 && nodes_[level - 1].header->count == nodes_[level - 1].header->limit) --level;
  if (level == 0) {
    GrowTree();
  } else {
    Split(nodes_[level - 1], nodes_[level]);
  }
}

// A new node with the entries of another one, from one of them on.
void ExtentsTree::FillNode(const AllocatedBlocks& block, const ExtentHeader& like,
                           uint32_t from) const {
  auto node = driver_.GetBlockBuffer(block.Run().block, true);
  memset(node.Change(), 0, driver_.BytesPerBlock());
  auto& header = node.Change<ExtentHeader>(0);
  header.magic = kExtentMagic;
  header.count = uint16_t(like.count - from);
  header.limit = uint16_t((driver_.BytesPerBlock() - sizeof(header)) / sizeof(Extent));
  header.depth = like.depth;
  std::copy_n(Entries<Extent>(like).begin() + from, header.count, Entries<Extent>(header));
  Commit(node);
}

void ExtentsTree::GrowTree() {
  const ExtentHeader& old = *nodes_[0].header;
  if (old.depth >= kMostDepth) throw Common::Error(kHere.At(), Common::kDiskFull);
  Require(old.count != 0, kHere.At());
  AllocatedBlocks block(driver_, 1);
  FillNode(block, old, 0);
  inode_.SetBlockCount(inode_.GetBlockCount() + 1);

  ExtentHeader& root = Change(nodes_[0]);
  root.count = 1;
  root.depth += 1;
  ExtentIndex& entry = *Entries<ExtentIndex>(root);  // its key stays, where an extent's lay too
  SetBlock(entry, block.Run().block);
  entry.unused = 0;
  block.Keep();
}

void ExtentsTree::Split(Node& parent, Node& child) {
  Require(child.header->count >= 2, kHere.At());
  const uint32_t kept = child.header->count - child.header->count / 2u;
  AllocatedBlocks block(driver_, 1);
  FillNode(block, *child.header, kept);
  inode_.SetBlockCount(inode_.GetBlockCount() + 1);

  ExtentIndex entry{};
  entry.first = Entries<ExtentIndex>(*child.header)[kept].first;
  SetBlock(entry, block.Run().block);
  Change(child).count = uint16_t(kept);
  Commit(child.buffer);
  ExtentHeader& header = Change(parent);
  ExtentIndex* const place = Entries<ExtentIndex>(header) + parent.followed + 1;
  std::copy_backward(place, Entries<ExtentIndex>(header) + header.count,
                     Entries<ExtentIndex>(header) + header.count + 1);
  *place = entry;
  header.count += 1;
  Commit(parent.buffer);
  block.Keep();
}

void ExtentsTree::Replace(uint32_t from, uint32_t to, const std::vector<Extent>& extents) {
  ExtentHeader& leaf = Change(nodes_.back());
  Extent* const entries = Entries<Extent>(leaf);
  memmove(entries + from + extents.size(), entries + to, (leaf.count - to) * sizeof(Extent));
  std::copy(extents.begin(), extents.end(), entries + from);
  leaf.count = uint16_t(leaf.count - (to - from) + extents.size());
  Commit(nodes_.back().buffer);

  // A key is the first block below it.
  for (size_t level = nodes_.size() - 1; level != 0; --level) {
    const auto first = Entries<ExtentIndex>(*nodes_[level].header)[0].first;
    Node& parent = nodes_[level - 1];
    if (Entries<ExtentIndex>(*parent.header)[parent.followed].first == first) break;
    Entries<ExtentIndex>(Change(parent))[parent.followed].first = first;
    Commit(parent.buffer);
  }
}

// The blocks below a node's entries from one of them on.
void ExtentsTree::Collect(const ExtentHeader& node, uint32_t from, ExtentList& released) const {
  if (node.depth == 0) {
    for (const Extent& extent : Entries<Extent>(node).subspan(from)) {
      released.Append(BlockOf(extent), LengthOf(extent));
    }
    return;
  }
  for (const ExtentIndex& entry : Entries<ExtentIndex>(node).subspan(from)) {
    released.Append(BlockOf(entry));
    const BufferRef child = driver_.GetBlockBuffer(BlockOf(entry));
    Collect(Verify(child, node), 0, released);
  }
}

void ExtentsTree::Cut(uint64_t block, ExtentList& released) {
  // How many entries stay in each node, from the leaf up. A node without any goes itself.
  std::vector<uint32_t> kept(nodes_.size());
  const auto extents = Entries<Extent>(Leaf());
  kept.back() = block ? CountUpTo(extents, block - 1) : 0;
  Collect(Leaf(), kept.back(), released);
  uint32_t shortened = 0;  // the last extent that stays, to this length
  if (kept.back()) {
    const Extent& last = extents[kept.back() - 1];
    const uint64_t length = block - last.first;
    if (length < LengthOf(last)) {
      shortened = uint32_t(length);
      released.Append(BlockOf(last) + length, LengthOf(last) - length);
    }
  }
  for (size_t level = nodes_.size() - 1; level-- > 0;) {
    const Node& node = nodes_[level];
    const bool child_stays = kept[level + 1] != 0;
    kept[level] = node.followed + child_stays;
    if (!child_stays) released.Append(BlockOf(Entries<ExtentIndex>(*node.header)[node.followed]));
    Collect(*node.header, node.followed + 1, released);
  }
  released.Sorted();

  for (size_t level = 0; level < nodes_.size() && (level == 0 || kept[level] != 0); ++level) {
    ExtentHeader& header = Change(nodes_[level]);
    header.count = uint16_t(kept[level]);
    if (header.count == 0) header.depth = 0;
    if (shortened && &header == &Leaf()) {
      Extent& last = Entries<Extent>(header)[header.count - 1];
      last.length = uint16_t(shortened + (IsWritten(last) ? 0 : kLongestExtent));
    }
    Commit(nodes_[level].buffer);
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
                                         bool are_new) {
  const uint64_t end = block + run.count;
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
    for (const Extent& old : around) {
      if (old.first >= block) break;
      Append(changed, old.first, BlockOf(old), std::min<uint64_t>(LengthOf(old), block - old.first),
             IsWritten(old));
    }
    Append(changed, block, run.block, run.count, true);
    for (const Extent& old : around) {
      const uint64_t skipped = end > old.first ? end - old.first : 0;
      if (skipped >= LengthOf(old)) continue;
      Append(changed, old.first + skipped, BlockOf(old) + skipped, LengthOf(old) - skipped,
             IsWritten(old));
    }
    if (extents.size() - around.size() + changed.size() > tree.Leaf().limit) {
      tree.MakeRoom();
      continue;
    }
    if (are_new) inode.SetBlockCount(inode.GetBlockCount() + run.count);
    tree.Replace(from, to, changed);
    return;
  }
}

void ExtentsLocationProcessor::Free(ExtfsInode& inode, uint64_t first, ExtentList& released) {
  ExtentsTree(driver_, inode, first).Cut(first, released);
}

}  // namespace extfs
