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
  // The nodes that SaveExtents may change when the fork's extents before this block stay. While the
  // caller holds them, no disk error stops it halfway.
  std::vector<NodeRef> HoldRecords(uint32_t file_id, ForkType fork_type, uint32_t start_block = 0);
  // Makes these the fork's extents: the first ones go to `fork`, which the caller brings back to
  // its place, and the others here. Raises kDiskFull and disk errors before any
  // change.
  void SaveExtents(uint32_t file_id, ForkType fork_type, const ExtentsArray& extents,
                   HFSPlusForkData& fork);

 private:
  RecordPosition FindRecordPositionByFileID(uint32_t file_id, ForkType fork_type);
  int CompareKeys(Bytes a, Bytes b) const override;
  bool IsKeyValid(Bytes key) const override;
};

}  // namespace hfsplus
