#pragma once

#include <algorithm>
#include <vector>

#include "core/file/filesys/hfsplus/format.h"

namespace hfsplus {

// Some allocation blocks that follow each other.
struct BlockArea {
  uint32_t first = 0;
  uint32_t count = 0;

  uint32_t End() const { return first + count; }
  friend bool operator==(const BlockArea&, const BlockArea&) = default;
};

// The blocks of a fork in file order, or blocks that are taken or given back. None of the areas is
// empty.
class ExtentsArray {
 public:
  uint32_t Count() const { return uint32_t(extents_.size()); }
  uint32_t TotalBlocks() const { return total_blocks_; }
  const BlockArea& operator[](uint32_t i) const { return extents_[i].area; }

  // Adds the area behind the others. It's joined to the last one if they touch, unless they must
  // stay apart.
  void Add(BlockArea area, bool is_apart = false);
  void Add(const ExtentsArray& other);
  // Adds the record's extents up to the first empty one. Areas that touch stay apart, or the
  // records that follow this one would begin elsewhere. Raises "The file is corrupted." for blocks
  // outside the volume.
  void Add(const HFSPlusExtentRecord& record, uint32_t volume_blocks);

  // Finds where the fork's block lies. The area reaches up to the end of the extent. Raises "The
  // file is corrupted." past the fork's end.
  BlockArea ExtractExtentPartByBlockIndex(uint64_t block) const;

  // Calls `visit` with each piece of the volume that holds some of these bytes of the fork: its
  // place, in bytes too, and its length.
  template <class Visit>
  void ForEachPiece(uint64_t block_size, uint64_t offset, uint64_t count, Visit&& visit) const {
    while (count) {
      const BlockArea area = ExtractExtentPartByBlockIndex(offset / block_size);
      const uint64_t in_block = offset % block_size;
      const uint64_t length = std::min(count, area.count * block_size - in_block);
      visit(area.first * block_size + in_block, length);
      offset += length;
      count -= length;
    }
  }

  // Returns the fork's blocks from this one on.
  ExtentsArray From(uint32_t block) const;
  // Cuts the fork to so many blocks. It takes no memory, and so can take back a change.
  void Shrink(uint32_t blocks);

  // These show the extents as the volume's records hold them, eight in each: how many records there
  // are, what one holds, and at which block of the fork it begins.
  uint32_t RecordCount() const { return (Count() + kExtentsPerRecord - 1) / kExtentsPerRecord; }
  void ExtentRecordByIndex(uint32_t index, HFSPlusExtentRecord& record) const;
  uint32_t StartBlockForRecord(uint32_t index) const;

 private:
  struct Extent {
    uint32_t file_block;  // of the fork, at which the extent begins
    BlockArea area;
  };

  std::vector<Extent> extents_;
  uint32_t total_blocks_ = 0;
};

}  // namespace hfsplus
