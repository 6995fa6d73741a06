#include <cassert>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/btree.h"
#include "core/file/filesys/hfsplus/driver.h"

// How records come into a tree and leave it. The index record of a node has the node's first key,
// so a change of that goes on in the level above.

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/btree_changes"};

using Record = std::vector<uint8_t>;

// Puts a record together. Its data begin at an even place.
Record MakeRecord(Bytes key, Bytes data) {
  Record record(key.begin(), key.end());
  record.resize(record.size() + record.size() % 2);
  record.insert(record.end(), data.begin(), data.end());
  record.resize(record.size() + record.size() % 2);
  return record;
}

Record MakeIndexRecord(const NodeBlock& child) {
  const big_uint32_t index(child.Index());
  return MakeRecord(child.RecordKey(0), BytesOf(index));
}

Record FirstKey(const NodeBlock& node) {
  const Bytes key = node.RecordKey(0);
  return {key.begin(), key.end()};
}

// Returns how many records stay in a full node when one more is put at `index`. Usually these are
// half of them; but where records come in order, the old node stays full.
uint32_t FindSplit(const NodeBlock& node, uint32_t index, size_t size) {
  const uint32_t count = node.NumRecords();
  if (index == count && node.Descriptor().next == 0) return count;
  const auto size_of = [&](uint32_t i) {
    const size_t bytes = i == index ? size : node.NodeRecord(i - (i > index)).size();
    return bytes + sizeof(big_uint16_t);
  };
  size_t total = 0;
  for (uint32_t i = 0; i <= count; ++i) total += size_of(i);
  // The others must fit in a node too, even when a record takes half of one.
  const size_t room = node.Size() - sizeof(NodeDescriptor) - sizeof(big_uint16_t);
  size_t left = 0;
  uint32_t split = 0;
  while (split < count && (left + size_of(split) <= total / 2 || total - left > room)) {
    left += size_of(split++);
  }
  return std::max(split, 1u);
}

}  // namespace

// Finds the leaf where the key belongs, and the nodes above it. Checks on the way that the index
// tells the truth, since a change would spread an error.
BTree::Path BTree::FindPath(Bytes key) {
  Path path;
  if (Header().root_node == 0) return path;
  uint32_t height = Header().tree_depth;
  Require(height != 0, kHere.At());
  path.push_back(Node(Header().root_node, height));
  while (--height) {
    const NodeBlock& parent = *path.back();
    const uint32_t behind = FirstRecord(parent, key, true);
    const uint32_t record = behind ? behind - 1 : 0;
    path.push_back(Node(parent.ChildIndex(record), height));
    const NodeBlock& child = *path.back();
    Require(
        child.NumRecords() != 0 && CompareKeys(parent.RecordKey(record), child.RecordKey(0)) == 0,
        kHere.At());
  }
  std::reverse(path.begin(), path.end());
  return path;
}

// Brings into memory what a change may reach beside the path, so that no disk error stops it
// halfway.
void BTree::LoadNeighbours(const Path& path) {
  assert(driver_.HoldsNodes() && "begin the change with HeldNodes");
  LoadBTreeMap();
  for (const NodeRef& node : path) {
    const NodeDescriptor& descriptor = node->Descriptor();
    for (const uint32_t index : {descriptor.previous.value(), descriptor.next.value()}) {
      if (index) Node(index, descriptor.height);
    }
  }
}

void BTree::LoadForChange(const Keys& keys) {
  if (NodeSize() == 0) return;
  for (const auto& key : keys) LoadNeighbours(FindPath(key));
}

void BTree::ReplaceRecord(Bytes key, Bytes data) {
  const Path path = FindPath(key);
  Require(!path.empty(), kHere.At());
  LoadNeighbours(path);
  const uint32_t index = FirstRecord(*path.front(), key, false);
  Require(
      index < path.front()->NumRecords() && CompareKeys(path.front()->RecordKey(index), key) == 0,
      kHere.At());
  PutRecord(*path.front(), index, MakeRecord(key, data), true);
  ++changes_;
}

void BTree::AddRecord(Bytes key, Bytes data) {
  Require(NodeSize() != 0, kHere.At());
  const Record record = MakeRecord(key, data);
  Path path = FindPath(key);
  if (path.empty()) {
    LoadBTreeMap();
    const NodeRef leaf = AddNode(kLeafNode, 1);
    HeaderRecord& header = ChangeHeader();
    header.tree_depth = 1;
    header.root_node = header.first_leaf_node = header.last_leaf_node = leaf->Index();
    path.push_back(leaf);
  }
  NodeBlock& leaf = *path.front();
  const uint32_t index = FirstRecord(leaf, key, false);
  Require(index == leaf.NumRecords() || CompareKeys(leaf.RecordKey(index), key) != 0, kHere.At());
  if (!leaf.HasRoomFor(record.size())) LoadNeighbours(path);
  PutRecord(leaf, index, record, false);
  ChangeHeader().leaf_records += 1;
  ++changes_;
}

void BTree::DeleteRecord(Bytes key) {
  Require(NodeSize() != 0, kHere.At());
  const Path path = FindPath(key);
  Require(!path.empty(), kHere.At());
  NodeBlock& leaf = *path.front();
  const uint32_t index = FirstRecord(leaf, key, false);
  Require(index < leaf.NumRecords() && CompareKeys(leaf.RecordKey(index), key) == 0, kHere.At());
  if (index == 0) LoadNeighbours(path);
  RemoveRecord(leaf, index);
  DropEmptyRoots();
  ChangeHeader().leaf_records -= 1;
  ++changes_;
}

void BTree::UpdateRecord(const RecordPosition& position, Bytes data) {
  position.CheckSize(data.size());
  memcpy(const_cast<uint8_t*>(position.Data().data()), data.data(), data.size());
  MarkChanged(*position.node);
}

// Finds the node's record in the level above, by the key that it has there.
RecordPosition BTree::FindParent(const NodeBlock& node, Bytes first_key) {
  const uint32_t height = node.Descriptor().height + 1u;
  NodeRef parent = Node(Header().root_node, Header().tree_depth);
  for (;;) {
    const uint32_t behind = FirstRecord(*parent, first_key, true);
    const uint32_t record = behind ? behind - 1 : 0;
    if (parent->Descriptor().height == height) {
      Require(parent->ChildIndex(record) == node.Index(), kHere.At());
      return {parent, record};
    }
    parent = Node(parent->ChildIndex(record), parent->Descriptor().height - 1u);
  }
}

// Puts the record into a full node, whose last records go to a new node behind it. Returns the new
// node.
NodeRef BTree::SplitNode(NodeBlock& node, uint32_t index, Bytes record) {
  const NodeDescriptor& descriptor = node.Descriptor();
  const uint32_t split = FindSplit(node, index, record.size());
  const NodeRef right = AddNode(NodeKind(descriptor.kind), descriptor.height);
  const bool stays = index < split;
  const uint32_t first_moved = split - stays;
  for (uint32_t i = first_moved; i < node.NumRecords(); ++i) {
    right->InsertRecord(i - first_moved, node.NodeRecord(i));
  }
  while (node.NumRecords() > first_moved) node.DeleteRecord(node.NumRecords() - 1);
  if (stays) {
    node.InsertRecord(index, record);
  } else {
    right->InsertRecord(index - split, record);
  }

  const uint32_t next = descriptor.next;
  right->ChangeDescriptor().previous = node.Index();
  right->ChangeDescriptor().next = next;
  node.ChangeDescriptor().next = right->Index();
  if (next) {
    const NodeRef behind = Node(next);
    MarkChanged(*behind);
    behind->ChangeDescriptor().previous = right->Index();
  } else if (descriptor.kind == kLeafNode) {
    ChangeHeader().last_leaf_node = right->Index();
  }
  return right;
}

void BTree::PutRecord(NodeBlock& node, uint32_t index, Bytes record, bool replace) {
  const bool is_first = index == 0 && node.NumRecords() != 0;
  const Record old_first_key = is_first ? FirstKey(node) : Record();
  MarkChanged(node);
  if (replace) node.DeleteRecord(index);
  if (node.HasRoomFor(record.size())) {
    node.InsertRecord(index, record);
    if (is_first) CorrectIndexRecord(node, old_first_key);
    return;
  }
  const NodeRef right = SplitNode(node, index, record);
  if (node.Index() == Header().root_node) {
    MakeRootNode(node);
  } else if (is_first) {
    CorrectIndexRecord(node, old_first_key);
  }
  const RecordPosition parent = FindParent(node, node.RecordKey(0));
  PutRecord(*parent.node, parent.index + 1, MakeIndexRecord(*right), false);
}

void BTree::MakeRootNode(const NodeBlock& old_root) {
  const NodeRef root = AddNode(kIndexNode, old_root.Descriptor().height + 1u);
  root->InsertRecord(0, MakeIndexRecord(old_root));
  HeaderRecord& header = ChangeHeader();
  header.root_node = root->Index();
  header.tree_depth += 1;
}

// Puts the node's first key into the level above. Called after another record has become the first.
void BTree::CorrectIndexRecord(const NodeBlock& node, Bytes old_first_key) {
  if (node.Index() == Header().root_node) return;
  const RecordPosition parent = FindParent(node, old_first_key);
  PutRecord(*parent.node, parent.index, MakeIndexRecord(node), true);
}

void BTree::RemoveRecord(NodeBlock& node, uint32_t index) {
  if (node.NumRecords() == 1) return RemoveNode(node);
  const Record old_first_key = FirstKey(node);
  MarkChanged(node);
  node.DeleteRecord(index);
  if (index == 0) CorrectIndexRecord(node, old_first_key);
}

// Removes a node whose last record goes.
void BTree::RemoveNode(NodeBlock& node) {
  const NodeDescriptor descriptor = node.Descriptor();
  HeaderRecord& header = ChangeHeader();
  RecordPosition parent;
  if (node.Index() != header.root_node) parent = FindParent(node, node.RecordKey(0));
  if (descriptor.previous) {
    const NodeRef previous = Node(descriptor.previous);
    MarkChanged(*previous);
    previous->ChangeDescriptor().next = descriptor.next;
  } else if (descriptor.kind == kLeafNode) {
    header.first_leaf_node = descriptor.next;
  }
  if (descriptor.next) {
    const NodeRef next = Node(descriptor.next);
    MarkChanged(*next);
    next->ChangeDescriptor().previous = descriptor.previous;
  } else if (descriptor.kind == kLeafNode) {
    header.last_leaf_node = descriptor.previous;
  }
  FreeNode(node);
  if (parent) {
    RemoveRecord(*parent.node, parent.index);
  } else {
    header.root_node = 0;
    header.tree_depth = 0;
  }
}

// Removes the root as long as it has a single child, which then takes its place.
void BTree::DropEmptyRoots() {
  while (Header().tree_depth > 1) {
    const NodeRef root = Node(Header().root_node, Header().tree_depth);
    if (root->NumRecords() > 1) return;
    HeaderRecord& header = ChangeHeader();
    header.root_node = root->ChildIndex(0);
    header.tree_depth -= 1;
    FreeNode(*root);
  }
}

}  // namespace hfsplus
