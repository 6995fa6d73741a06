#include <bit>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "core/file/filesys/hfsplus/node_file.h"

// How a tree gets nodes and gives them back, and how their file grows. A map with a bit for each
// node begins in the header node and goes on in map nodes.

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/node_map"};

constexpr uint32_t kRecordOfHeader = 2;  // that holds the map's beginning

Bytes MapPart(const NodeBlock& node) {
  return node.NodeRecord(node.Descriptor().kind == kHeaderNode ? kRecordOfHeader : 0);
}

}  // namespace

void NodeFile::LoadBTreeMap() {
  if (!map_nodes_.empty()) return;
  std::vector<NodeRef> nodes{header_node_.get()};
  for (uint32_t next = header_node_->Descriptor().next; next;) {
    Require(nodes.size() < Header().total_nodes, kHere.At());
    const NodeRef node = Node(next);
    Require(node->Descriptor().kind == kMapNode && node->NumRecords() == 1, kHere.At());
    nodes.push_back(node);
    next = node->Descriptor().next;
  }
  map_nodes_ = std::move(nodes);
  // A damaged map may call these free, and they would become nodes of the tree.
  for (const NodeRef& node : map_nodes_) SetInBTreeMap(node->Index(), true);
}

// Counts the nodes for which the map has a bit.
uint32_t NodeFile::CountMappedNodes() const {
  uint32_t count = 0;
  for (const NodeRef& node : map_nodes_) count += uint32_t(MapPart(*node).size() * 8);
  return count;
}

// Notes whether the node is in use. Returns false when it was noted so already.
bool NodeFile::SetInBTreeMap(uint32_t index, bool used) {
  size_t byte = index / 8;
  for (const NodeRef& node : map_nodes_) {
    const Bytes part = MapPart(*node);
    if (byte < part.size()) {
      const uint8_t mask = uint8_t(0x80 >> index % 8);
      uint8_t& bits = const_cast<uint8_t&>(part[byte]);
      if (bool(bits & mask) == used) return false;
      bits ^= mask;
      MarkChanged(*node);
      ChangeHeader().free_nodes += used ? -1 : 1;
      return true;
    }
    byte -= part.size();
  }
  return false;
}

uint32_t NodeFile::TakeFreeNode() {
  const uint32_t total = Header().total_nodes;
  for (uint32_t tried = 0; tried < total; ++tried) {
    if (next_free_node_ >= total) next_free_node_ = 0;
    const uint32_t index = next_free_node_++;
    if (SetInBTreeMap(index, true)) return index;
  }
  throw Common::Error(kHere.At(), Common::kFileCorrupted);
}

// Brings these nodes into memory without their contents, which don't count any more. When there's
// no memory for all of them, nothing changes.
void NodeFile::MakeNodes(uint32_t first, uint32_t count) {
  std::map<uint32_t, std::unique_ptr<NodeBlock>> made;
  for (uint32_t index = first; index < first + count; ++index) {
    if (nodes_.contains(index)) continue;
    made.emplace(index, std::make_unique<NodeBlock>(index, header_node_->Size()));
  }
  nodes_.merge(made);
}

NodeRef NodeFile::AddNode(NodeKind kind, uint32_t height) {
  const uint32_t index = TakeFreeNode();
  MakeNodes(index, 1);
  const NodeRef node = nodes_[index].get();
  node->InitializeAs(kind, uint8_t(height));
  MarkChanged(*node, NodeBlock::kNew);
  return node;
}

void NodeFile::FreeNode(NodeBlock& node) {
  if (node.change != NodeBlock::kNone) MarkWritten(node);
  driver_.FreeLater(Id(), node.Index());
}

void NodeFile::FreeUnusedNodes(uint32_t first, uint32_t count) {
  LoadBTreeMap();
  MakeNodes(first, count);
  for (uint32_t index = first; index < first + count; ++index) {
    NodeBlock& node = *nodes_[index];
    memset(node.Data(), 0, node.Size());
    MarkChanged(node, NodeBlock::kNew);
    SetInBTreeMap(index, false);  // a damaged map may call it free already
  }
  next_free_node_ = std::min(next_free_node_, first);
}

void NodeFile::ReserveNodes(uint32_t nodes) {
  LoadBTreeMap();
  while (Header().free_nodes < nodes) AllocateNewUnusedNodesBunch();
}

// Makes the file longer by one clump, or by less when the disk has less.
void NodeFile::AllocateNewUnusedNodesBunch() {
  // Else the next map node would take the place of a node in use.
  Require(CountMappedNodes() >= Header().total_nodes, kHere.At());
  const uint32_t block_size = driver_.BytesPerBlock();
  const uint32_t node_size = header_node_->Size();
  const uint32_t unit = std::max(1u, node_size / block_size);
  uint32_t blocks = std::max(Fork().clump_size / block_size / unit, 1u) * unit;
  while (!Grow(blocks, unit)) {
    if (blocks == unit) throw Common::Error(kHere.At(), Common::kDiskFull);
    blocks = blocks / unit / 2 * unit;
  }

  HFSPlusForkData& fork = driver_.Header().ChangeFork(Id());
  fork.logical_size = uint64_t(extents_.TotalBlocks()) * block_size;
  const uint32_t total = uint32_t(fork.logical_size / node_size);
  driver_.Complete([&] {
    HeaderRecord& header = ChangeHeader();
    header.free_nodes += total - header.total_nodes;
    header.total_nodes = total;
    while (CountMappedNodes() < total) AddMapNode(CountMappedNodes());
  });
}

// Makes the file longer by so many blocks, or not at all. The extents overflow file, which has no
// room for many extents of its own, may have to move to where it lies in fewer pieces.
bool NodeFile::Grow(uint32_t blocks, uint32_t unit) {
  AllocationFile& allocation = driver_.Allocation();
  const uint32_t end = extents_[extents_.Count() - 1].End();
  const ExtentsArray added = allocation.Allocate(blocks, end, unit);
  if (added.TotalBlocks() == 0) return false;
  return UseBlocks(added, false) ||
         UseBlocks(allocation.Allocate(extents_.TotalBlocks() + blocks, 0, unit), true);
}

// Puts these blocks behind the file's own, or moves the file into them. Gives them back and returns
// false when there are none, or when there's no room for their extents.
bool NodeFile::UseBlocks(const ExtentsArray& blocks, bool moves) {
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t old_size = extents_.TotalBlocks() * block_size;
  ExtentsArray all;
  bool has_room = false;
  try {
    if (!moves) all = extents_;
    all.Add(blocks);
    has_room = all.Count() != 0 && (Id() != kExtentsFileId || all.RecordCount() == 1);
    if (has_room) {
      if (moves) driver_.CopyFork(extents_, all, old_size);
      driver_.ClearFork(all, old_size, all.TotalBlocks() * block_size);
      HFSPlusForkData& fork = driver_.Header().ChangeFork(Id());
      driver_.ExtentsOverflow().SaveExtents(Id(), kDataFork, all, fork);
    }
  } catch (...) {
    driver_.Allocation().Free(blocks);
    throw;
  }
  if (!has_room) {
    driver_.Allocation().Free(blocks);
    return false;
  }
  std::swap(extents_, all);
  if (moves) driver_.Complete([&] { driver_.FreeBlocksLater(all); });
  return true;
}

// Adds a node that continues the map, from the node `first` on. It takes this one itself.
void NodeFile::AddMapNode(uint32_t first) {
  auto node = std::make_unique<NodeBlock>(first, header_node_->Size());
  node->InitializeAs(kMapNode, 0);
  // The node's end holds the offsets of the map and of the free space, which is two bytes long.
  std::vector<uint8_t> bits(node->Size() - sizeof(NodeDescriptor) - 3 * sizeof(big_uint16_t));
  bits[0] = 0x80;
  node->InsertRecord(0, bits);
  NodeBlock& last = *map_nodes_.back();
  node->ChangeDescriptor().previous = last.Index();
  MarkChanged(last);
  last.ChangeDescriptor().next = first;
  ChangeHeader().free_nodes -= 1;
  NodeBlock& added = *(nodes_[first] = std::move(node));
  MarkChanged(added, NodeBlock::kNew);
  map_nodes_.push_back(&added);
}

}  // namespace hfsplus
