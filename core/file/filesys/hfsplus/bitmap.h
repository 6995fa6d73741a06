#pragma once

#include <vector>

#include "core/file/filesys/hfsplus/extents.h"

namespace hfsplus {

// Knows which allocation blocks are in use. An index of the free areas spares a search the way
// through all bits. It's a tree over pieces of the bitmap and not a list of areas, so that it stays
// small on a volume where the areas are millions.
class Bitmap {
 public:
  explicit Bitmap(uint32_t blocks = 0);

  uint32_t Size() const { return blocks_; }  // in blocks
  // The bits as the allocation file holds them. A bit is set when its block is in use, and the
  // first block has the highest bit of its byte. Whoever fills them calls BuildFreeAreas next.
  std::vector<uint8_t>& Bytes() { return bytes_; }
  void BuildFreeAreas();

  void Set(BlockArea area, bool used);

  uint32_t FreeBlocks() const { return free_; }
  // Counts the blocks from `first` on that are all in use, or all free. Looks at `most` of them.
  uint32_t Count(uint32_t first, uint32_t most, bool used) const;
  uint32_t LongestFreeArea() const { return index_[kRoot].longest; }
  // Finds the first `length` free blocks in one piece from `from` on, or none.
  BlockArea FindFreeAreaForLength(uint32_t length, uint32_t from = 0) const;

 private:
  // The free blocks in a part of the bitmap: at its beginning, at its end, and the most in a row.
  struct FreeAreas {
    uint32_t first = 0;
    uint32_t last = 0;
    uint32_t longest = 0;
  };
  struct Search;

  static constexpr uint32_t kRoot = 1;

  static FreeAreas Join(const FreeAreas& a, uint64_t a_size, const FreeAreas& b, uint64_t b_size);
  static FreeAreas AreasOf(uint64_t free);
  uint32_t Words() const { return uint32_t(bytes_.size() / sizeof(uint64_t)); }
  uint64_t FreeInWord(uint32_t word) const;
  void UpdateIndex(uint32_t first_piece, uint32_t last_piece);
  BlockArea FindInPiece(uint32_t from, Search& search) const;

  uint32_t blocks_;
  uint32_t free_ = 0;
  std::vector<uint8_t> bytes_;    // fill whole words
  std::vector<FreeAreas> index_;  // node i covers what the nodes 2 * i and 2 * i + 1 do
  uint32_t first_leaf_;           // of the index, where each piece of the bitmap has a leaf
};

}  // namespace hfsplus
