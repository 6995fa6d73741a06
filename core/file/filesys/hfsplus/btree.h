#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "core/file/filesys/hfsplus/names.h"
#include "core/file/filesys/hfsplus/node_file.h"

namespace hfsplus {

// The place of a leaf's record, or of none. Its bytes stay where they are until the tree changes.
struct RecordPosition {
  NodeRef node;
  uint32_t index = 0;
  uint32_t passed_leaves = 0;  // on the way to here, since the search that found the first record

  explicit operator bool() const { return bool(node); }
  Bytes Key() const { return node->RecordKey(index); }
  Bytes Data() const { return node->RecordData(index); }
  // Returns the structure that the data begin with. Raises "The file is corrupted." when they are
  // shorter, or when there is no record.
  template <class T>
  const T& As() const {
    CheckSize(sizeof(T));
    return *reinterpret_cast<const T*>(Data().data());
  }
  void CheckSize(uint64_t size) const;
};

// A special file whose records lie in the order of their keys: the catalog, the extents overflow
// file or the attributes file.
class BTree : public NodeFile {
 public:
  using Keys = std::vector<std::vector<uint8_t>>;
  // What a change makes of the record with this key.
  struct RecordChange {
    std::vector<uint8_t> key;
    size_t data_size = 0;  // in bytes, or 0 when the record goes
  };

  // Finds the first record whose key is the given one or comes behind it.
  RecordPosition FindPositionByKey(Bytes key);
  // Finds the record with this key, or none.
  RecordPosition FindRecord(Bytes key);
  // Finds the record behind this one, or none.
  RecordPosition GetNextFor(const RecordPosition& position);

  // --- Changes. They stay in memory until Flush.

  // Makes sure that the tree has nodes for these changes, of which those that take room are made
  // before records go. Raises kDiskFull when the disk has no room for the nodes that are missing. A
  // change that makes the records more leaves some nodes free, and others take the last ones.
  void Reserve(const std::vector<RecordChange>& changes);
  // Adds a record, or deletes the one that has the key. After Reserve and with HeldNodes, both fail
  // on a damaged tree or a disk error only, and then before any change.
  void AddRecord(Bytes key, Bytes data);
  void DeleteRecord(Bytes key);
  // Puts these data in place of the record's, and its key in place of the one that counts as the
  // same but may be spelled otherwise.
  void ReplaceRecord(Bytes key, Bytes data);
  // Writes over the record's data, whose size stays.
  void UpdateRecord(const RecordPosition& position, Bytes data);
  // Counts the changes after which all positions from before are wrong.
  uint64_t Changes() const { return changes_; }

  // Reads the nodes that changes at these keys may need, for HeldNodes to keep.
  void LoadForChange(const Keys& keys);

 protected:
  BTree(HFSPlusDriver& driver, uint32_t id) : NodeFile(driver, id) {}

  // Returns the keys from the first one on, as long as they are wanted. Raises "The file is
  // corrupted." when a search doesn't find one of them at its place: a change would find that out
  // halfway.
  Keys KeysFrom(Bytes first, const std::function<bool(Bytes)>& is_wanted);

  // The result is below 0 when `a` comes first, and 0 when the keys are the same.
  virtual int CompareKeys(Bytes a, Bytes b) const = 0;

 private:
  // The nodes from a leaf up to the root.
  using Path = std::vector<NodeRef>;

  uint32_t FirstRecord(const NodeBlock& node, Bytes key, bool behind) const;
  RecordPosition GetNextAfterCut(const RecordPosition& position, RecordPosition next);
  void CheckOrder(const RecordPosition& position);
  RecordPosition FirstInOtherLeaves(const RecordPosition& position);

  Path FindPath(Bytes key);
  void LoadNeighbours(const Path& path);
  RecordPosition FindParent(const NodeBlock& node, Bytes first_key);
  NodeRef SplitNode(NodeBlock& node, uint32_t index, Bytes record);
  void PutRecord(NodeBlock& node, uint32_t index, Bytes record, bool replace);
  void CorrectIndexRecord(const NodeBlock& node, Bytes old_first_key);
  void RemoveRecord(NodeBlock& node, uint32_t index);
  void RemoveNode(NodeBlock& node);
  void MakeRootNode(const NodeBlock& old_root);
  void DropEmptyRoots();

  uint64_t changes_ = 0;
};

// Makes a key of its fixed part and the name behind it. Fills in the lengths.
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

// Returns the name that lies behind the fixed part of a key or a thread record.
template <class Structure>
NameUnits NameBehind(const Structure& structure) {
  return {reinterpret_cast<const big_uint16_t*>(&structure + 1), structure.name_length};
}

template <class Structure>
const Structure& StartOf(Bytes bytes) {
  return *reinterpret_cast<const Structure*>(bytes.data());
}

}  // namespace hfsplus
