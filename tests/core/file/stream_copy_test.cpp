#include "core/file/stream_copy.h"

#include <gtest/gtest.h>

#include "tests/core/file/full_disk.h"
#include "tests/core/file/packed_data.h"

namespace {

TEST(StreamCopy, CopiesAndCounts) {
  for (const size_t size : {0, 99, 100, 200, 201}) {
    const std::string text = MakeText(size);
    buf_ifile<char> source = Source(text);
    const std::unique_ptr<Common::MemoryFile> target(Common::CreateMemoryFile());
    uint64_t copied = 7;
    EXPECT_EQ(SimpleCopyFile(&source, target.get(), &copied, 100).Code(), 0u);
    EXPECT_EQ(copied, size);
    EXPECT_EQ(Contents(*target), text);
  }
}

TEST(StreamCopy, MovesFailuresIntoTheResult) {
  const std::string text = MakeText(1000);
  buf_ifile<char> source = Source(text);
  FullDisk disk(250);
  uint64_t copied = 0;
  EXPECT_EQ(SimpleCopyFile(&source, &disk, &copied, 100).Code(), 0x40004u);
  EXPECT_EQ(copied, 200u);
  EXPECT_FALSE(disk.HasError());

  source.IOCTL(nullptr);
  EXPECT_EQ(CopyFile(&source, &disk, 100).Code(), 0x4000Eu);
  EXPECT_FALSE(source.HasError());
  EXPECT_EQ(CopyFile(nullptr, &disk, 100).Code(), 0x40001u);
  EXPECT_EQ(CopyFile(&source, nullptr, 100).Code(), 0x40003u);
}

}  // namespace
