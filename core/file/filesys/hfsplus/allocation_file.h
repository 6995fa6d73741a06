#pragma once

#include <vector>

#include "core/file/filesys/hfsplus/special_file.h"

namespace hfsplus {

// Knows which allocation blocks are free, gives them out and takes them back. Only changes need it,
// so it reads the volume's bitmap, which can be large, when it's first asked.
class AllocationFile : public SpecialFile {
 public:
  explicit AllocationFile(HFSPlusDriver& driver) : SpecialFile(driver, kAllocationFileId) {}

  // So many blocks: from block `behind` on as far as they're free, and the rest in one piece, or in
  // as few as there can be. Each piece is a multiple of `unit` blocks, as `blocks` must be. When
  // there aren't enough, nothing is given out and the array is empty.
  ExtentsArray Allocate(uint32_t blocks, uint32_t behind = 0, uint32_t unit = 1);
  // Raises "The file is corrupted." before any change unless all of them are in use.
  void Free(const ExtentsArray& blocks);
  uint32_t FreeBlocks();

  // Writes the changed parts of the bitmap. The volume header's counts follow each change at once.
  void Flush();

 private:
  void Load();
  uint32_t FindNext(uint32_t from, bool used) const;
  BlockArea FindFreeArea(uint32_t from) const;
  BlockArea FindFreeAreaForLength(uint32_t blocks, uint32_t from) const;
  std::vector<BlockArea> FindLargestFreeAreas(uint32_t blocks, uint32_t unit) const;
  void Set(BlockArea area, bool used);

  uint32_t total_ = 0;         // blocks of the volume
  uint32_t free_ = 0;          // of them
  uint32_t first_free_ = 0;    // none before it
  std::vector<uint8_t> bits_;  // set for a block in use, from the highest bit of each byte on
  std::vector<bool> changed_;  // a bit for each piece that Flush writes
};

}  // namespace hfsplus
