#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "core/file/filesys/hfsplus/names.h"
#include "core/file/filesys/hfsplus/node.h"
#include "core/file/filesys/hfsplus/special_file.h"

namespace hfsplus {

// A record of a leaf, or none. Its bytes stay where they are until the tree changes.
struct RecordPosition {
  NodeRef node;
  uint32_t index = 0;

  explicit operator bool() const { return bool(node); }
  Bytes Key() const { return node->RecordKey(index); }
  Bytes Data() const { return node->RecordData(index); }
  // The structure that the data begin with. Raises "The file is corrupted." when they are shorter.
  template <class T>
  const T& As() const {
    CheckSize(sizeof(T));
    return *reinterpret_cast<const T*>(Data().data());
  }
  void CheckSize(uint64_t size) const;
};

// A special file whose records lie in the order of their keys: the catalog, the extents overflow
// file or the attributes file.
class BTree : public SpecialFile {
 public:
  using Keys = std::vector<std::vector<uint8_t>>;
  // A record that comes or gets other data, of so many bytes, or that goes.
  struct RecordChange {
    std::vector<uint8_t> key;
    size_t data_size = 0;
  };

  uint32_t NodeSize() const { return header_node_ ? header_node_->Size() : 0; }

  // The first record whose key is the given one or comes behind it.
  RecordPosition FindPositionByKey(Bytes key);
  // The record with this key.
  RecordPosition FindRecord(Bytes key);
  RecordPosition GetNextFor(const RecordPosition& position);

  // --- Changes. They stay in memory until Flush.

  // Makes sure that the tree has nodes for these changes, of which those that take room are made
  // before records go. Raises kDiskFull when the disk has no room for the nodes that are missing.
  void Reserve(const std::vector<RecordChange>& changes);
  // After Reserve, these fail on a damaged tree or a disk error only, and then before any change.
  void AddRecord(Bytes key, Bytes data);
  void DeleteRecord(Bytes key);  // which must be there
  // Writes over the record's data, whose size stays.
  void UpdateRecord(const RecordPosition& position, Bytes data);
  // Positions from before a change are good for nothing.
  uint64_t Changes() const { return changes_; }

  // The nodes that a change at the key may need. While the caller holds them, no disk error stops
  // it halfway.
  std::vector<NodeRef> Hold(Bytes key);
  std::vector<NodeRef> Hold(const Keys& keys);
  // For a record whose data may get longer, or whose key gets another spelling.
  void ReplaceRecord(Bytes key, Bytes data);

  bool IsChanged() const { return changed_nodes_ || (header_node_ && header_node_->change); }
  // Write the changed nodes. The file can't be read if its header node counts more nodes than the
  // volume header on the disk has room for, so Flush comes behind that.
  //
  // A power cut can come between any two nodes. Then the index alone still leads to each record
  // that stayed, as other systems look for it. A record that moves must be on the disk at its new
  // place before it leaves the old one: that takes a flush in between.
  void FlushNewNodes();
  void Flush();
  // A node that the disk names no more.
  void FreeUnusedNode(uint32_t index);

 protected:
  // Reads the header only. A file without blocks makes an empty tree.
  BTree(HFSPlusDriver& driver, uint32_t id);

  const HeaderRecord& Header() const;
  // Makes sure that the tree can take so many nodes, as Reserve does.
  void ReserveNodes(uint32_t nodes);

  // The keys from the first one on, as long as they are wanted. Raises "The file is corrupted."
  // when a search doesn't find one of them at its place: a change would find that out halfway.
  Keys KeysFrom(Bytes first, const std::function<bool(Bytes)>& is_wanted);

  virtual int CompareKeys(Bytes a, Bytes b) const = 0;  // below 0 when `a` comes first
  virtual bool IsKeyValid(Bytes key) const = 0;

 private:
  using Path = std::vector<NodeRef>;  // from a leaf up to the root, and other nodes behind it

  NodeRef Node(uint32_t index);
  NodeRef Node(uint32_t index, uint32_t height);
  void TrimCache();
  uint32_t FirstRecord(const NodeBlock& node, Bytes key, bool behind) const;
  RecordPosition GetNextAfterCut(const RecordPosition& position, RecordPosition next);
  void CheckOrder(const RecordPosition& position);
  RecordPosition FirstInOtherLeaves(const RecordPosition& position);

  HeaderRecord& ChangeHeader();
  void MarkChanged(NodeBlock& node, NodeBlock::Change change = NodeBlock::kChanged);
  void MarkWritten(NodeBlock& node);
  Path FindPath(Bytes key);
  void LoadNeighbours(Path& path);
  RecordPosition FindParent(const NodeBlock& node, Bytes first_key);
  NodeRef SplitNode(NodeBlock& node, uint32_t index, Bytes record);
  void PutRecord(NodeBlock& node, uint32_t index, Bytes record, bool replace);
  void CorrectIndexRecord(const NodeBlock& node, Bytes old_first_key);
  void RemoveRecord(NodeBlock& node, uint32_t index);
  void RemoveNode(NodeBlock& node);
  void MakeRootNode(const NodeBlock& old_root);
  void DropEmptyRoots();

  NodeRef AddNode(NodeKind kind, uint32_t height);
  void FreeNode(NodeBlock& node);
  template <class IsWanted>
  void FlushNodes(IsWanted&& is_wanted);
  uint32_t TakeFreeNode();
  bool SetInBTreeMap(uint32_t index, bool used);
  void LoadBTreeMap();
  void AddMapNode(uint32_t first);
  void AllocateNewUnusedNodesBunch();
  bool Grow(uint32_t blocks, uint32_t unit);

  std::unique_ptr<NodeBlock> header_node_;  // null in a file without blocks
  std::map<uint32_t, std::unique_ptr<NodeBlock>> nodes_;
  LRUList<NodeBlock>::Head recent_nodes_;  // the unchanged ones
  size_t changed_nodes_ = 0;
  uint64_t changes_ = 0;

  std::vector<NodeRef> map_nodes_;  // which hold the map of used nodes; known after a change
  uint32_t next_free_node_ = 0;     // where to look for one
};

// A key with a name behind its fixed part, which the function fills.
template <class Key>
std::vector<uint8_t> MakeNamedKey(Key key, const std::u16string& name) {
  const size_t size = sizeof(Key) + name.size() * sizeof(big_uint16_t);
  key.key_length = uint16_t(size - sizeof(key.key_length));
  key.name_length = uint16_t(name.size());
  std::vector<uint8_t> bytes(size);
  memcpy(bytes.data(), &key, sizeof(Key));
  std::copy(name.begin(), name.end(), reinterpret_cast<big_uint16_t*>(bytes.data() + sizeof(Key)));
  return bytes;
}

// The units behind the fixed part of a key or a thread record.
template <class Structure>
NameUnits NameBehind(const Structure& structure) {
  return {reinterpret_cast<const big_uint16_t*>(&structure + 1), structure.name_length};
}

template <class Structure>
const Structure& StartOf(Bytes bytes) {
  return *reinterpret_cast<const Structure*>(bytes.data());
}

}  // namespace hfsplus
