#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <span>

#include "core/file/filesys/framework/buffer_holder.h"
#include "core/file/filesys/framework/reference_count.h"
#include "core/file/filesys/hfsplus/format.h"

namespace hfsplus {

using Bytes = std::span<const uint8_t>;

template <class Structure>
Bytes BytesOf(const Structure& structure) {
  return {reinterpret_cast<const uint8_t*>(&structure), sizeof(structure)};
}

// A node of a tree in memory. A record of a leaf or index node is a key and then data. In an index
// node the data are the number of a child, and the key is the child's first one.
class NodeBlock : public Common::ReferenceCount, public LRUList<NodeBlock> {
 public:
  // Called by the node's file only. The memory isn't initialised.
  NodeBlock(uint32_t index, uint32_t size);

  uint32_t Index() const { return index_; }
  uint32_t Size() const { return size_; }
  uint8_t* Data() const { return memory_->data; }
  const NodeDescriptor& Descriptor() const { return *reinterpret_cast<NodeDescriptor*>(Data()); }

  // Raises "The file is corrupted." unless all records lie inside the node, and in leaves and index
  // nodes the keys inside their records. The functions below rely on that.
  void Check() const;

  uint32_t NumRecords() const { return Descriptor().record_count; }
  Bytes NodeRecord(uint32_t i) const;
  Bytes RecordKey(uint32_t i) const;
  Bytes RecordData(uint32_t i) const;
  uint32_t ChildIndex(uint32_t i) const;

  // --- Changes. NodeFile::MarkChanged is called before.

  NodeDescriptor& ChangeDescriptor() { return *reinterpret_cast<NodeDescriptor*>(Data()); }
  // Makes this an empty node.
  void InitializeAs(NodeKind kind, uint8_t height);
  bool HasRoomFor(size_t record_size) const;
  // Puts the record before the one at `i`. There must be room for it.
  void InsertRecord(uint32_t i, Bytes record);
  void DeleteRecord(uint32_t i);

  // How the node differs from what the disk has. Nothing on the disk leads to a new one.
  enum Change { kNone, kNew, kChanged };
  Change change = kNone;
  bool is_in_order = false;  // whether the keys were found to ascend, and haven't changed since

 private:
  void SetOffset(uint32_t i, uint32_t offset);
  uint32_t Offset(uint32_t i) const;

  const uint32_t index_;
  const uint32_t size_;
  const FileSystemBufferHolder::BufferPtr memory_;
};

// A reference to a node. While there is one, the node stays where it is in memory.
using NodeRef = boost::intrusive_ptr<NodeBlock>;

}  // namespace hfsplus
