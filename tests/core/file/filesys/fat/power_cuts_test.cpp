/*
 * Cuts the power while a FAT volume is being changed, and checks what is left. Each test lets the
 * real tools make a sound volume, then passes a change, which runs on a mounted copy, and a check,
 * which gets the volume as the cut left it. Some checks let fsck.fat repair it first, others mount
 * or read it as it is, since nobody may have repaired it. A check must accept the state before the
 * change, the one after it and those between.
 */
#include <gtest/gtest.h>

#include "tests/core/file/filesys/fat/fat_volume.h"
#include "tests/simulated/power_cuts.h"
#include "tests/simulated/volume_access.h"

namespace {

// Changes a copy of the volume in one mount, and calls `check` with what a power cut leaves.
template <class Change, class Check>
void CutPower(const FatVolume& sound, Change&& change, Check&& check) {
  // The mount ends with the statement that runs the change, so what is written when it closes
  // belongs to the change too.
  Simulated::CutPower(
      sound, [&](FatVolume& volume) { change(*volume.Mount()); },
      [&](FatVolume& cut, const std::string& when) {
        SCOPED_TRACE(when);
        check(cut);
      });
}

// The check must run again where it found a directory under both of its names.
TEST(FatPowerCuts, LoseNothingThatMoves) {
  const FatVolume sound("2M", "-F 12", R"(
      seq 3000 >file; seq 4000 >below
      mmd -i f.img ::/empty ::/from ::/to ::/from/dir
      mcopy -i f.img file ::/from; mcopy -i f.img below ::/from/dir)");
  const auto change = [](rio_dir& root) {
    root.RemoveDir(u"empty");
    const std::string data(20'000, 'x');  // in whose place it comes
    if (const std::unique_ptr<rio_file> file{root.Create(u"new", false)}) {
      file->Write(data.data(), uint32_t(data.size()));
    }
    root.Rename(u"from/dir", u"to/dir");
    root.Rename(u"from/file", u"to/file");
    EXPECT_FALSE(root.HasError());
  };
  CutPower(sound, change, [](const FatVolume& cut) {
    // fsck.fat returns 1 when it has corrected something, and any other failure ends the script,
    // as does a fault found by the last run. Each find stops at its first intact copy, so "1"
    // means that the file is there with all its contents, under the old folder or the new one.
    EXPECT_EQ(RunFatTools(R"(cat >f.img
        for i in 1 2 3; do fsck.fat -a f.img >log || [ $? = 1 ]; done
        fsck.fat -n f.img >log
        seq 3000 >file; seq 4000 >below
        mkdir tree; mcopy -s -n -i f.img ::/ tree
        find tree -name file -exec cmp -s {} file \; -print -quit | wc -l
        find tree -name below -exec cmp -s {} below \; -print -quit | wc -l)",
                          cut.disk.bytes),
              "1\n1\n");
  });
}

// Nobody checks a stick that was pulled out. Its free clusters lie in another part of the table
// than its files.
TEST(FatPowerCuts, NeedNoCheckBeforeTheNextChange) {
  const FatVolume sound("2500K", "-F 16 -s 1", R"(
      seq 2000 >log; seq 3000 >shorter; seq 4000 >moved; head -c 2M /dev/zero >rest
      mmd -i f.img ::/from ::/to; mcopy -i f.img moved ::/from; mcopy -i f.img log shorter rest ::/)");
  const std::string text(9000, 'x');
  const auto change = [&](rio_dir& root) {
    {
      const std::unique_ptr<rio_file> log(root.Open(updating{}, u"log", false));
      // The 2000 lines of log take 8893 bytes, so this writes right behind them. A fixed place
      // lets the check run the same change again with the same result.
      log->Seek(8893);
      log->Write(text.data(), uint32_t(text.size()));
      const std::unique_ptr<rio_file> shorter(root.Open(updating{}, u"shorter", false));
      shorter->Truncate(100);
    }
    root.Rename(u"from/moved", u"to/moved");
    root.TakeError();  // when it's there already
    EXPECT_EQ(Simulated::Flush(root), 0u);
  };
  CutPower(sound, change, [&](FatVolume& cut) {
    const std::unique_ptr<rio_dir> root = cut.Mount();
    const std::string others(30'000, '!');
    // New files before and after the repeated change take free clusters. If the cut had left a
    // cluster both free and in use, they would overwrite one of the files read below.
    std::unique_ptr<rio_file>(root->Create(u"other", false))->Write(others.data(), 30'000);
    change(*root);
    std::unique_ptr<rio_file>(root->Create(u"another", false))->Write(others.data(), 30'000);
    const auto read = [&](const char16_t* path) {
      const std::unique_ptr<ri_file> file(root->Open(path, false));
      std::string bytes(file ? size_t(file->GetSize()) : 0, ' ');
      if (file) file->i_file::Read(bytes.data(), uint32_t(bytes.size()));
      return file && !file->HasError() ? bytes : "can't be read";
    };
    EXPECT_TRUE(read(u"other") == others && read(u"another") == others);
    EXPECT_TRUE(read(u"log") == RunFatTools("seq 2000") + text);
    EXPECT_TRUE(read(u"to/moved") == RunFatTools("seq 4000"));
    EXPECT_TRUE(read(u"shorter") == RunFatTools("seq 3000").substr(0, 100));
  });
}

// Also where a chain becomes shorter, and then goes on elsewhere.
TEST(FatPowerCuts, LeaveShortenedFilesReadable) {
  const FatVolume sound("2M", "-F 12 -s 1",
                        "seq 3000 >one; cp one two; mcopy -i f.img one two ::/");
  const auto change = [](rio_dir& root) {
    for (const char16_t* name : {u"one", u"two"}) {
      // 700 bytes need two clusters of 512, so most of each chain is given up, and the text added
      // to the second file needs new clusters behind a chain that was just cut.
      std::unique_ptr<rio_file>(root.Open(updating{}, name, false))->Truncate(700);
    }
    const std::unique_ptr<rio_file> two(root.Open(updating{}, u"two", false));
    const std::string more(9000, 'x');
    two->SeekEnd(0);
    two->Write(more.data(), uint32_t(more.size()));
  };
  const std::string start = RunFatTools("seq 3000 | head -c 700");
  CutPower(sound, change, [&](FatVolume& cut) {
    for (const char16_t* name : {u"one", u"two"}) {
      // The directory is gone at the end of this statement while the file is still read, so an
      // open file must not depend on it.
      const std::unique_ptr<ri_file> file(cut.Mount()->Open(name, false));
      std::string text(size_t(file->GetSize()), ' ');
      file->i_file::Read(text.data(), uint32_t(text.size()));
      EXPECT_FALSE(file->HasError());
      EXPECT_EQ(text.substr(0, 700), start);
    }
  });
}

// A firmware doesn't check the volume before it looks for a loader.
TEST(FatPowerCuts, LeaveAFileUnderTheNameThatAnotherTakes) {
  const FatVolume sound("2M", "-F 12", R"(
      seq 3000 >new; seq 9000 >loader
      mmd -i f.img ::/from ::/to
      mcopy -i f.img new ::/from; mcopy -i f.img loader ::/to)");
  const auto change = [](rio_dir& root) {
    root.Rename(u"from/new", u"to/loader");
    EXPECT_FALSE(root.HasError());
  };
  CutPower(sound, change, [](const FatVolume& cut) {
    // The last line tells the files apart: 9000 is the old loader, 3000 the new one. If the name
    // were missing, there would be no line at all, which fails as well.
    const std::string contents =
        RunFatTools("cat >f.img; mtype -i f.img ::/to/loader | tail -n 1", cut.disk.bytes);
    EXPECT_TRUE(contents == "9000\n" || contents == "3000\n") << contents;
  });
}

// What another system has left behind a file's end must not get into the file.
TEST(FatPowerCuts, LengthenAFileByZerosAlone) {
  FatVolume sound("2M", "-F 12 -s 4",
                  "echo text >file; mcopy -i f.img file ::/other; mcopy -i f.img file ::/");
  const auto place = size_t(sound.Layout().FirstSector(sound.Entry("FILE       ").cluster) * 512);
  // A cluster has 4 * 512 = 2048 bytes and the text takes 5, so this fills the other 2043. The new
  // size of 1000 stays within this cluster, so a size written before the zeros would bring the
  // marks into the file.
  sound.disk.bytes.replace(place + 5, 2043, 2043, '!');
  const auto change = [](rio_dir& root) {
    const std::unique_ptr<rio_file> file(root.Open(updating{}, u"file", false));
    file->Truncate(1000);
    EXPECT_EQ(file->GetSize(), 1000u);
  };
  CutPower(sound, change, [](FatVolume& cut) {
    const std::unique_ptr<ri_file> file(cut.Mount()->Open(u"file", false));
    std::string text(size_t(file->GetSize()), ' ');
    file->i_file::Read(text.data(), uint32_t(text.size()));
    EXPECT_EQ(text.find('!'), text.npos);
  });
}

}  // namespace
