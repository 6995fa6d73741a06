#include "core/file/filesys/hfsplus/bitmap.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using hfsplus::Bitmap;
using hfsplus::BlockArea;

// What the bitmap should answer, found block by block.
struct Blocks {
  std::vector<bool> used;

  BlockArea Find(uint32_t length, uint32_t from) const {
    uint32_t free = 0;
    for (uint32_t block = from; block < used.size(); ++block) {
      free = used[block] ? 0 : free + 1;
      if (free == length) return {block + 1 - length, length};
    }
    return {};
  }
  uint32_t Longest() const {
    uint32_t longest = 0;
    while (Find(longest + 1, 0).count) ++longest;
    return longest;
  }
};

// Areas of all lengths, over the borders of words and of the index's pieces.
TEST(HFSPlusBitmap, KnowsWhereFreeBlocksLie) {
  std::mt19937 random(3);
  const auto below = [&](uint32_t end) { return uint32_t(random() % end); };
  for (const uint32_t size : {1u, 63u, 64u, 4096u, 4097u, 30'000u}) {
    Blocks expected{std::vector<bool>(size)};
    Bitmap bitmap(size);
    std::fill(bitmap.Bytes().begin(), bitmap.Bytes().end(), uint8_t(0));
    bitmap.BuildFreeAreas();
    EXPECT_EQ(bitmap.LongestFreeArea(), size);
    for (int change = 0; change < 600; ++change) {
      const uint32_t first = below(size);
      const uint32_t most = below(4) ? 20 : size;
      const bool used = !expected.used[first];
      BlockArea area{first, 1 + below(most)};
      area.count = bitmap.Count(first, area.count, !used);
      for (uint32_t i = 0; i < area.count; ++i) {
        ASSERT_NE(expected.used[first + i], used);
        expected.used[first + i] = used;
      }
      bitmap.Set(area, used);

      const uint32_t length = 1 + below(below(2) ? 20 : size);
      const uint32_t from = below(size);
      ASSERT_EQ(bitmap.FindFreeAreaForLength(length, from), expected.Find(length, from))
          << size << ": " << length << " from " << from;
    }
    EXPECT_EQ(bitmap.LongestFreeArea(), expected.Longest());
    EXPECT_EQ(bitmap.FreeBlocks(), std::count(expected.used.begin(), expected.used.end(), false));
  }
}

}  // namespace
