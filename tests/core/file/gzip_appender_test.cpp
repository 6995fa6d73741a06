#include "core/file/gzip_appender.h"

#include <gtest/gtest.h>

#include "core/file/gzip_input.h"
#include "tests/core/file/packed_data.h"
#include "tests/simulated/command.h"

namespace {

using Simulated::RunCommand;

TEST(GzipAppender, ContinuesTheMember) {
  const std::string added = MakeText(100000);
  for (const std::string& old :
       {std::string(), MakeText(1), MakeText(100), MakeText(32767), MakeText(32768),
        MakeText(32769), MakeText(1000000), MakeNoise(200000), MakeNoise(200000) + MakeText(7)}) {
    for (const char* level : {"1", "6", "9"}) {
      SCOPED_TRACE(testing::Message() << old.size() << " bytes at level " << level);
      const std::string packed = RunCommand(std::string("gzip -") + level, old);
      for (const uint32_t size : {0u, 1u, uint32_t(added.size())}) {
        buf_ifile<char> source = Source(packed);
        const std::unique_ptr<Common::MemoryFile> target(Common::CreateMemoryFile());
        const std::unique_ptr<o_file> file(AppendZStream(&source, target.get(), atoi(level)));
        file->Write(added.data(), size);
        file->Flush();
        EXPECT_FALSE(file->HasError());

        const std::string longer = Contents(*target);
        const std::string expected = old + added.substr(0, size);
        EXPECT_TRUE(RunCommand("gzip -dc", longer) == expected);
        buf_ifile<char> again = Source(longer);
        const std::unique_ptr<unpacking_file> member(InputZStream(&again));
        EXPECT_EQ(ReadAll(*member, 65536).size(), expected.size());  // one member holds it all
      }
    }
  }
}

TEST(GzipAppender, RefusesAnythingButOneWholeMember) {
  const std::string text = MakeText(40000);
  const std::string packed = RunCommand("gzip", text);
  std::string wrong_crc = packed, wrong_size = packed;
  wrong_crc[packed.size() - 8] ^= 1;
  wrong_size[packed.size() - 1] ^= 1;
  const struct {
    std::string source;
    uint32_t code;
  } cases[] = {
      {wrong_crc, 0x4000D},           {wrong_size, 0x4000D},
      {packed + '\0', 0x4000D},       {packed + packed, 0x4000D},
      {packed.substr(0, 5), 0x40002}, {packed.substr(0, packed.size() - 1), 0x40002},
  };
  for (const auto& row : cases) {
    buf_ifile<char> source = Source(row.source);
    const std::unique_ptr<Common::MemoryFile> target(Common::CreateMemoryFile());
    try {
      delete AppendZStream(&source, target.get(), 6);
      ADD_FAILURE();
    } catch (const Common::Error& error) {
      EXPECT_EQ(error.Code(), row.code);
    }
  }
}

}  // namespace
