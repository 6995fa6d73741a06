#include "core/file/filesys/hfsplus/bitmap.h"

#include <bit>
#include <boost/endian/conversion.hpp>

namespace hfsplus {
namespace {

constexpr uint32_t kWordBlocks = 64;
constexpr uint32_t kPieceWords = 64;
constexpr uint32_t kPieceBlocks = kPieceWords * kWordBlocks;

}  // namespace

// A walk through the bitmap, from the beginning to the end.
struct Bitmap::Search {
  uint32_t length;      // of the area that is wanted, in blocks
  uint32_t before = 0;  // counts the free blocks directly before the place where the walk is

  // Goes on behind a part of the bitmap, unless the blocks are found with what is in it.
  bool Passes(const FreeAreas& part, uint64_t size) {
    if (part.longest >= length || before + part.first >= length) return false;
    before = part.first == size ? before + part.first : part.last;
    return true;
  }
};

Bitmap::Bitmap(uint32_t blocks)
    : blocks_(blocks),
      bytes_((uint64_t(blocks) + kWordBlocks - 1) / kWordBlocks * sizeof(uint64_t)),
      first_leaf_(std::bit_ceil(blocks / kPieceBlocks + 1)) {
  index_.resize(2 * first_leaf_);
}

void Bitmap::BuildFreeAreas() {
  free_ = 0;
  for (uint32_t word = 0; word < Words(); ++word) {
    free_ += uint32_t(std::popcount(FreeInWord(word)));
  }
  UpdateIndex(0, first_leaf_ - 1);
}

// Returns a word with a bit for each free block, of which the first one is highest. What lies
// behind the volume isn't free.
uint64_t Bitmap::FreeInWord(uint32_t word) const {
  const uint64_t free = ~boost::endian::load_big_u64(&bytes_[word * sizeof(uint64_t)]);
  const bool is_cut = word == blocks_ / kWordBlocks;
  return is_cut ? free & ~(UINT64_MAX >> blocks_ % kWordBlocks) : free;
}

Bitmap::FreeAreas Bitmap::Join(const FreeAreas& a, uint64_t a_size, const FreeAreas& b,
                               uint64_t b_size) {
  return {a.first == a_size ? a.first + b.first : a.first,
          b.last == b_size ? b.last + a.last : b.last,
          std::max({a.longest, b.longest, a.last + b.first})};
}

Bitmap::FreeAreas Bitmap::AreasOf(uint64_t free) {
  FreeAreas areas{uint32_t(std::countl_one(free)), uint32_t(std::countr_one(free)), 0};
  if (free == UINT64_MAX) {
    areas.longest = kWordBlocks;
  } else {
    // Each step takes one block off every area.
    for (; free; free &= free << 1) ++areas.longest;
  }
  return areas;
}

void Bitmap::UpdateIndex(uint32_t first_piece, uint32_t last_piece) {
  for (uint32_t piece = first_piece; piece <= last_piece; ++piece) {
    FreeAreas areas;
    for (uint32_t i = 0; i < kPieceWords; ++i) {
      const uint32_t word = piece * kPieceWords + i;
      const FreeAreas next = word < Words() ? AreasOf(FreeInWord(word)) : FreeAreas();
      areas = Join(areas, i * kWordBlocks, next, kWordBlocks);
    }
    index_[first_leaf_ + piece] = areas;
  }
  uint64_t size = kPieceBlocks;
  uint32_t first = first_leaf_ + first_piece;
  uint32_t last = first_leaf_ + last_piece;
  for (; first != kRoot; size *= 2) {
    first /= 2;
    last /= 2;
    for (uint32_t node = first; node <= last; ++node) {
      index_[node] = Join(index_[2 * node], size, index_[2 * node + 1], size);
    }
  }
}

void Bitmap::Set(BlockArea area, bool used) {
  if (area.count == 0) return;
  const auto set = [&](uint32_t byte, uint8_t mask) {
    bytes_[byte] = uint8_t(used ? bytes_[byte] | mask : bytes_[byte] & ~mask);
  };
  const uint32_t first = area.first / 8;
  const uint32_t last = (area.End() - 1) / 8;
  const auto first_mask = uint8_t(0xFF >> area.first % 8);
  const auto last_mask = uint8_t(0xFF << (7 - (area.End() - 1) % 8));
  if (first == last) {
    set(first, first_mask & last_mask);
  } else {
    set(first, first_mask);
    std::fill(bytes_.begin() + first + 1, bytes_.begin() + last, uint8_t(used ? 0xFF : 0));
    set(last, last_mask);
  }
  free_ += used ? -area.count : area.count;
  UpdateIndex(area.first / kPieceBlocks, (area.End() - 1) / kPieceBlocks);
}

uint32_t Bitmap::Count(uint32_t first, uint32_t most, bool used) const {
  most = std::min(most, blocks_ - first);
  uint32_t count = 0;
  while (count < most) {
    const uint32_t block = first + count;
    uint64_t word = FreeInWord(block / kWordBlocks);
    if (used) word = ~word;
    const auto same = uint32_t(std::countl_one(word << block % kWordBlocks));
    count += same;
    if (block % kWordBlocks + same < kWordBlocks) break;
  }
  return std::min(count, most);
}

// Looks through the rest of a piece, from this block on.
BlockArea Bitmap::FindInPiece(uint32_t from, Search& search) const {
  const uint32_t first = from / kWordBlocks;
  const uint32_t end = std::min((first / kPieceWords + 1) * kPieceWords, Words());
  for (uint32_t word = first; word < end; ++word) {
    uint64_t free = FreeInWord(word);
    if (word == first) free &= UINT64_MAX >> from % kWordBlocks;
    const FreeAreas areas = AreasOf(free);
    if (search.Passes(areas, kWordBlocks)) continue;
    const uint32_t block = word * kWordBlocks;
    if (search.before + areas.first >= search.length) {
      return {block - search.before, search.length};
    }
    // These steps leave of each area the blocks from which on it's long enough.
    for (uint32_t i = 1; i < search.length; ++i) free &= free << 1;
    return {block + uint32_t(std::countl_zero(free)), search.length};
  }
  return {};
}

BlockArea Bitmap::FindFreeAreaForLength(uint32_t length, uint32_t from) const {
  if (length == 0 || from >= blocks_) return {};
  Search search{length};
  if (const BlockArea found = FindInPiece(from, search); found.count) return found;

  // The walk goes on with the largest part of the bitmap that begins there and is in the index.
  uint32_t node = first_leaf_ + from / kPieceBlocks;
  uint64_t size = kPieceBlocks;
  do {
    const int levels = std::countr_one(node);
    node >>= levels;
    if (node == 0) return {};
    ++node;
    size <<= levels;
  } while (search.Passes(index_[node], size));
  while (node < first_leaf_) {
    node *= 2;
    size /= 2;
    if (search.Passes(index_[node], size)) ++node;
  }
  return FindInPiece((node - first_leaf_) * kPieceBlocks, search);
}

}  // namespace hfsplus
