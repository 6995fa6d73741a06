#include "core/file/md5_file.h"

#include <gtest/gtest.h>

#include <cstring>

#include "core/file/memory_file.h"

namespace {

TEST(CalcMD5File, ReadsToTheEndInPiecesOfAnySize) {
  constexpr uint8_t kAbc[] = {0x90, 0x01, 0x50, 0x98, 0x3C, 0xD2, 0x4F, 0xB0,
                              0xD6, 0x96, 0x3F, 0x7D, 0x28, 0xE1, 0x7F, 0x72};
  for (const uint32_t buffer_size : {1, 2, 3, 100}) {
    buf_ifile<char> file("abc", 3);
    uint8_t digest[16] = {};
    EXPECT_EQ(CalcMD5File(&file, digest, buffer_size).Code(), 0u);
    EXPECT_EQ(memcmp(digest, kAbc, 16), 0);
  }
}

TEST(CalcMD5File, HandsOutTheErrorOfTheStream) {
  struct Broken : i_file {
    using i_file::Read;
    void Read(void*, uint32_t count, uint32_t* got) override {
      *got = count;
      if (++reads == 2) FailUnsupported({});
    }
    int reads = 0;
  } file;
  uint8_t digest[16] = {7};
  EXPECT_EQ(CalcMD5File(&file, digest, 4).Code(), 0x4000Eu);
  EXPECT_FALSE(file.HasError());
  EXPECT_EQ(digest[0], 7);
  EXPECT_EQ(CalcMD5File(nullptr, digest, 4).Code(), 0x40001u);
}

}  // namespace
