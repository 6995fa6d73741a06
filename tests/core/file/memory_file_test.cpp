#include "core/file/memory_file.h"

#include <gtest/gtest.h>

namespace {

TEST(MemoryFile, KeepsWhatIsWrittenAtAnyPosition) {
  const std::unique_ptr<Common::MemoryFile> file(Common::CreateMemoryFile());
  EXPECT_EQ(file->GetData(), nullptr);
  EXPECT_EQ(file->Seek(10), 10u);
  file->Write("hello", 5);
  EXPECT_EQ(file->SeekEnd(-2), 13u);
  file->Write("p me", 4);
  EXPECT_EQ(std::string(file->GetData(), file->GetSize()), std::string(10, '\0') + "help me");

  char bytes[20];
  uint32_t got = 0;
  file->Seek(13);
  file->Read(bytes, sizeof bytes, &got);
  EXPECT_EQ(std::string(bytes, got), "p me");
  file->Truncate(3);
  file->Truncate(30);
  EXPECT_EQ(file->SeekCur(0), 17u);
  file->Read(bytes, 13);
  EXPECT_EQ(std::string(bytes, 13), std::string(13, '\0'));
  file->Read(bytes, sizeof bytes, &got);
  EXPECT_EQ(got, 0u);
  EXPECT_FALSE(file->HasError());
}

TEST(MemoryFile, EndsAtOneGibibyte) {
  constexpr uint64_t kLimit = 1 << 30;
  const std::unique_ptr<Common::MemoryFile> file(Common::CreateMemoryFile());
  const char bytes[100] = {};
  uint32_t written = 1;
  for (const uint64_t position : {kLimit, uint64_t(-1), uint64_t(1) << 32}) {
    file->Seek(position);
    file->Write(bytes, 100, &written);
    EXPECT_EQ(written, 0u);
  }
  EXPECT_EQ(file->GetSize(), 0u);
  EXPECT_FALSE(file->HasError());
  file->Seek(kLimit - 64);
  file->Write(bytes, 100, &written);
  EXPECT_EQ(written, 64u);
  EXPECT_EQ(file->GetSize(), kLimit);
  file->Truncate(kLimit + 1);
  EXPECT_EQ(file->TakeError().Code(), 0x40003u);
}

TEST(BufferFile, ReadsWhatLiesInMemory) {
  const unsigned char digits[] = "0123456789";
  auto owned = std::make_unique<unsigned char[]>(10);
  std::copy_n(digits, 10, owned.get());
  buf_ifile<unsigned char> borrowing(digits, 10);
  buf_ifile<unsigned char> owning(std::move(owned), 10);
  for (buf_ifile<unsigned char>* file : {&borrowing, &owning}) {
    char bytes[10];
    uint32_t got = 0;
    EXPECT_EQ(file->GetSize(), 10u);
    EXPECT_EQ(file->SeekEnd(-3), 7u);
    file->Read(bytes, 10, &got);
    EXPECT_EQ(std::string(bytes, got), "789");
    for (const int64_t position : {int64_t(10), int64_t(-1), int64_t(1) << 32}) {
      file->Seek(uint64_t(position));
      file->Read(bytes, 10, &got);
      EXPECT_EQ(got, 0u);
    }
    file->Read(bytes, 1);
    EXPECT_EQ(file->TakeError().Code(), 0x40002u);
  }
}

}  // namespace
