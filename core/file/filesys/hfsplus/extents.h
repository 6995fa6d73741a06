#pragma once

#include <vector>

#include "core/file/filesys/hfsplus/format.h"

namespace hfsplus {

// Allocation blocks that follow each other.
struct BlockArea {
  uint32_t first = 0;
  uint32_t count = 0;

  uint32_t End() const { return first + count; }
  friend bool operator==(const BlockArea&, const BlockArea&) = default;
};

// The blocks of a fork in file order, or blocks that are given out or given back. Adjacent areas
// are joined, and none is empty.
class ExtentsArray {
 public:
  uint32_t Count() const { return uint32_t(extents_.size()); }
  uint32_t TotalBlocks() const { return total_blocks_; }
  const BlockArea& operator[](uint32_t i) const { return extents_[i].area; }

  void Add(BlockArea area);
  void Add(const ExtentsArray& other);
  // What a record holds up to its first empty extent. Raises "The file is corrupted." for blocks
  // outside the volume.
  void Add(const HFSPlusExtentRecord& record, uint32_t volume_blocks);

  // Where the fork's block lies, with all that follow it there. Raises "The file is corrupted."
  // past the end.
  BlockArea ExtractExtentPartByBlockIndex(uint64_t block) const;

  // Cuts the fork to so many blocks and returns the others.
  ExtentsArray Shrink(uint32_t blocks);

  // The extents as records hold them, eight in each, and the fork's block at which one begins.
  uint32_t RecordCount() const { return (Count() + kExtentsPerRecord - 1) / kExtentsPerRecord; }
  void ExtentRecordByIndex(uint32_t index, HFSPlusExtentRecord& record) const;
  uint32_t StartBlockForRecord(uint32_t index) const;

 private:
  struct Extent {
    uint32_t file_block;  // at which it begins
    BlockArea area;
  };

  std::vector<Extent> extents_;
  uint32_t total_blocks_ = 0;
};

}  // namespace hfsplus
