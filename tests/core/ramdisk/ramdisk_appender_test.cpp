/*
 * Queues members in a RamdiskAppender, lets Commit write them as an archive into a memory file and
 * has the cpio command list and extract the result. A bad name fails as soon as it is added, while
 * a bad source, a lacking output or a clash of names shows only at Commit.
 */
#include "core/ramdisk/ramdisk_appender.h"

#include <gtest/gtest.h>

#include "core/file/memory_file.h"
#include "tests/core/ramdisk/archives.h"

namespace {

using LinuxEx::RamdiskAppender;
using Simulated::RunCommand;

class Appending : public testing::Test {
 protected:
  std::string Written() const { return std::string(output->GetData(), output->GetSize()); }

  // Must stand before the appender, whose initializer takes this pointer and which is destroyed
  // first.
  std::unique_ptr<Common::MemoryFile> output{Common::CreateMemoryFile()};
  std::unique_ptr<RamdiskAppender> appender = RamdiskAppender::Create(output.get(), true);
};

TEST_F(Appending, WritesWhatTheRealToolReads) {
  const std::string text = "some text";
  buf_ifile<char> file(text.data(), uint32_t(text.size()));
  buf_ifile<char> stream(text.data() + 5, 4);
  appender->AddFile("/usr//bin/./tool", &file);
  appender->AddStream("usr/text", &stream);
  appender->AddBuffer("text", "replaced", 8);
  // The later request for a name wins: the listing has a single text, of 15 bytes.
  appender->AddBuffer("text", "this one counts", 15);
  appender->AddLnk("abc", "link");
  appender->AddDevice("dev/sda", 8, 0, true);
  appender->AddDevice("dev/null", 1, 3, false);
  // The first argument adds the parents that nobody requested: dev, usr and usr/bin.
  appender->Commit(true, true);
  EXPECT_EQ(List(Written()),
            "drwxr-xr-x 0 dev\n"
            "crw-r--r-- 1, 3 dev/null\n"
            "brw-r--r-- 8, 0 dev/sda\n"
            "lrwxrwxrwx 3 link -> abc\n"
            "-rwxr-xr-x 15 text\n"
            "drwxr-xr-x 0 usr\n"
            "drwxr-xr-x 0 usr/bin\n"
            "-rwxr-xr-x 9 usr/bin/tool\n"
            "-rwxr-xr-x 4 usr/text\n");
  EXPECT_EQ(RunCommand("cpio --quiet -i --to-stdout '*t*'", Written()),
            "this one countssome texttext");
}

TEST_F(Appending, RefusesWhatCannotBeAMember) {
  buf_ifile<char> source("abc", 3);
  EXPECT_EQ(FailureOf([&] { appender->AddDir("/./"); }), 0x4000Au);
  EXPECT_EQ(FailureOf([&] { appender->AddLnk("", "link"); }), 0x4000Au);

  // AddFile accepts a source that isn't at its start, and Commit refuses it.
  source.Seek(1);
  appender->AddFile("late", &source);
  EXPECT_EQ(FailureOf([&] { appender->Commit(false, false); }), 0x4000Du);

  appender = RamdiskAppender::Create(nullptr, false);
  appender->Commit(true, true);
  appender->AddDir("a/x");
  EXPECT_EQ(FailureOf([&] { appender->Commit(false, false); }), 0x40003u);
  // The failed Commit has kept a/x, which needs a directory a, so a file of that name clashes.
  appender->AddBuffer("a", "", 0);
  EXPECT_EQ(FailureOf([&] { appender->Commit(true, false); }), 0x40013u);
}

}  // namespace
