#pragma once

#include <algorithm>
#include <cstring>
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
  void CheckSize(size_t size) const;
};

// A special file whose records lie in the order of their keys: the catalog, the extents overflow
// file or the attributes file.
class BTree : public SpecialFile {
 public:
  // The first record whose key is the given one or comes behind it.
  RecordPosition FindPositionByKey(Bytes key);
  // The record with this key.
  RecordPosition FindRecord(Bytes key);
  RecordPosition GetNextFor(const RecordPosition& position);

 protected:
  // Reads the header only. A file without blocks makes an empty tree.
  BTree(HFSPlusDriver& driver, uint32_t id);

  const HeaderRecord& Header() const;

  virtual int CompareKeys(Bytes a, Bytes b) const = 0;  // below 0 when `a` comes first
  virtual bool IsKeyValid(Bytes key) const = 0;

 private:
  NodeRef Node(uint32_t index);
  NodeRef Node(uint32_t index, uint32_t height);
  void TrimCache();
  uint32_t FirstRecord(const NodeBlock& node, Bytes key, bool behind) const;
  RecordPosition FirstBehind(const NodeBlock& leaf);

  std::unique_ptr<NodeBlock> header_node_;  // null in a file without blocks
  std::map<uint32_t, std::unique_ptr<NodeBlock>> nodes_;
  LRUList<NodeBlock>::Head recent_nodes_;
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
