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

// A node of a tree in memory. Records of leaves and index nodes are a key and then data; in an
// index node these are the number of the child whose first key it is.
class NodeBlock : public ReferenceCount, public LRUList<NodeBlock> {
 public:
  // Only the tree makes them. The memory isn't initialised.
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

  // --- Changes. The tree marks the node for them.

  NodeDescriptor& ChangeDescriptor() { return *reinterpret_cast<NodeDescriptor*>(Data()); }
  // Makes an empty node of it.
  void InitializeAs(NodeKind kind, uint8_t height);
  bool HasRoomFor(size_t record_size) const;
  // There must be room.
  void InsertRecord(uint32_t i, Bytes record);
  void DeleteRecord(uint32_t i);

  enum Change { kNone, kNew, kChanged };  // nothing on the disk leads to a new one
  Change change = kNone;

 private:
  void SetOffset(uint32_t i, uint32_t offset);
  uint32_t Offset(uint32_t i) const;

  const uint32_t index_;
  const uint32_t size_;
  const FileSystemBufferHolder::BufferPtr memory_;
};

// Keeps the node in memory, and where it is.
using NodeRef = boost::intrusive_ptr<NodeBlock>;

}  // namespace hfsplus
