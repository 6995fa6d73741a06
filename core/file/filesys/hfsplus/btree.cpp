#include "core/file/filesys/hfsplus/btree.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/btree"};

}  // namespace

void RecordPosition::CheckSize(uint64_t size) const {
  Require(node && Data().size() >= size, kHere.At());
}

// Finds the node's first record whose key isn't before the given one or, if wanted, is behind it.
uint32_t BTree::FirstRecord(const NodeBlock& node, Bytes key, bool behind) const {
  uint32_t first = 0;
  uint32_t end = node.NumRecords();
  while (first < end) {
    const uint32_t middle = (first + end) / 2;
    const int order = CompareKeys(node.RecordKey(middle), key);
    if (order < 0 || (behind && order == 0)) {
      first = middle + 1;
    } else {
      end = middle;
    }
  }
  return first;
}

RecordPosition BTree::FindPositionByKey(Bytes key) {
  if (Header().root_node == 0) return {};
  uint32_t height = Header().tree_depth;
  Require(height != 0, kHere.At());
  NodeRef node = Node(Header().root_node, height);
  while (--height) {
    const uint32_t behind = FirstRecord(*node, key, true);
    node = Node(node->ChildIndex(behind ? behind - 1 : 0), height);
  }
  // After a power cut the index may not know all leaves yet, so the search goes on in the next
  // ones.
  for (uint32_t leaves = 0;; ++leaves) {
    const uint32_t index = FirstRecord(*node, key, false);
    if (index < node->NumRecords()) return {node, index};
    const uint32_t next = node->Descriptor().next;
    if (next == 0) return {};
    Require(leaves < Header().total_nodes, kHere.At());
    node = Node(next, 1);
  }
}

RecordPosition BTree::FindRecord(Bytes key) {
  const RecordPosition position = FindPositionByKey(key);
  return position && CompareKeys(position.Key(), key) == 0 ? position : RecordPosition();
}

RecordPosition BTree::GetNextFor(const RecordPosition& position) {
  RecordPosition next;
  if (position.index + 1 < position.node->NumRecords()) {
    next = position;
    ++next.index;
  }
  if (driver_.WasCutOff()) return GetNextAfterCut(position, next);
  return next ? next : FirstInOtherLeaves(position);
}

// After a power cut a leaf can still have records that are in another leaf now. So the index tells
// where the next record is. It must be asked for the right key: a damaged one would lead back, or
// past sound records.
RecordPosition BTree::GetNextAfterCut(const RecordPosition& position, RecordPosition next) {
  CheckOrder(position);
  const RecordPosition other = FirstInOtherLeaves(position);
  CheckOrder(other);
  if (!next || (other && CompareKeys(other.Key(), next.Key()) < 0)) next = other;
  if (next) next = FindPositionByKey(next.Key());
  CheckOrder(next);
  return next;
}

// Raises "The file is corrupted." unless the keys of the record's leaf ascend.
void BTree::CheckOrder(const RecordPosition& position) {
  if (!position || position.node->is_in_order) return;
  for (uint32_t i = 1; i < position.node->NumRecords(); ++i) {
    Require(CompareKeys(position.node->RecordKey(i - 1), position.node->RecordKey(i)) < 0,
            kHere.At());
  }
  position.node->is_in_order = true;
}

// Finds the first record behind this one in the leaves behind its own. Even if these lead in a
// circle, a walk ends: it can't pass more of them than there are nodes.
RecordPosition BTree::FirstInOtherLeaves(const RecordPosition& position) {
  NodeRef node = position.node;
  for (uint32_t passed = position.passed_leaves; node->Descriptor().next != 0;) {
    Require(++passed < Header().total_nodes, kHere.At());
    node = Node(node->Descriptor().next, 1);
    const uint32_t index = FirstRecord(*node, position.Key(), true);
    if (index < node->NumRecords()) return {node, index, passed};
  }
  return {};
}

BTree::Keys BTree::KeysFrom(Bytes first, const std::function<bool(Bytes)>& is_wanted) {
  Keys keys;
  for (RecordPosition position = FindPositionByKey(first); position && is_wanted(position.Key());
       position = GetNextFor(position)) {
    const RecordPosition found = FindPositionByKey(position.Key());
    Require(found.node == position.node && found.index == position.index, kHere.At());
    keys.emplace_back(position.Key().begin(), position.Key().end());
  }
  return keys;
}

}  // namespace hfsplus
