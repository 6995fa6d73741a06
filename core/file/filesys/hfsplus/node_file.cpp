#include "core/file/filesys/hfsplus/node_file.h"

#include <bit>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/node_file"};

constexpr uint32_t kSmallestNode = 512;
constexpr uint32_t kLargestNode = 32768;
constexpr size_t kIdleNodes = 32;  // that stay in memory

}  // namespace

NodeFile::NodeFile(HFSPlusDriver& driver, uint32_t id) : SpecialFile(driver, id) {
  if (extents_.TotalBlocks() == 0) return;
  // The header node can be read only when its start has told the node size.
  uint8_t start[kSmallestNode];
  Read(start, 0, sizeof(start));
  const uint32_t node_size =
      StartOf<HeaderRecord>(Bytes(start).subspan(sizeof(NodeDescriptor))).node_size;
  Require(std::has_single_bit(node_size) && node_size >= kSmallestNode && node_size <= kLargestNode,
          kHere.At());

  header_node_ = std::make_unique<NodeBlock>(0, node_size);
  Read(header_node_->Data(), 0, node_size);
  header_node_->Check();
  const NodeDescriptor& descriptor = header_node_->Descriptor();
  // The header node may have a next one, where the node map goes on.
  Require(descriptor.kind == kHeaderNode && descriptor.height == 0 && descriptor.previous == 0 &&
              descriptor.record_count == 3 &&
              header_node_->NodeRecord(0).size() >= sizeof(HeaderRecord),
          kHere.At());
  Require(uint64_t(Header().total_nodes) * node_size <= Size(), kHere.At());
}

const HeaderRecord& NodeFile::Header() const {
  static constexpr HeaderRecord kEmpty{};
  return header_node_ ? StartOf<HeaderRecord>(header_node_->NodeRecord(0)) : kEmpty;
}

NodeRef NodeFile::Node(uint32_t index) {
  // The header node isn't found here.
  Require(index != 0 && index < Header().total_nodes, kHere.At());
  auto known = nodes_.find(index);
  if (known == nodes_.end()) {
    TrimCache();
    auto node = std::make_unique<NodeBlock>(index, header_node_->Size());
    Read(node->Data(), uint64_t(index) * node->Size(), node->Size());
    node->Check();
    const int8_t kind = node->Descriptor().kind;
    for (uint32_t i = 0; (kind == kLeafNode || kind == kIndexNode) && i < node->NumRecords(); ++i) {
      Require(IsKeyValid(node->RecordKey(i)), kHere.At());
    }
    known = nodes_.emplace(index, std::move(node)).first;
  }
  if (known->second->change == NodeBlock::kNone) known->second->MoveToFront(recent_nodes_);
  return known->second.get();
}

NodeRef NodeFile::Node(uint32_t index, uint32_t height) {
  NodeRef node = Node(index);
  Require(node->Descriptor().height == height, kHere.At());
  Require(node->Descriptor().kind == (height == 1 ? kLeafNode : kIndexNode), kHere.At());
  Require(height == 1 || node->NumRecords() != 0, kHere.At());
  return node;
}

void NodeFile::TrimCache() {
  if (driver_.HoldsNodes()) return;
  auto next = recent_nodes_.end();
  while (nodes_.size() - changed_nodes_ >= kIdleNodes && next != recent_nodes_.begin()) {
    const NodeBlock& node = *--next;
    if (node.References()) continue;
    ++next;
    nodes_.erase(node.Index());
  }
}

HeaderRecord& NodeFile::ChangeHeader() {
  MarkChanged(*header_node_);
  return const_cast<HeaderRecord&>(Header());
}

void NodeFile::MarkChanged(NodeBlock& node, NodeBlock::Change change) {
  if (node.change == NodeBlock::kNone && &node != header_node_.get()) {
    node.unlink();
    ++changed_nodes_;
  }
  if (node.change != NodeBlock::kNew) node.change = change;
  node.is_in_order = false;
}

void NodeFile::MarkWritten(NodeBlock& node) {
  node.change = NodeBlock::kNone;
  --changed_nodes_;
  node.MoveToFront(recent_nodes_);
}

template <class IsWanted>
void NodeFile::FlushNodes(IsWanted&& is_wanted) {
  if (changed_nodes_ == 0) return;
  for (auto& [index, node] : nodes_) {
    if (node->change == NodeBlock::kNone || !is_wanted(*node)) continue;
    Write(node->Data(), uint64_t(index) * node->Size(), node->Size());
    MarkWritten(*node);
  }
}

void NodeFile::FlushNewNodes() {
  FlushNodes([](const NodeBlock& node) { return node.change == NodeBlock::kNew; });
}

// The header node and the map count the new nodes, and the header node names a new root. So they
// come between the new nodes and the others.
void NodeFile::Flush() {
  if (!header_node_) return;
  FlushNewNodes();
  if (header_node_->change != NodeBlock::kNone) {
    driver_.FinishWrites();
    Write(header_node_->Data(), 0, header_node_->Size());
    header_node_->change = NodeBlock::kNone;
  }
  const auto flush_level = [&](uint32_t height) {
    if (IsChanged()) driver_.FinishWrites();
    FlushNodes([&](const NodeBlock& node) { return node.Descriptor().height == height; });
  };
  flush_level(0);
  for (uint32_t height = Header().tree_depth; height != 0; --height) flush_level(height);
  TrimCache();
}

}  // namespace hfsplus
