#pragma once

#include <vector>

#include "core/file/filesys/hfsplus/special_file.h"

namespace hfsplus {

// Knows which allocation blocks are free, gives them out and takes them back. Needed for changes
// only, so it reads the volume's bitmap when it's first asked.
class AllocationFile : public SpecialFile {
 public:
  explicit AllocationFile(HFSPlusDriver& driver) : SpecialFile(driver, kAllocationFileId) {}

  // So many blocks, directly behind block `behind - 1` as far as there's room, and for the rest in
  // as few pieces as possible. Each piece is a multiple of `unit` blocks, and so must `blocks` be.
  // When there aren't enough, nothing is given out and the array is empty.
  ExtentsArray Allocate(uint32_t blocks, uint32_t behind = 0, uint32_t unit = 1);
  // Raises "The file is corrupted." before any change when one of them is free already.
  void Free(const ExtentsArray& blocks);
  uint32_t FreeBlocks();

  // Writes the changed parts of the bitmap. The volume header's counts follow each change at once.
  void Flush();

 private:
  void Load();
  bool IsUsed(uint32_t block) const { return bits_[block / 8] & 0x80 >> block % 8; }
  void Set(BlockArea area, bool used);

  std::vector<uint8_t> bits_;
  uint32_t changed_begin_ = UINT32_MAX;  // of the bytes
  uint32_t changed_end_ = 0;
};

}  // namespace hfsplus
