/*
 * Tests the parts of a file that are built on a few basic operations, using a file that never
 * moves more than three bytes. Reads and writes of an exact size turn a short count into an error.
 * The first error stays until it is taken.
 */
#include "core/file/file.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{0x3000, "tests/file"};

// Holds three bytes, takes three, and can't tell its end.
class ShortFile : public rio_file {
 public:
  using i_file::Read;
  using o_file::Write;
  void Read(void*, uint32_t count, uint32_t* got) override {
    if (!HasError()) *got = std::min(count, 3u);
  }
  void Write(const void*, uint32_t count, uint32_t* written) override {
    if (!HasError()) *written = std::min(count, 3u);
  }
  void Truncate(uint64_t) override {}
  uint64_t Seek(uint64_t position) override { return position; }
  uint64_t SeekCur(int64_t) override { return 0; }
  uint64_t SeekEnd(int64_t) override {
    // The size is found by seeking to the end, so this failure surfaces in GetSize.
    lastError = Common::Error(kHere.At(), Common::kSeekFailed);
    return UINT64_MAX;
  }
};

TEST(File, ExactOperationsRecordWhatIsMissingAndKeepTheFirstError) {
  ShortFile file;
  char bytes[4] = {};
  file.Read(bytes, 3);
  file.Write(bytes, 3);
  EXPECT_FALSE(file.HasError());
  file.Read(bytes, 4);
  // The short write would be 0x40004, but the short read came first and stays.
  file.Write(bytes, 4);
  file.IOCTL(nullptr);
  EXPECT_EQ(file.TakeError().Code(), 0x40002u);
  file.Write(bytes, 4);
  EXPECT_EQ(file.TakeError().Code(), 0x40004u);
  EXPECT_EQ(file.GetSize(), UINT64_MAX);
  // The pending seek error survives this read, too.
  file.Read(bytes, 4);
  EXPECT_EQ(file.TakeError().Code(), 0x40005u);
  file.LockExclusive();
  EXPECT_EQ(file.TakeError().Code(), 0x4000Eu);
  EXPECT_FALSE(file.HasError());
}

}  // namespace
