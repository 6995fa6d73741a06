#pragma once

#include "core/file/filesys/hfsplus/btree.h"

namespace hfsplus {

// The file that holds the extents of forks which have more than eight. The first eight of each fork
// lie where the fork is described.
class ExtentsOverflowFile : public BTree {
 public:
  explicit ExtentsOverflowFile(HFSPlusDriver& driver) : BTree(driver, kExtentsFileId) {}

  // Returns all extents of the fork. Raises "The file is corrupted." when they don't add up to the
  // blocks that the fork counts.
  ExtentsArray ExtentsForFile(uint32_t file_id, ForkType fork_type, const HFSPlusForkData& fork);

  // Makes sure that SaveExtents can add so many records to those that a fork has. Raises kDiskFull
  // when there's no room for them.
  void ReserveRecords(uint32_t records);
  // Reads the nodes that SaveExtents needs for a fork that is about to lose all extents.
  void PrepareToDeleteAll(uint32_t file_id, ForkType fork_type);
  // Makes these the fork's extents. The first eight go to `fork`, which the caller then stores, and
  // the others into this file. The first `unchanged` records of eight extents are as they were,
  // since a long fork changes at its end. From one call to the next a fork may grow or shrink, but
  // not both: a power cut could leave neither state. Raises kDiskFull and disk errors before any
  // change.
  void SaveExtents(uint32_t file_id, ForkType fork_type, const ExtentsArray& extents,
                   HFSPlusForkData& fork, uint32_t unchanged = 0);
  // Whether the changes that Flush is about to write take extents from forks. Otherwise they add
  // some.
  bool LosesExtents() const { return loses_extents_; }

 private:
  void FlushOtherChanges(bool loses_extents);
  Keys KeysFrom(uint32_t file_id, ForkType fork_type, uint32_t start_block);
  int CompareKeys(Bytes a, Bytes b) const override;
  bool IsKeyValid(Bytes key) const override;

  bool loses_extents_ = false;
};

}  // namespace hfsplus
