#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "core/file/filesys/fat/file.h"
#include "core/file/filesys/fat/names.h"
#include "tests/core/file/filesys/fat/fat_volume.h"
#include "tests/simulated/random_changes.h"

namespace {

using Simulated::ChangeAll;

// One operation on a small volume, with the disk refusing more or fewer writes.
constexpr char kTree[] = R"(
    seq 9000 >old; seq 8000 >kept; seq 3000 >new
    mmd -i f.img ::/dir
    mcopy -i f.img old kept new ::/)";

TEST(FatChanges, TellOfEachRefusedWrite) {
  const FatVolume sound("2M", "-F 12", kTree);
  FatVolume expected = sound;
  ASSERT_EQ(ChangeAll(*expected.Mount()), 0u);
  const auto writes = size_t(std::ranges::count(expected.disk.requests, uint32_t(Fdisk::kWrite),
                                                &Simulated::Disk::Request::operation));
  for (size_t refused = 1; refused <= writes; ++refused) {
    FatVolume volume = sound;
    volume.disk.RefuseWrite(refused);
    const std::unique_ptr<rio_dir> root = volume.Mount();
    EXPECT_NE(ChangeAll(*root), 0u) << refused;
    ioctl_request flush{RequestCode("DMNT")};
    root->IOCTL(&flush);
    EXPECT_FALSE(root->HasError()) << "the disk has recovered";
    const std::string faults = volume.Faults();
    EXPECT_THAT(faults, testing::Not(testing::HasSubstr("\n  "))) << refused;
    // What was renamed over is there, or what took its place.
    EXPECT_EQ(RunFatTools(R"(cat >f.img; seq 9000 >before; seq 3000 >after
                             mcopy -i f.img ::/old now; cmp -s now before || cmp now after)",
                          volume.disk.bytes),
              "");
  }
}

// Changes a copy of the volume, and calls `check` with what the disk holds after each write.
template <class Change, class Check>
void CutPower(const FatVolume& before, Change&& change, Check&& check) {
  FatVolume volume = before;
  volume.disk.logs_writes = true;
  change(*volume.Mount());
  Simulated::CutPower(before.disk, volume.disk.log, [&](const auto& disk, size_t write) {
    SCOPED_TRACE("after write " + std::to_string(write));
    FatVolume cut = before;
    cut.disk.bytes = disk.bytes;
    check(cut);
    return !testing::Test::HasFailure();
  });
}

// After a power cut the checker knows what to do, and what nobody touched is whole.
TEST(FatChanges, LeaveWhatACheckCanRepair) {
  const auto change = [](rio_dir& root) { EXPECT_EQ(ChangeAll(root), 0u); };
  CutPower(FatVolume("2M", "-F 12", kTree), change, [](const FatVolume& cut) {
    EXPECT_EQ(RunFatTools(R"(cat >f.img; fsck.fat -a f.img >log || [ $? = 1 ]
                             fsck.fat -n f.img >log
                             seq 8000 >kept; mcopy -i f.img ::/kept now; cmp now kept)",
                          cut.disk.bytes),
              "");
  });
}

// The check must run again where it found a directory under both of its names.
TEST(FatChanges, LoseNothingThatMovesInAPowerCut) {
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
TEST(FatChanges, CanGoOnAfterAPowerCutWithoutACheck) {
  const FatVolume sound("2500K", "-F 16 -s 1", R"(
      seq 2000 >log; seq 3000 >shorter; seq 4000 >moved; head -c 2M /dev/zero >rest
      mmd -i f.img ::/from ::/to; mcopy -i f.img moved ::/from; mcopy -i f.img log shorter rest ::/)");
  const std::string text(9000, 'x');
  const auto change = [&](rio_dir& root) {
    {
      const std::unique_ptr<rio_file> log(root.Open(updating{}, u"log", false));
      log->Seek(8893);
      log->Write(text.data(), uint32_t(text.size()));
      const std::unique_ptr<rio_file> shorter(root.Open(updating{}, u"shorter", false));
      shorter->Truncate(100);
    }
    root.Rename(u"from/moved", u"to/moved");
    root.TakeError();  // when it's there already
    ioctl_request flush{RequestCode("DMNT")};
    root.IOCTL(&flush);
    EXPECT_FALSE(root.HasError());
  };
  CutPower(sound, change, [&](FatVolume& cut) {
    const std::unique_ptr<rio_dir> root = cut.Mount();
    const std::string others(30'000, '!');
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
TEST(FatChanges, LeaveShortenedFilesReadable) {
  const FatVolume sound("2M", "-F 12 -s 1",
                        "seq 3000 >one; cp one two; mcopy -i f.img one two ::/");
  const auto change = [](rio_dir& root) {
    for (const char16_t* name : {u"one", u"two"}) {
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
      const std::unique_ptr<ri_file> file(cut.Mount()->Open(name, false));
      std::string text(size_t(file->GetSize()), ' ');
      file->i_file::Read(text.data(), uint32_t(text.size()));
      EXPECT_FALSE(file->HasError());
      EXPECT_EQ(text.substr(0, 700), start);
    }
  });
}

TEST(FatChanges, ShortenManyFilesWithoutAFlushForEach) {
  FatVolume volume("2M", "-F 12 -s 1", "seq 3000 >one; cp one two; mcopy -i f.img one two ::/");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  root->CreateDir(u"first");  // the volume's first change writes
  volume.disk.requests.clear();
  for (const char16_t* name : {u"one", u"two"}) {
    std::unique_ptr<rio_file>(root->Open(updating{}, name, false))->Truncate(700);
  }
  EXPECT_EQ(std::ranges::count(volume.disk.requests, uint32_t(Fdisk::kWrite),
                               &Simulated::Disk::Request::operation),
            0);
}

// From the first change until all has reached the disk. The mark of another system stays.
TEST(FatChanges, MarkTheVolumeAsInUse) {
  for (const char* options : {"-F 16 -s 2", "-F 32 -s 1"}) {
    FatVolume volume("34M", options);
    const auto is_marked = [](FatVolume& volume) {
      return volume.Faults().find("Dirty bit is set") != std::string::npos;
    };
    std::unique_ptr<rio_dir> root = volume.Mount();
    root->CreateDir(u"one");
    EXPECT_TRUE(is_marked(volume));
    ioctl_request flush{RequestCode("DMNT")};
    root->IOCTL(&flush);
    EXPECT_FALSE(is_marked(volume));
    root->CreateDir(u"two");
    EXPECT_TRUE(is_marked(volume));
    FatVolume pulled_out = volume;
    root.reset();
    EXPECT_FALSE(is_marked(volume));

    pulled_out.Mount()->CreateDir(u"three");
    EXPECT_TRUE(is_marked(pulled_out));
    root = volume.Mount();
    root->CreateDir(u"three");
    volume.disk.RefuseWrite(3, true);
    root.reset();
    EXPECT_TRUE(is_marked(volume));
  }
}

// A firmware doesn't check the volume before it looks for a loader.
TEST(FatChanges, LeaveAFileUnderTheNameThatAnotherTakes) {
  const FatVolume sound("2M", "-F 12", R"(
      seq 3000 >new; seq 9000 >loader
      mmd -i f.img ::/from ::/to
      mcopy -i f.img new ::/from; mcopy -i f.img loader ::/to)");
  const auto change = [](rio_dir& root) {
    root.Rename(u"from/new", u"to/loader");
    EXPECT_FALSE(root.HasError());
  };
  CutPower(sound, change, [](const FatVolume& cut) {
    const std::string contents =
        RunFatTools("cat >f.img; mtype -i f.img ::/to/loader | tail -n 1", cut.disk.bytes);
    EXPECT_TRUE(contents == "9000\n" || contents == "3000\n") << contents;
  });
}

// There's no room for one more name, be it for a moment.
TEST(FatChanges, ReplaceFilesOnAFullVolume) {
  FatVolume volume("2M", "-F 12 -s 1", R"(
      seq 10 >old; seq 3000 >new1; seq 4000 >new2; long=$(printf %0202d 0)
      mmd -i f.img ::/to; mcopy -i f.img old ::/to/$long; mcopy -i f.img old ::/to/config
      mcopy -i f.img new1 new2 ::/)");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::string rest(3'000'000, 'x');
    uint32_t written;
    std::unique_ptr<rio_file>(root->Create(u"rest", false))
        ->Write(rest.data(), uint32_t(rest.size()), &written);
    EXPECT_LT(written, rest.size());
    root->Rename(u"new1", (u"to/" + std::u16string(202, u'0')).c_str());
    EXPECT_EQ(root->TakeError().Code(), 0u);
    root->Rename(u"new2", u"to/Config");
    EXPECT_EQ(root->TakeError().Code(), 0u);
  }
  EXPECT_EQ(RunFatTools(R"(cat >f.img; fsck.fat -n f.img >log; mdir -b -i f.img ::/to | cut -c1-12
                           seq 3000 >new1; mcopy -i f.img ::/to/00* now1; cmp now1 new1
                           seq 4000 >new2; mcopy -i f.img ::/to/Config now2; cmp now2 new2)",
                        volume.disk.bytes),
            "::/to/000000\n::/to/Config\n");
}

// In small letters the name would take two entries.
TEST(FatChanges, LeaveAFileItsNameInAFullDirectory) {
  FatVolume volume("2M", "-F 12 -r 16", R"(
      touch LOADER NEW $(seq 13); mcopy -i f.img LOADER NEW $(seq 13) ::/)");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  root->Rename(u"NEW", u"loader");
  EXPECT_EQ(root->TakeError().Code(), Common::kCreateFailed.code);
  EXPECT_EQ(List(*root), "LOADER NEW 1 2 3 4 5 6 7 8 9 10 11 12 13 ");
}

// What another system has left behind a file's end must not get into the file.
TEST(FatChanges, LengthenAFileByZerosAlone) {
  FatVolume sound("2M", "-F 12 -s 4",
                  "echo text >file; mcopy -i f.img file ::/other; mcopy -i f.img file ::/");
  const auto place = size_t(sound.Layout().FirstSector(sound.Entry("FILE       ").cluster) * 512);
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

TEST(FatChanges, RefuseWhatCantBe) {
  FatVolume volume("2M", "-F 12", kTree);
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const auto code = [&] { return root->TakeError().Code(); };
  const std::unique_ptr<ri_file> open(root->Open(u"kept", true));
  root->Remove(u"kept");
  EXPECT_EQ(code(), Common::kDeleteFailed.code) << "open";
  root->Rename(u"kept", u"dir/kept");
  EXPECT_EQ(code(), Common::kRenameFailed.code) << "open";
  root->Rename(u"old", u"dir");
  EXPECT_EQ(code(), Common::kDeleteFailed.code) << "a file never replaces a directory";
  root->Rename(u"dir", u"dir/below");
  EXPECT_EQ(code(), Common::kRenameFailed.code);
  root->CreateHardLink(u"link", u"old");
  EXPECT_EQ(code(), Common::kNotSupported.code);
  root->CreateDir(u"OLD");
  EXPECT_EQ(code(), Common::kAlreadyExists.code);
  EXPECT_EQ(root->Create(u"dir", false), nullptr);
  EXPECT_EQ(code(), Common::kOpenFailed.code);
  EXPECT_EQ(root->Create(std::u16string(256, u'x').c_str(), false), nullptr);
  EXPECT_EQ(code(), Common::kCreateFailed.code);
  root->RemoveDir(u"D:\\dir");
  EXPECT_EQ(code(), Common::kOpenFailed.code) << "another drive";

  volume.disk.write_protected = true;
  const std::string before = volume.disk.bytes;
  const std::unique_ptr<rio_dir> other = volume.Mount();
  other->CreateDir(u"new directory");
  EXPECT_EQ(other->TakeError().Code(), Common::kReadOnly.code);
  EXPECT_TRUE(volume.disk.bytes == before);
}

TEST(FatChanges, StayWithinTheFormat) {
  FatVolume volume("2M", "-F 12 -r 16", kTree);
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const std::unique_ptr<rio_file> file(root->Open(updating{}, u"kept", true));
  file->Truncate((uint64_t(1) << 32) - 511);
  EXPECT_EQ(file->TakeError().Code(), Common::kWriteFailed.code);
  file->Truncate((uint64_t(1) << 32) - 512);
  EXPECT_EQ(file->TakeError().Code(), Common::kDiskFull.code);
  uint32_t written = 1;
  file->Seek(uint64_t(-1));
  file->Write("x", 1, &written);
  EXPECT_EQ(written, 0u);
  EXPECT_EQ(file->TakeError().Code(), Common::kWriteFailed.code);

  // The root can't grow.
  uint32_t code = 0;
  int files = 0;
  for (; code == 0; ++files) {
    delete root->Create((u"FILE" + std::u16string(1, char16_t(u'A' + files))).c_str(), false);
    code = root->TakeError().Code();
  }
  EXPECT_EQ(code, Common::kCreateFailed.code);
  EXPECT_EQ(files, 13);
}

// A subdirectory grows up to 65,536 entries.
TEST(FatChanges, FillADirectoryToItsLimit) {
  FatVolume volume("4M", "-F 12 -s 8", "head -c 2M /dev/zero >DIR; mcopy -i f.img DIR ::/");
  fat::ShortEntry& directory = volume.Entry("DIR        ");
  directory.attributes = fat::kDirectoryAttribute;
  directory.size = 0;
  const size_t start = size_t(volume.Layout().FirstSector(directory.cluster)) * 512;
  for (size_t i = 0; i < 65536; ++i) {
    fat::ShortEntry& entry = volume.At<fat::ShortEntry>(start + i * sizeof(entry));
    entry.name = i == 0 ? fat::kSelfName : i == 1 ? fat::kParentName : directory.name;
    entry.attributes = i < 2 ? fat::kDirectoryAttribute : 0;
    entry.cluster = i == 0 ? uint16_t(directory.cluster) : uint16_t(0);
  }
  volume.At<fat::ShortEntry>(start + 65535 * sizeof(directory)).name[0] = fat::ShortEntry::kDeleted;
  const std::unique_ptr<rio_dir> root = volume.Mount();
  EXPECT_TRUE(std::unique_ptr<rio_file>(root->Create(u"DIR/LAST", false)));
  EXPECT_FALSE(std::unique_ptr<rio_file>(root->Create(u"DIR/MORE", false)));
  EXPECT_EQ(root->TakeError().Code(), Common::kCreateFailed.code);
}

// A wrong count in the volume is mended with the first change, and one without a change left alone.
TEST(FatChanges, KeepTheFreeCountRight) {
  const FatVolume sound("34M", "-F 32 -s 1");
  for (const uint32_t count : {7u, 0xFFFFFFFFu}) {
    FatVolume volume = sound;
    volume.At<fat::FSInfo>(512).free_clusters = count;
    uint64_t total, free, available;
    volume.Mount()->GetDriveSize(&total, &free, &available);
    EXPECT_EQ(volume.At<fat::FSInfo>(512).free_clusters, count);
    {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      const std::unique_ptr<rio_file> file(root->Create(u"file", false));
      const std::string data(10'000, 'x');
      file->Write(data.data(), uint32_t(data.size()));
    }
    EXPECT_THAT(volume.Faults(), testing::Not(testing::HasSubstr("ree cluster"))) << count;
  }
}

// Every other system reads 16-bit entries there.
TEST(FatChanges, ServeTheSmallestFat16Volume) {
  FatVolume volume("2126848", "-F 16 -s 1 -a", "seq 9000 >file; mcopy -i f.img file ::/");
  volume.Boot().sectors_small = uint16_t(volume.Boot().sectors_small - 4);  // mkfs.fat makes none
  EXPECT_EQ(volume.Layout().cluster_count, 4085u);
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    root->CreateDir(u"dir");
    root->Rename(u"file", u"dir/file");
    EXPECT_FALSE(root->HasError());
  }
  EXPECT_EQ(RunFatTools("cat >f.img; fsck.fat -n f.img >log; seq 9000 >file\n"
                        "mcopy -i f.img ::/dir/file now; cmp now file",
                        volume.disk.bytes),
            "");
}

TEST(FatChanges, GiveAChosenShortName) {
  FatVolume volume("2M", "-F 12", "touch 'a long name' 'a longer one'; mcopy -i f.img a* ::/");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const auto set = [&](const char16_t* name, const char16_t* short_name) {
      SetShortNameRequest request{{RequestCode("SSFN")}, name, short_name};
      root->IOCTL(&request);
      return root->TakeError().Code();
    };
    EXPECT_EQ(set(u"a longer one", u"a+b"), Common::kRenameFailed.code);
    EXPECT_EQ(set(u"a longer one", u"ALONGN~1"), 0u) << "the other one gets a new name";
    EXPECT_TRUE(std::unique_ptr<ri_file>(root->Open(u"ALONGN~2", false)));
  }
  const std::string listing =
      RunFatTools("cat >f.img; fsck.fat -n f.img >log; mdir -i f.img ::/", volume.disk.bytes);
  EXPECT_THAT(listing, testing::ContainsRegex("ALONGN~1 .* a longer one"));
  EXPECT_THAT(listing, testing::ContainsRegex("ALONGN~2 .* a long name"));
}

// The entry with the wanted name lies in another cluster, so the disk can't have both changes at
// once.
TEST(FatChanges, GiveNoShortNameTwice) {
  const FatVolume sound("2M", "-F 12 -s 1", R"(
      mmd -i f.img ::/dir
      for i in $(seq 9); do touch "a long name $i"; done; mcopy -i f.img a* ::/dir)");
  for (size_t refused = 1; refused < 6; ++refused) {
    FatVolume volume = sound;
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_dir> directory(root->OpenDir(u"dir"));
    SetShortNameRequest request{{RequestCode("SSFN")}, u"a long name 9", u"ALONGN~1"};
    volume.disk.RefuseWrite(refused);
    directory->IOCTL(&request);
    std::set<std::u16string> names;
    const std::unique_ptr<i_dir::iterator> entry(directory->GetIterator());
    for (; !entry->HasError(); entry->Next()) names.insert(entry->ShortName());
    EXPECT_EQ(names.size(), 9u) << "after refused write " << refused;
  }
}

// A power cut could leave it there twice.
TEST(FatChanges, LeaveAFileThatGetsItsOwnName) {
  FatVolume volume("2M", "-F 12", "touch 'a long name' SHORT; mcopy -i f.img a* S* ::/");
  const std::string before = volume.disk.bytes;
  for (const char16_t* name : {u"a long name", u"SHORT"}) volume.Mount()->Rename(name, name);
  EXPECT_TRUE(volume.disk.bytes == before);
}

// The root of a FAT32 volume has several clusters. What moved between them could be lost.
TEST(FatChanges, MoveFilesToTheFrontWithinOneCluster) {
  FatVolume volume("34M", "-F 32 -s 1",
                   "for i in $(seq 10 39); do touch FILE$i; done; mcopy -i f.img FILE* ::/");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  MakeFilesFirstRequest first{{RequestCode("MKFF")}, u"FILE39", nullptr};
  root->IOCTL(&first);
  EXPECT_EQ(root->TakeError().Code(), Common::kRenameFailed.code);
  first.first = u"FILE12";
  root->IOCTL(&first);
  EXPECT_EQ(root->TakeError().Code(), 0u);
  EXPECT_TRUE(List(*root).starts_with("FILE12 FILE10 FILE11 FILE13 "));
  EXPECT_TRUE(std::unique_ptr<ri_file>(root->Open(u"FILE10", false))) << "in its new place";
}

TEST(FatChanges, GiveNoShortNameThatACheckRefuses) {
  FatVolume volume("2M", "-F 12");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    delete root->Create(u"name\x7F", false);
    EXPECT_FALSE(root->HasError());
  }
  EXPECT_THAT(volume.Faults(), testing::Not(testing::HasSubstr("ad short")));
  EXPECT_EQ(volume.disk.bytes.find("NAME\x7F"), std::string::npos);
}

// A changed letter case is a new name, and ten files with alike names get ten short ones.
TEST(FatChanges, GiveEachFileItsShortName) {
  FatVolume volume("2M", "-F 12", kTree);
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    root->Rename(u"old", u"Old");
    for (char16_t digit = u'0'; digit <= u'9'; ++digit) {
      delete root->Create((std::u16string(u"a long name ") + digit).c_str(), false);
      EXPECT_FALSE(root->HasError());
    }
  }
  const std::string listing =
      RunFatTools("cat >f.img; fsck.fat -n f.img >log; mdir -i f.img ::/", volume.disk.bytes);
  EXPECT_THAT(listing, testing::HasSubstr("Old"));
  EXPECT_THAT(listing, testing::HasSubstr("ALONGN~9"));
  EXPECT_THAT(listing, testing::ContainsRegex("AL~[0-9A-F]+1 .*a long name 9"));
}

TEST(FatChanges, BringFilesIntoOnePieceAndToTheFront) {
  FatVolume volume("2M", "-F 12", R"(
      for i in $(seq 20); do seq 2000 >file$i; mcopy -i f.img file$i ::/; done
      mdel -i f.img ::/file3 ::/file5 ::/file7
      seq 9000 >big; mcopy -i f.img big ::/)");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_file> file(root->Open(updating{}, u"big", true));
    DefragmentRequest in_one_piece{{RequestCode("DFRG")}, 1'000'000};
    file->IOCTL(&in_one_piece);
    EXPECT_FALSE(file->HasError());
    MakeFilesFirstRequest first{{RequestCode("MKFF")}, u"big", u"file20"};
    root->IOCTL(&first);
    EXPECT_EQ(root->TakeError().Code(), 0u);
    file->SeekEnd(0);
    file->Write("end", 3);
  }
  EXPECT_EQ(RunFatTools(R"(cat >f.img; fsck.fat -n f.img >log
      mdir -b -i f.img ::/ | head -2
      mshowfat -i f.img ::/big | grep -c '<.*<' || true
      { seq 9000; printf end; } >big; mcopy -i f.img ::/big now; cmp big now
      seq 2000 >file; mcopy -n -i f.img ::/file20 now; cmp file now)",
                        volume.disk.bytes),
            "::/big\n::/file20\n0\n");
}

}  // namespace
