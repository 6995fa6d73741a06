#include "core/file/gzip_output.h"

#include <gtest/gtest.h>

#include "core/file/gzip_appender.h"
#include "core/file/gzip_input.h"
#include "tests/core/file/full_disk.h"
#include "tests/core/file/packed_data.h"
#include "tests/simulated/command.h"

namespace {

using Simulated::RunCommand;

std::string Contents(const Common::MemoryFile& file, uint64_t size) {
  return size ? std::string(file.GetData(), size) : "";
}

// Noise doesn't pack, so zlib stores it in blocks that end with a whole byte.
std::string MakeNoise(size_t size) {
  std::mt19937 random(3);
  std::string noise(size, 0);
  for (char& c : noise) c = char(random());
  return noise;
}

TEST(GzipOutput, WritesWhatTheRealToolReads) {
  for (const std::string& text :
       {std::string(), MakeText(1), MakeText(500000), MakeNoise(100000)}) {
    for (const int level : {1, 6, 9}) {
      const std::unique_ptr<Common::MemoryFile> target(Common::CreateMemoryFile());
      const std::unique_ptr<o_file> file(OutputZStream(target.get(), level));
      for (size_t at = 0; at < text.size(); at += 70001) {
        file->Write(text.data() + at, uint32_t(std::min<size_t>(70001, text.size() - at)));
        file->Write(nullptr, 0);
      }
      file->Flush();
      file->Flush();
      EXPECT_FALSE(file->HasError());
      const std::string packed = Contents(*target, target->GetSize());
      EXPECT_TRUE(RunCommand("gzip -dc", packed) == text);
      EXPECT_NE(
          RunCommand("cat >f.gz; gzip -l f.gz", packed).find(" " + std::to_string(text.size())),
          std::string::npos);
      file->Write("more", 4);
      EXPECT_EQ(file->TakeError().Code(), 0x40002u);
      EXPECT_EQ(target->GetSize(), packed.size());
    }
  }
}

TEST(GzipOutput, EndsTheMemberWhenDeleted) {
  const std::unique_ptr<Common::MemoryFile> target(Common::CreateMemoryFile());
  delete OutputZStream(target.get(), 6);
  EXPECT_EQ(RunCommand("gzip -dc", Contents(*target, target->GetSize())), "");
}

TEST(GzipOutput, ReportsAFullDiskAndLeavesTheMemberOpen) {
  FullDisk no_disk(9);
  try {
    delete OutputZStream(&no_disk, 6);
    ADD_FAILURE();
  } catch (const Common::Error& error) {
    EXPECT_EQ(error.Code(), 0x40004u);
  }

  const std::string old = RunCommand("gzip", "old");
  const std::string noise = MakeNoise(300000);
  for (const bool appending : {false, true}) {
    FullDisk disk(50000);
    buf_ifile<char> source = Source(old);
    const std::unique_ptr<o_file> file(appending ? AppendZStream(&source, &disk, 6)
                                                 : OutputZStream(&disk, 6));
    uint32_t written = 1;
    file->Write(noise.data(), uint32_t(noise.size()), &written);
    EXPECT_EQ(written, 0u);
    EXPECT_EQ(file->TakeError().Code(), 0x40004u);
    const uint32_t taken = disk.taken;
    file->Flush();
    EXPECT_EQ(disk.taken, taken);
  }

  // The data fits, the end doesn't.
  FullDisk disk(uint32_t(old.size()) + 2);
  buf_ifile<char> source = Source(old);
  const std::unique_ptr<o_file> file(AppendZStream(&source, &disk, 6));
  file->Write("new", 3);
  EXPECT_FALSE(file->HasError());
  file->Flush();
  EXPECT_EQ(file->TakeError().Code(), 0x40004u);
}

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

        const std::string longer = Contents(*target, target->GetSize());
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
