#pragma once

#include "core/file/filesys/hfsplus/btree.h"

namespace hfsplus {

// Where the extents of forks lie that have more than eight.
class ExtentsOverflowFile : public BTree {
 public:
  explicit ExtentsOverflowFile(HFSPlusDriver& driver) : BTree(driver, kExtentsFileId) {}

  // All extents of the fork. Raises "The file is corrupted." when they aren't as many blocks as it
  // says.
  ExtentsArray ExtentsForFile(uint32_t file_id, ForkType fork_type, const HFSPlusForkData& fork);

  // Makes sure that SaveExtents can add so many records to those that a fork has. Raises kDiskFull
  // when there's no room for them.
  void ReserveRecords(uint32_t records);
  // For a fork that is about to lose all extents, by SaveExtents. While the caller holds the nodes,
  // no disk error stops it halfway.
  std::vector<NodeRef> PrepareToDeleteAll(uint32_t file_id, ForkType fork_type);
  // Makes these the fork's extents: the first ones go to `fork`, which the caller brings back to
  // its place, and the others here. So many records of eight are as they were; a long fork changes
  // at its end. From one call to the next a fork may grow or shrink, not both: else a power cut can
  // leave neither state. Raises kDiskFull and disk errors before any change.
  void SaveExtents(uint32_t file_id, ForkType fork_type, const ExtentsArray& extents,
                   HFSPlusForkData& fork, uint32_t unchanged = 0);
  // Whether the changes that Flush writes take extents from forks. The others add some.
  bool LosesExtents() const { return loses_extents_; }

 private:
  void BeginChange(bool loses_extents);
  Keys KeysFrom(uint32_t file_id, ForkType fork_type, uint32_t start_block);
  int CompareKeys(Bytes a, Bytes b) const override;
  bool IsKeyValid(Bytes key) const override;

  bool loses_extents_ = false;
};

}  // namespace hfsplus
