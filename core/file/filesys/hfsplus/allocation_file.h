#pragma once

#include <vector>

#include "core/file/filesys/hfsplus/bitmap.h"
#include "core/file/filesys/hfsplus/special_file.h"

namespace hfsplus {

// Gives out the volume's free allocation blocks and takes them back. Only changes need it, so it
// reads the volume's bitmap, which can be large, when it's first asked.
class AllocationFile : public SpecialFile {
 public:
  explicit AllocationFile(HFSPlusDriver& driver) : SpecialFile(driver, kAllocationFileId) {}

  // Takes `blocks` free blocks: from block `behind` on as far as they're free, and the rest in one
  // piece, or in as few as there can be. Each piece is a multiple of `unit` blocks, as `blocks`
  // must be. When there aren't enough, nothing is taken and the array is empty.
  ExtentsArray Allocate(uint32_t blocks, uint32_t behind = 0, uint32_t unit = 1);
  // Makes the blocks free. Raises what CheckInUse does, before any change.
  void Free(const ExtentsArray& blocks);
  // Raises "The file is corrupted." unless all these blocks are in use.
  void CheckInUse(const ExtentsArray& blocks);
  uint32_t FreeBlocks();

  // Writes the changed parts of the bitmap. The volume header's count follows each change at once.
  void Flush();
  // Notes in the volume header where other systems look for a free block first. Called before the
  // header is written.
  void NoteFirstFreeBlock();

 private:
  void Load();
  void Set(BlockArea area, bool used);

  Bitmap bitmap_;              // empty until it's needed
  std::vector<bool> changed_;  // tells of each piece of the bitmap whether Flush must write it
};

}  // namespace hfsplus
