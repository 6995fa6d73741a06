#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/file/filesys/framework/windows.h"
#include "core/file/filesys/ntfs/bitmap.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/mft.h"
#include "core/file/filesys/ntfs/names.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/known_changes.h"
#include "tests/simulated/power_cuts.h"
#include "tests/simulated/volume_access.h"

// Changes of names, and new files, where the volume has no room left for what they need.

namespace {

using Simulated::KnownChanges;

// Takes all free clusters for the file $filler, and returns its size.
uint32_t FillUp(rio_dir& root) {
  const std::unique_ptr<rio_file> filler(root.Create(u"$filler", false));
  const std::string data(5'000'000, 'x');
  uint32_t filled = 0;
  filler->Write(data.data(), uint32_t(data.size()), &filled);
  EXPECT_LT(filled, data.size());
  return filled;
}

// There the changed blocks of a directory only have the places that it kept free for them.
TEST(NtfsWithoutRoom, KeepEachNameOnAFullDiskWhenThePowerFails) {
  const auto name = [](int number) {
    return "many/a-file-with-a-long-name-" + std::to_string(number);
  };
  std::vector<std::string> steps{"mkdir many", "mkdir few"};
  for (int i = 100; i < 200; ++i) steps.push_back("put " + name(i) + " 50");
  const KnownChanges first({}, steps);
  const KnownChanges changes(
      first.Before(steps.size()),
      {"rename " + name(110) + " many/z", "rename " + name(120) + " " + name(190),
       "rename " + name(195) + " " + name(105), "rename " + name(130) + " few/a",
       "rename few/a " + name(140), "remove " + name(150), "rename many/z many/b"});

  NtfsVolume volume("make 4M -c 4096");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (size_t i = 0; i < first.Steps().size(); ++i) ASSERT_EQ(first.Run(*root, i), 0u);
    FillUp(*root);
  }
  const Simulated::MemoryDisk before = volume.disk;
  volume.disk.logs_writes = true;
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (size_t i = 0; i < changes.Steps().size(); ++i) {
      EXPECT_EQ(changes.Run(*root, i), 0u) << changes.Steps()[i];
    }
    const std::unique_ptr<rio_dir> many(root->OpenDir(u"many"));
    SetShortNameRequest request{{RequestCode("SSFN")}, u"b", u"SHORT"};
    many->IOCTL(&request);
    EXPECT_EQ(many->TakeError().Code(), 0u);
  }
  Simulated::CutPower(before, volume.disk.log, [&](Simulated::MemoryDisk& cut, size_t) {
    const std::unique_ptr<rio_dir> root =
        ntfs_factory.OpenFileSystemRootInRange(&cut, 0, cut.GetLastBlock() + 1);
    EXPECT_THAT(changes.Faults(Simulated::FoundTree(*root), 0, changes.Steps().size(), {}),
                testing::IsEmpty());
    return true;
  });
  EXPECT_EQ(RunNtfsTools("cat >v.img; check", volume.disk.bytes), "");
}

// Its names fill several records, and the list of these can't be written anew.
TEST(NtfsWithoutRoom, KeepAFileWithManyNamesWhenThePowerFails) {
  std::vector<std::string> steps{"mkdir links", "put file 2000"};
  for (int i = 100; i < 160; ++i) steps.push_back("link file links/" + std::to_string(i));
  const KnownChanges first({}, steps);
  NtfsVolume volume("make 4M -c 512");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (size_t i = 0; i < first.Steps().size(); ++i) ASSERT_EQ(first.Run(*root, i), 0u);
    FillUp(*root);
  }
  for (const auto& [step, code] : std::map<std::string, uint32_t>{
           {"rename links/101 links/new", 0}, {"remove links/120", Common::kDiskFull.code}}) {
    const KnownChanges change(first.Before(steps.size()), {step});
    NtfsVolume changed = volume;
    changed.disk.logs_writes = true;
    EXPECT_EQ(change.Run(*changed.Mount(), 0), code) << step;
    Simulated::CutPower(volume.disk, changed.disk.log, [&](Simulated::MemoryDisk& cut, size_t) {
      const std::unique_ptr<rio_dir> root =
          ntfs_factory.OpenFileSystemRootInRange(&cut, 0, cut.GetLastBlock() + 1);
      EXPECT_THAT(change.Faults(Simulated::FoundTree(*root), 0, 1, {}), testing::IsEmpty()) << step;
      return true;
    });
  }
}

// Another system has put the list of its attributes into a cluster, from which it can come back
// without this name. The folder's block, with no other name left, goes where nothing can move.
TEST(NtfsWithoutRoom, RemoveANameTogetherWithItsIndexBlock) {
  NtfsVolume full(R"(make 4M -c 512; mkdir -p tree/many tree/links; touch tree/file
      long=$(printf %0150d); touch $(seq -f tree/many/%g$long 101 140)
      for name in links/1 links/2 links/3 links/4 many/100$long; do ln tree/file tree/$name; done
      fill)");
  {
    const std::unique_ptr<rio_dir> root = full.Mount();
    const uint32_t filled = FillUp(*root);
    const std::unique_ptr<rio_file> filler(root->Open(updating{}, u"$filler", false));
    filler->Truncate(filled - 512);  // the list needs a place, too
  }
  for (int others = 0; others < 12; ++others) {
    NtfsVolume volume = full;
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (int number = 100 + others; number >= 100; --number) {
      const std::string path = "many/" + std::to_string(number) + std::string(150, '0');
      root->Remove(Simulated::ToUtf16(path).c_str());
      EXPECT_EQ(root->TakeError().Code(), 0u) << number << " of " << others;
    }
  }
}

// As another system may leave it.
void UseAllRecords(ntfs::NTFSDriver& driver) {
  const auto table = driver.OpenSystemRecord(ntfs::kMftRecord);
  const uint64_t records = table->NeedAttribute(ntfs::kData)->Size() / driver.RecordSize();
  ntfs::Bitmap(table->NeedAttribute(ntfs::kBitmap), records).Take(0, records);
}

// Another system may leave no record free. Then the first new file makes the table grow, by many
// pieces where free clusters lie alone, and now and then these need a further record themselves.
TEST(NtfsWithoutRoom, FindRoomForFilesWhenAllRecordsAreUsed) {
  constexpr int kFiles = 25;
  NtfsVolume volume("make 16M -c 4096");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::string cluster(4096, 'x');
    const auto name = [](int number) { return std::u16string(1, char16_t(0x4E00 + number)); };
    for (int i = 0; i < 2000; ++i) {
      std::unique_ptr<rio_file>(root->Create(name(i).c_str(), false))->Write(cluster.data(), 4096);
    }
    for (int i = 0; i < 2000; i += 2) root->Remove(name(i).c_str());
  }
  for (int number = 0; number < kFiles; ++number) {
    const boost::intrusive_ptr driver(new ntfs::NTFSDriver(
        &volume.disk, 0, volume.disk.GetLastBlock() + 1, 0, nullptr, nullptr, 0));
    const Common::Error error = driver->Run([&] {
      driver->BeginChange();
      UseAllRecords(*driver);
      driver->OpenCachedDirectory(0)->Create({u'n', u'e', u'w', char16_t(0x4E00 + number)});
    });
    ASSERT_EQ(error.Code(), 0u) << number;
  }
  EXPECT_EQ(RunNtfsTools("cat >v.img; check; ntfsls -f v.img | grep -c ^new", volume.disk.bytes),
            std::to_string(kFiles) + "\n");
}

// On a full disk they may have to change where they lie, and a power cut would tear them.
TEST(NtfsWithoutRoom, KeepIndexBlocksInOnePiece) {
  std::vector<std::string> steps{"mkdir many"};
  for (int i = 0; i < 200; ++i) steps.push_back("put " + std::to_string(i) + " 2000");
  const size_t full = steps.size();
  // What is free then is too short for them, and the rest still waits to become free.
  for (int i = 0; i < 100; i += 2) steps.push_back("remove " + std::to_string(i));
  steps.push_back("flush");
  for (int i = 100; i < 200; ++i) steps.push_back("remove " + std::to_string(i));
  for (int i = 0; i < 200; ++i) steps.push_back("put many/a-long-name-" + std::to_string(i) + " 0");
  const KnownChanges changes({}, steps);
  NtfsVolume volume("make 4M -c 512");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (size_t i = 0; i < steps.size(); ++i) {
      if (i == full) FillUp(*root);
      ASSERT_EQ(changes.Run(*root, i), 0u) << steps[i];
    }
  }
  const boost::intrusive_ptr driver(new ntfs::NTFSDriver(
      &volume.disk, 0, volume.disk.GetLastBlock() + 1, 0, nullptr, nullptr, 0));
  const ntfs::FileRecordRef many =
      driver->OpenFileRecord(driver->OpenCachedDirectory(0)->FindSubdir(u"many"));
  const ntfs::AttributeRef blocks = many->NeedAttribute(ntfs::kIndexAllocation, u"$I30");
  ASSERT_GT(blocks->Size(), 4 * driver->IndexBlockSize());
  for (uint64_t block = 0; block < blocks->Size(); block += driver->IndexBlockSize()) {
    uint64_t first, count;
    blocks->GetPhysLocation(block, &first, &count);
    EXPECT_GE(count * driver->BlockSize(), driver->IndexBlockSize()) << block;
  }
}

// A full disk is brought up to date while a file is being made. Its record has no name there yet,
// and must get it before a directory leads to it.
TEST(NtfsWithoutRoom, NameANewFileOnTheDiskBeforeItsDirectoryDoes) {
  NtfsVolume volume("make 4M -c 4096");
  const boost::intrusive_ptr driver(new ntfs::NTFSDriver(
      &volume.disk, 0, volume.disk.GetLastBlock() + 1, 0, nullptr, nullptr, 0));
  const Common::Error error = driver->Run([&] {
    driver->BeginChange();
    const ntfs::FileRecordRef file = driver->CreateFileRecord();
    file->CreateAttribute(ntfs::kData, {});
    driver->FlushBuffers();
    file->SetFileNames({ntfs::MakeName({}, u"new")});
    EXPECT_TRUE(driver->Table().IsNew(file->Number()));
  });
  EXPECT_EQ(error.Code(), 0u);
}

// No cluster is free, and the folders have no free blocks, as another system makes them. Each file
// in the folder "many" has a second name, which leaves its record little room.
class FullNtfsVolume : public testing::Test {
 protected:
  static constexpr int kFirst = 100, kEnd = 160;

  static std::string Name(int number) {
    return "many/" + std::to_string(number) + std::string(size_t(number % 7 * 9), 'n');
  }

  static std::string Link(int number) {
    return "links/" + std::string(150, 'l') + std::to_string(number);
  }

  void SetUp() override {
    std::vector<std::string> steps{"mkdir many", "mkdir few", "mkdir links"};
    for (int i = kFirst; i < kEnd; ++i) {
      steps.push_back("put " + Name(i) + " 50");
      steps.push_back("link " + Name(i) + " " + Link(i));
    }
    FillVolume(steps);
  }

  // Takes an empty volume.
  void FillVolume(std::vector<std::string> steps) {
    RunAll(KnownChanges({}, steps));
    volume_.disk.bytes =
        RunNtfsTools("cat >v.img; extract; make 4M -c 512; fill; cat v.img", volume_.disk.bytes);
    steps.clear();
    for (const std::string step : {"mkdir", "rmdir"}) {  // for records that are free
      for (int i = 0; i < 250; ++i) steps.push_back(step + " $" + std::to_string(i));
    }
    RunAll(KnownChanges(tree_, steps));
    filled_ = FillUp(*volume_.Mount());
  }

  // All blocks of the folder get full of new files, and no record is free any more.
  void Fill(std::initializer_list<size_t> name_lengths) {
    for (int i = kFirst; i < kEnd; ++i) {
      for (const size_t length : name_lengths) PutUntilRefused(Name(i) + std::string(length, 'o'));
    }
    const boost::intrusive_ptr driver(new ntfs::NTFSDriver(
        &volume_.disk, 0, volume_.disk.GetLastBlock() + 1, 0, nullptr, nullptr, 0));
    const Common::Error error = driver->Run([&] {
      driver->BeginChange();
      UseAllRecords(*driver);
    });
    ASSERT_EQ(error.Code(), 0u);
  }

  void RunAll(const KnownChanges& changes) {
    const std::unique_ptr<rio_dir> root = volume_.Mount();
    for (size_t i = 0; i < changes.Steps().size(); ++i) {
      ASSERT_EQ(changes.Run(*root, i), 0u) << changes.Steps()[i];
    }
    tree_ = changes.Before(changes.Steps().size());
  }

  void PutUntilRefused(const std::string& path) {
    const std::unique_ptr<rio_dir> root = volume_.Mount();
    for (int i = 100;; ++i) {
      const KnownChanges change(tree_, {"put " + path + std::to_string(i) + " 0"});
      if (change.Run(*root, 0)) return;
      tree_ = change.Before(1);
    }
  }

  // Returns the change's code. The names must be there, or unchanged, also after the next mount.
  uint32_t Try(const KnownChanges& change, uint32_t free_clusters) const {
    Simulated::ChangedDisk disk(volume_.disk);
    const auto mount = [&] {
      return std::unique_ptr<rio_dir>(
          ntfs_factory.OpenFileSystemRootInRange(&disk, 0, disk.GetLastBlock() + 1));
    };
    std::unique_ptr<rio_dir> root = mount();
    std::unique_ptr<rio_file>(root->Open(updating{}, u"$filler", false))
        ->Truncate(filled_ - 512 * free_clusters);
    const uint32_t code = change.Run(*root, 0);
    const size_t state = code ? 0 : 1;
    for (const bool again : {false, true}) {
      if (again) root.reset();
      if (again) root = mount();
      EXPECT_THAT(change.Faults(Simulated::FoundTree(*root), state, state, {}), testing::IsEmpty())
          << change.Steps()[0] << " with " << free_clusters << " free clusters";
    }
    return code;
  }

  NtfsVolume volume_{"make 4M -c 512"};
  Simulated::KnownTree tree_;
  uint32_t filled_ = 0;
};

// They wait to become free, and the table has no room to grow.
TEST_F(FullNtfsVolume, GivesTheRecordsOfRemovedFilesToNewOnes) {
  Fill({});
  std::vector<std::string> steps;
  for (int i = kFirst; i < kFirst + 2; ++i) {
    steps.insert(steps.end(), {"remove " + Link(i), "remove " + Name(i)});
  }
  steps.push_back("put new 0");
  RunAll(KnownChanges(tree_, steps));
}

// Room may be missing in the folder that gets the name, or in the file's record, also when the name
// is another file's. With enough free clusters each change succeeds.
TEST_F(FullNtfsVolume, KeepsAllNamesWhenItRefusesAnyPartOfAChange) {
  Fill({100, 14});
  int refused = 0;
  for (int number = kFirst; number < kEnd; ++number) {
    for (const std::string& target :
         {"many/130" + std::string(60, 'o'), "few/" + std::string(200, 'n'), Link(number ^ 1)}) {
      const KnownChanges change(tree_, {"rename " + Name(number) + " " + target});
      uint32_t code = Try(change, 0);
      refused += code != 0;
      if (number != kFirst) continue;
      for (uint32_t free = 1; code && free < 100; ++free) code = Try(change, free);
      EXPECT_EQ(code, 0u) << target;
    }
  }
  EXPECT_GT(refused, 2 * (kEnd - kFirst)) << "mostly";
}

// The folder's blocks can only change where they lie. When a name above them goes, one from below
// takes its place, perhaps from the block that gets the new name. It's there twice for a moment.
TEST_F(FullNtfsVolume, KeepsEachNameWhenThePowerFails) {
  std::vector<std::string> steps;
  for (int i = kFirst; i < kEnd; ++i) steps.push_back("remove " + Link(i));
  RunAll(KnownChanges(tree_, steps));
  Fill({100});
  int renamed = 0;
  for (int number = kFirst; number < kEnd; ++number) {
    const KnownChanges change(
        tree_, {"rename " + Name(number) + " many/" + std::to_string(number - 2) + "!"});
    NtfsVolume volume = volume_;
    volume.disk.logs_writes = true;
    if (change.Run(*volume.Mount(), 0)) continue;
    ++renamed;
    Simulated::CutPower(volume_.disk, volume.disk.log, [&](Simulated::MemoryDisk& cut, size_t) {
      const std::unique_ptr<rio_dir> root =
          ntfs_factory.OpenFileSystemRootInRange(&cut, 0, cut.GetLastBlock() + 1);
      std::vector<std::string> faults = change.Faults(Simulated::FoundTree(*root), 0, 1, {});
      std::erase_if(faults, [](const std::string& text) { return text.ends_with("listed twice"); });
      EXPECT_THAT(faults, testing::IsEmpty()) << change.Steps()[0];
      return true;
    });
  }
  EXPECT_GT(renamed, 30);
}

// The folder gives up a block when the last name in it goes, while a block above it changes where
// it lies. Were it free for new names before the disk has that one, the other names could go too.
TEST_F(FullNtfsVolume, KeepsTheOtherNamesWhenNewOnesFollowAPowerCut) {
  std::vector<std::string> steps{"mkdir many"}, removals;
  for (int i = 100; i < 120; ++i) {
    const std::string path = "many/" + std::to_string(i) + std::string(200, 'n');
    steps.push_back("put " + path + " 50");
    removals.insert(removals.end(), {"remove " + path, "flush"});
  }
  volume_ = NtfsVolume("make 4M -c 512");
  FillVolume(steps);
  const KnownChanges changes(tree_, removals);
  Simulated::CutPower(
      volume_,
      [&](NtfsVolume& volume) {
        const std::unique_ptr<rio_dir> root = volume.Mount();
        for (size_t i = 0; i < removals.size(); ++i) EXPECT_EQ(changes.Run(*root, i), 0u);
      },
      [](NtfsVolume& cut, const std::string& when) {
        const auto list = [&] {
          std::set<std::string> names;
          const Simulated::FoundTree found(*cut.Mount());
          for (const auto& [path, bytes] : found.files) names.insert(path);
          return names;
        };
        const std::set<std::string> names = list();
        {
          const std::unique_ptr<rio_dir> root = cut.Mount();
          for (char16_t letter = u'a'; letter <= u'z'; ++letter) {
            const std::u16string path = u"many/" + std::u16string(30, letter);
            const std::unique_ptr<rio_file> file(root->Create(path.c_str(), false));
          }
        }
        const std::set<std::string> later = list();
        EXPECT_GT(later.size(), names.size()) << when;
        EXPECT_TRUE(std::ranges::includes(later, names)) << when;
      });
}

}  // namespace
