#include <gtest/gtest.h>

#include <functional>

#include "core/file/filesys/framework/windows.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/power_cuts.h"

namespace {

// Others refuse a volume on which the first records and their copy differ. A cut between the two
// leaves it so, and the next change must end that.
TEST(NtfsPowerCuts, LeaveNoOldCopyOfTheFirstRecordsBehindTheNextChange) {
  const auto change = [](NtfsVolume& volume, const char16_t* name) {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    root->CreateDir(name);
    EXPECT_EQ(root->TakeError().Code(), 0u);
  };
  Simulated::CutPower(
      NtfsVolume("make 4M -c 4096"), [&](NtfsVolume& volume) { change(volume, u"new"); },
      [&](NtfsVolume& volume, const std::string& when) {
        change(volume, u"other");
        EXPECT_NO_THROW(
            RunNtfsTools("cat >v.img; ntfsinfo -f -m v.img >log 2>&1 || fail", volume.disk.bytes))
            << when;
      });
}

// A cut may leave a folder with a file's new name, and the file's record with the old one.
TEST(NtfsPowerCuts, LeaveFilesWhoseNamesCanChange) {
  const auto put = [](rio_dir& root, const char16_t* name, const char* text) {
    std::unique_ptr<rio_file>(root.Create(name, false))->Write(text, 3);
  };
  const std::function<void(rio_dir&)> kChanges[] = {
      [](rio_dir& root) { root.Remove(u"file"); },
      [](rio_dir& root) { root.Rename(u"file", u"other"); },
      [&](rio_dir& root) {
        put(root, u"newer", "333");
        root.Rename(u"newer", u"file");
      },
      [](rio_dir& root) {
        root.Remove(u"dir/a long name");
        root.TakeError();  // it may be gone from there
        root.CreateDir(u"dir/ALONGN~1");
      }};
  // The records of folder and file don't go to the disk at once when others lie between them.
  NtfsVolume start("make 4M -c 4096; mkdir tree; touch $(seq -f tree/%g 99); fill");
  {
    const std::unique_ptr<rio_dir> root = start.Mount();
    root->CreateDir(u"dir");
    put(*root, u"file", "111");
    put(*root, u"new", "222");
    root->CreateHardLink(u"dir/link", u"new");
    put(*root, u"dir/a long name", "444");
    SetShortNameRequest request{{RequestCode("SSFN")}, u"a long name", u"ALONGN~1"};
    std::unique_ptr<rio_dir>(root->OpenDir(u"dir"))->IOCTL(&request);
  }
  Simulated::CutPower(
      start,
      [](NtfsVolume& volume) {
        const std::unique_ptr<rio_dir> root = volume.Mount();
        root->Rename(u"new", u"file");
        root->Rename(u"dir/a long name", u"moved");
      },
      [&](const NtfsVolume& cut, const std::string& when) {
        for (const auto& change : kChanges) {
          NtfsVolume volume = cut;
          std::unique_ptr<rio_dir> root = volume.Mount();
          change(*root);
          EXPECT_EQ(root->TakeError().Code(), 0u) << when;
          root.reset();
          root = volume.Mount();
          std::string text(3, 0);
          const std::unique_ptr<rio_file> link(root->Open(updating{}, u"dir/link", false));
          ASSERT_TRUE(link) << when;
          link->Read(text.data(), 3);
          EXPECT_EQ(text, "222") << when;
        }
      });
}

// A cut may leave a file in two folders. Who then removes the old name keeps what the new one
// shows.
TEST(NtfsPowerCuts, LeaveTheContentsToTheNewName) {
  const struct {
    const char16_t* name;
    std::function<void(rio_dir&)> change;
  } kRows[] = {
      {u"to/moved", [](rio_dir& root) { root.Rename(u"from/file", u"to/moved"); }},
      {u"to/link", [](rio_dir& root) { root.CreateHardLink(u"to/link", u"from/file"); }},
      {u"to/new/newer/moved",
       [](rio_dir& root) {
         root.CreateDir(u"to/new");
         root.CreateDir(u"to/new/newer");
         root.Rename(u"from/file", u"to/new/newer/moved");
       }},
  };
  // The table of all records has the folder before the file, and not beside it.
  NtfsVolume start("make 4M -c 4096");
  {
    const std::unique_ptr<rio_dir> root = start.Mount();
    for (const char16_t* name : {u"to", u"between", u"from"}) root->CreateDir(name);
    std::unique_ptr<rio_file>(root->Create(u"from/file", false))->Write("1234", 4);
  }
  for (const auto& row : kRows) {
    Simulated::CutPower(
        start, [&](NtfsVolume& volume) { row.change(*volume.Mount()); },
        [&](NtfsVolume& volume, const std::string& when) {
          volume.Mount()->Remove(u"from/file");  // which may be gone already
          const std::unique_ptr<rio_dir> root = volume.Mount();
          const std::unique_ptr<rio_file> file(root->Open(updating{}, row.name, false));
          if (!file && root->TakeError().Code() == Common::kFileNotFound.code) return;
          std::string text(4, 0);
          if (file) file->Read(text.data(), 4);
          EXPECT_EQ(text, "1234") << when;
        });
  }
}

}  // namespace
