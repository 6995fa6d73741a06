/*
 * Tests the resizer's containers, mostly by comparing them with a plain model, and the translation
 * of its error numbers. The sweeps run over many ranges and widths so that positions across byte
 * and word borders are met too.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/common/error_text.h"
#include "core/resizer/aligned_buffer.h"
#include "core/resizer/bitmap.h"
#include "core/resizer/errors.h"
#include "core/resizer/number_array.h"

namespace {

using resizer::Bitmap;
using resizer::NumberArray;

TEST(ResizerBitmap, ChangesWhatLiesBetween) {
  Bitmap bitmap;
  for (uint32_t from = 0; from < 40; ++from) {
    for (uint32_t to = 0; to <= 70; ++to) {
      // Also has to clear the bits, although the size stays 70: after a full range, the next round
      // expects only its own.
      bitmap.Resize(70);
      bitmap.SetRange(from, to, true);
      bitmap.SetRange(20, 30, false);
      for (uint32_t i = 0; i < 70; ++i) {
        // A start at or behind the end means an empty range, so such rounds expect no bits at all.
        ASSERT_EQ(bitmap.Test(i), i >= from && i < to && (i < 20 || i >= 30)) << from << " " << to;
      }
    }
  }
  EXPECT_THROW(bitmap.SetRange(1, 71, true), Common::Error);
  EXPECT_THROW(bitmap.Set(70), Common::Error);
  EXPECT_THROW(bitmap.Test(70), Common::Error);
  bitmap.SetRange(100, 90, true);
  const Bitmap copy = bitmap;
  EXPECT_EQ(copy.Size(), 70u);
}

TEST(ResizerNumbers, KeepEveryValueInItsBits) {
  std::mt19937 random(1);
  for (uint32_t width = 1; width <= 32; ++width) {
    // Shifts in 64 bits because width 32 would overflow 32. It gives 0xFFFFFFFF, and width 3 gives
    // 7.
    const auto largest = uint32_t((uint64_t(1) << width) - 1);
    NumberArray numbers;
    numbers.Reset(100, largest);
    std::vector<uint32_t> model(100);
    for (int i = 0; i < 1000; ++i) {
      const uint32_t index = random() % 100;
      model[index] = random() & largest;
      // Values are overwritten in random order, so a write that spills into a neighbour shows up
      // against the model.
      numbers.Set(index, model[index]);
    }
    for (uint32_t i = 0; i < 100; ++i) ASSERT_EQ(numbers.Get(i), model[i]) << width;
  }
  NumberArray numbers;
  EXPECT_THROW(numbers.Get(0), Common::Error);
  // Even if zero is the largest value, each index below the count can be read.
  numbers.Reset(5, 0);
  EXPECT_EQ(numbers.Get(4), 0u);
  EXPECT_THROW(numbers.Shrink(6), Common::Error);
  EXPECT_EQ(NumberArray::MemorySizeForBitCount(10, 3), 8u);
  EXPECT_THROW(NumberArray::MemorySizeForBitCount(UINT32_MAX, 32), resizer::NotEnoughMemory);
}

TEST(ResizerBuffer, GrowsAndKeepsWhatIsUsed) {
  resizer::AlignedBuffer buffer(100, 512);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(buffer.Data()) % 512, 0u);
  buffer.Data()[59] = 7;
  buffer.ReserveBuffer(60, 100);
  EXPECT_EQ(buffer.Capacity(), 100u);
  // 100 bytes were enough for the first call. This one has to grow, and the 60 bytes in use must
  // survive, of which number 59 is the last.
  buffer.ReserveBuffer(60, 110);
  EXPECT_EQ(buffer.Capacity(), 120u);
  EXPECT_EQ(buffer.Data()[59], 7);
}

TEST(ResizerContainers, RefuseMoreThanAnAddressTells) {
  // The sums wrap only where size_t has 32 bits; elsewhere such sizes would be real requests for
  // about 4 GiB.
  if constexpr (sizeof(size_t) == sizeof(uint32_t)) {
    EXPECT_THROW(resizer::AlignedBuffer(UINT32_MAX - 100, 512), resizer::NotEnoughMemory);
    EXPECT_THROW(NumberArray().Reset(UINT32_MAX / 4 - 1, UINT32_MAX), resizer::NotEnoughMemory);
  }
}

TEST(ResizerErrors, HaveTheirTexts) {
  const auto text = [](uint32_t number) {
    const Common::Error error = resizer::DecodeResizerError(number);
    return std::pair(error.Code(), Common::FormatErrorChain(error));
  };
  EXPECT_EQ(text(0).first, 0u);
  // Numbers without a code of their own share 0x70001, while others are added to 0x70000, such as
  // 5 giving 0x70005.
  for (const uint32_t number : {1, 12, 13, 36, 40, 42, 52, 53, 57}) {
    EXPECT_EQ(text(number).first, 0x70001u) << number;
  }
  for (const auto& [number, message] : {std::pair{5, u"Invalid format."},
                                        {21, u"Disk is full."},
                                        {34, u"Operation canceled."},
                                        {45, u"Sector size mismatch."},
                                        {56, u"CBT validation has failed."}}) {
    EXPECT_EQ(text(uint32_t(number)).first, 0x70000u + uint32_t(number));
    EXPECT_NE(text(uint32_t(number)).second.find(message), std::u16string::npos) << number;
  }
}

}  // namespace
