#pragma once

#include <map>
#include <memory>
#include <vector>

#include "core/file/filesys/hfsplus/node.h"
#include "core/file/filesys/hfsplus/special_file.h"

namespace hfsplus {

// A special file that consists of nodes. Keeps the ones that were used last in memory, and the
// changed ones until they're written. It knows which nodes are free, and makes the file longer when
// they run short.
class NodeFile : public SpecialFile {
 public:
  // 0 in a file without blocks, which has no nodes.
  uint32_t NodeSize() const { return header_node_ ? header_node_->Size() : 0; }

  bool IsChanged() const { return changed_nodes_ || (header_node_ && header_node_->change); }
  // Write the changed nodes, see write_order.h. The file can't be read if its header node counts
  // more nodes than the volume header on the disk has room for, so Flush comes behind that.
  void FlushNewNodes();
  void Flush();
  // Makes a node free that the disk names no more.
  void FreeUnusedNode(uint32_t index);

 protected:
  // Reads the header node only.
  NodeFile(HFSPlusDriver& driver, uint32_t id);

  // What the header node says of the tree, which is empty in a file without nodes.
  const HeaderRecord& Header() const;
  // Raise "The file is corrupted." for a node that can't be there, the second one also for a node
  // of another height. By that, a damaged tree can't lead in a circle.
  NodeRef Node(uint32_t index);
  NodeRef Node(uint32_t index, uint32_t height);

  // --- Changes, for which the file must have nodes

  HeaderRecord& ChangeHeader();
  // Called before the node changes.
  void MarkChanged(NodeBlock& node, NodeBlock::Change change = NodeBlock::kChanged);
  // Makes sure that so many nodes are free. Raises kDiskFull when the disk has no room for them.
  void ReserveNodes(uint32_t nodes);
  // Takes an empty node, which must have been reserved.
  NodeRef AddNode(NodeKind kind, uint32_t height);
  // The node stays on the disk as it is until nothing there leads to it.
  void FreeNode(NodeBlock& node);
  // Reads which nodes are free. That needs no disk any more then.
  void LoadBTreeMap();

 private:
  virtual bool IsKeyValid(Bytes key) const = 0;

  void TrimCache();
  void MarkWritten(NodeBlock& node);
  template <class IsWanted>
  void FlushNodes(IsWanted&& is_wanted);

  uint32_t TakeFreeNode();
  bool SetInBTreeMap(uint32_t index, bool used);
  void AddMapNode(uint32_t first);
  void AllocateNewUnusedNodesBunch();
  bool Grow(uint32_t blocks, uint32_t unit);
  bool UseBlocks(const ExtentsArray& blocks, bool moves);

  std::unique_ptr<NodeBlock> header_node_;  // null in a file without blocks
  std::map<uint32_t, std::unique_ptr<NodeBlock>> nodes_;
  LRUList<NodeBlock>::Head recent_nodes_;  // the unchanged ones
  size_t changed_nodes_ = 0;

  std::vector<NodeRef> map_nodes_;  // which hold the map of used nodes; known after a change
  uint32_t next_free_node_ = 0;     // where to look for one
};

}  // namespace hfsplus
