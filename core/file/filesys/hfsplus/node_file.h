#pragma once

#include <map>
#include <memory>
#include <vector>

#include "core/file/filesys/hfsplus/node.h"
#include "core/file/filesys/hfsplus/special_file.h"

namespace hfsplus {

// A special file that consists of nodes. It keeps those in memory that were used last, and the
// changed ones until they're written. It knows which nodes are free, and grows when they run short.
class NodeFile : public SpecialFile {
 public:
  // The size is 0 in a file without blocks, which has no nodes.
  uint32_t NodeSize() const { return header_node_ ? header_node_->Size() : 0; }

  bool IsChanged() const { return changed_nodes_ || (header_node_ && header_node_->change); }
  // These write the changed nodes in the order that write_order.h tells. Flush is called when the
  // volume header is on the disk, since the file can't be read if its header node counts more nodes
  // than the volume header has room for.
  void FlushNewNodes();
  void Flush();
  // Makes nodes free that the disk names no more: all of them or, when memory runs out, none.
  void FreeUnusedNodes(uint32_t first, uint32_t count);
  // Drops the nodes that were used longest ago, if there are too many and no HeldNodes lives.
  void TrimCache();

 protected:
  // Reads no node but the header node.
  NodeFile(HFSPlusDriver& driver, uint32_t id);

  // Returns what the header node says of the tree, which is empty in a file without nodes.
  const HeaderRecord& Header() const;
  // These find a node, or read it. They raise "The file is corrupted." for one that can't be there,
  // the second also for one of another height, so that a damaged tree can't lead in a circle.
  NodeRef Node(uint32_t index);
  NodeRef Node(uint32_t index, uint32_t height);

  // --- Changes. The file must have nodes.

  // Returns the same as Header, for a change that follows at once.
  HeaderRecord& ChangeHeader();
  // Notes that the node is about to change. It stays in memory until it's written.
  void MarkChanged(NodeBlock& node, NodeBlock::Change change = NodeBlock::kChanged);
  // Makes sure that so many nodes are free. Raises kDiskFull when the disk has no room for them.
  void ReserveNodes(uint32_t nodes);
  // Takes an empty node, which must have been reserved.
  NodeRef AddNode(NodeKind kind, uint32_t height);
  // Gives back a node. It stays on the disk as it is until nothing there leads to it.
  void FreeNode(NodeBlock& node);
  // Reads the map of used nodes. From then on, nothing of the above needs the disk but to grow.
  void LoadBTreeMap();

 private:
  virtual bool IsKeyValid(Bytes key) const = 0;

  void MarkWritten(NodeBlock& node);
  template <class IsWanted>
  void FlushNodes(IsWanted&& is_wanted);

  uint32_t TakeFreeNode();
  void MakeNodes(uint32_t first, uint32_t count);
  bool SetInBTreeMap(uint32_t index, bool used);
  uint32_t CountMappedNodes() const;
  void AddMapNode(uint32_t first);
  void AllocateNewUnusedNodesBunch();
  bool Grow(uint32_t blocks, uint32_t unit);
  bool UseBlocks(const ExtentsArray& blocks, bool moves);

  std::unique_ptr<NodeBlock> header_node_;  // null in a file without blocks
  std::map<uint32_t, std::unique_ptr<NodeBlock>> nodes_;
  LRUList<NodeBlock>::Head recent_nodes_;  // without the changed ones
  size_t changed_nodes_ = 0;

  std::vector<NodeRef> map_nodes_;  // hold the map of used nodes; empty until it's needed
  uint32_t next_free_node_ = 0;     // the number at which the next search for a free node begins
};

}  // namespace hfsplus
