#include "core/file/gzip_output.h"

#include <gtest/gtest.h>

#include "core/file/gzip_appender.h"
#include "tests/core/file/full_disk.h"
#include "tests/core/file/packed_data.h"
#include "tests/simulated/command.h"

namespace {

using Simulated::RunCommand;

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
      const std::string packed = Contents(*target);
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
  EXPECT_EQ(RunCommand("gzip -dc", Contents(*target)), "");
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

}  // namespace
