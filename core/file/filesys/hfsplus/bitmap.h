#pragma once

#include <vector>

#include "core/file/filesys/hfsplus/extents.h"

namespace hfsplus {

// Which allocation blocks are in use, with an index of the free areas: a search for one doesn't go
// through the bits. The index is a tree over pieces of the bitmap and not a list of areas, so that
// it stays small on a volume where they are millions.
class Bitmap {
 public:
  explicit Bitmap(uint32_t blocks = 0);

  uint32_t Size() const { return blocks_; }  // in blocks
  // The bits as the allocation file holds them: set for a block in use, from the highest bit of
  // each byte on. Who fills them calls BuildFreeAreas next.
  std::vector<uint8_t>& Bytes() { return bytes_; }
  void BuildFreeAreas();

  void Set(BlockArea area, bool used);

  uint32_t FreeBlocks() const { return free_; }
  // How many blocks from this one on are all in use, or all free. Looks at `most` of them.
  uint32_t Count(uint32_t first, uint32_t most, bool used) const;
  uint32_t LongestFreeArea() const { return index_[kRoot].longest; }
  // The first so many free blocks in one piece from `from` on, or none.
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
  std::vector<uint8_t> bytes_;    // whole words
  std::vector<FreeAreas> index_;  // node i covers what the nodes 2 * i and 2 * i + 1 do
  uint32_t first_leaf_;           // of the index; each one is a piece
};

}  // namespace hfsplus
