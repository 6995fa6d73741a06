/*
 * Changes FAT volumes through the mounted root directory and then looks at the result from
 * outside. Volumes come from mkfs.fat and mtools, and live in memory, where a test can patch their
 * structures, copy them or let writes fail. Changes may stay in memory until a flush or until the
 * root is destroyed, so tests that hand the bytes to fsck.fat or mtools end the root's block
 * first. Others compare error codes, or the names that the mounted volume still lists.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "core/file/filesys/fat/file.h"
#include "core/file/filesys/fat/names.h"
#include "tests/core/file/filesys/fat/fat_volume.h"
#include "tests/simulated/volume_access.h"

namespace {

constexpr char kTree[] = R"(
    seq 9000 >old; seq 8000 >kept; seq 3000 >new
    mmd -i f.img ::/dir
    mcopy -i f.img old kept new ::/)";

// Each file goes from 13,893 bytes to 700, from 28 clusters to 2, and is closed at the end of its
// statement. While the root is held, neither step may write to the disk.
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
    EXPECT_EQ(Simulated::Flush(*root), 0u);
    EXPECT_FALSE(is_marked(volume));
    root->CreateDir(u"two");
    EXPECT_TRUE(is_marked(volume));
    // A copy taken while the mark is set is like a disk that was pulled out. The next mount finds
    // the mark already there and must leave it after its own change, since that volume still needs
    // a check.
    FatVolume pulled_out = volume;
    root.reset();
    EXPECT_FALSE(is_marked(volume));

    pulled_out.Mount()->CreateDir(u"three");
    EXPECT_TRUE(is_marked(pulled_out));
    root = volume.Mount();
    root->CreateDir(u"three");
    // With refused writes the unmount can't bring everything to the disk, so the mark must stay.
    volume.disk.RefuseWrite(3, true);
    root.reset();
    EXPECT_TRUE(is_marked(volume));
  }
}

// There's no room for one more name, be it for a moment.
TEST(FatChanges, ReplaceFilesOnAFullVolume) {
  // The name of 202 zeros takes 16 long entries and a short one. With the two dot entries and
  // config, at least 20 of the 32 entries in the directory's two clusters are in use. A second set
  // of 17 would need a third cluster, and none is free, so the rename has to reuse the entries of
  // the file it replaces.
  FatVolume volume("2M", "-F 12 -s 1", R"(
      seq 10 >old; seq 3000 >new1; seq 4000 >new2; long=$(printf %0202d 0)
      mmd -i f.img ::/to; mcopy -i f.img old ::/to/$long; mcopy -i f.img old ::/to/config
      mcopy -i f.img new1 new2 ::/)");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    // More than the volume holds, so the write takes all free clusters and reports a smaller
    // count.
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
  // The 15 files leave one of the root's 16 entries free. After the refusal both LOADER and NEW
  // must still be there.
  FatVolume volume("2M", "-F 12 -r 16", R"(
      touch LOADER NEW $(seq 13); mcopy -i f.img LOADER NEW $(seq 13) ::/)");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  root->Rename(u"NEW", u"loader");
  EXPECT_EQ(root->TakeError().Code(), Common::kCreateFailed.code);
  EXPECT_EQ(List(*root), "LOADER NEW 1 2 3 4 5 6 7 8 9 10 11 12 13 ");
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
  // The code is that of a failed deletion, as the target would have to go first.
  root->Rename(u"old", u"dir");
  EXPECT_EQ(code(), Common::kDeleteFailed.code) << "a file never replaces a directory";
  // A directory moved into itself would be cut off from the root.
  root->Rename(u"dir", u"dir/below");
  EXPECT_EQ(code(), Common::kRenameFailed.code);
  root->CreateHardLink(u"link", u"old");
  EXPECT_EQ(code(), Common::kNotSupported.code);
  // Names are compared without regard to case, so OLD is the file old.
  root->CreateDir(u"OLD");
  EXPECT_EQ(code(), Common::kAlreadyExists.code);
  EXPECT_EQ(root->Create(u"dir", false), nullptr);
  EXPECT_EQ(code(), Common::kOpenFailed.code);
  EXPECT_EQ(root->Create(std::u16string(256, u'x').c_str(), false), nullptr);
  EXPECT_EQ(code(), Common::kCreateFailed.code);
  root->RemoveDir(u"D:\\dir");
  EXPECT_EQ(code(), Common::kOpenFailed.code) << "another drive";

  // The disk is protected after the first mount, so a second one is made that meets it this way.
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
  // A size must fit in 32 bits. The limit lies at 2^32 - 512, the last full sector: one byte more
  // is refused as a bad size, while this size passes and fails for want of space.
  file->Truncate((uint64_t(1) << 32) - 511);
  EXPECT_EQ(file->TakeError().Code(), Common::kWriteFailed.code);
  file->Truncate((uint64_t(1) << 32) - 512);
  EXPECT_EQ(file->TakeError().Code(), Common::kDiskFull.code);
  // Starts at 1 to prove that Write sets it to 0. At position 2^64 - 1 the end of the write would
  // wrap around to 0.
  uint32_t written = 1;
  file->Seek(uint64_t(-1));
  file->Write("x", 1, &written);
  EXPECT_EQ(written, 0u);
  EXPECT_EQ(file->TakeError().Code(), Common::kWriteFailed.code);

  // The root can't grow.
  uint32_t code = 0;
  int files = 0;
  // The tree uses 4 of the 16 entries, and these names in capitals take one each. 12 files fit,
  // and the count includes the attempt that fails: 13.
  for (; code == 0; ++files) {
    delete root->Create((u"FILE" + std::u16string(1, char16_t(u'A' + files))).c_str(), false);
    code = root->TakeError().Code();
  }
  EXPECT_EQ(code, Common::kCreateFailed.code);
  EXPECT_EQ(files, 13);
}

// A subdirectory grows up to 65,536 entries.
TEST(FatChanges, FillADirectoryToItsLimit) {
  // A file of 2 MB is turned into a directory, since 65,536 entries of 32 bytes are just that
  // size. It is the first file on the volume, so its clusters follow each other and the loop can
  // address them as one array.
  FatVolume volume("4M", "-F 12 -s 8", "head -c 2M /dev/zero >DIR; mcopy -i f.img DIR ::/");
  fat::ShortEntry& directory = volume.Entry("DIR        ");
  directory.attributes = fat::kDirectoryAttribute;
  directory.size = 0;
  const size_t start = size_t(volume.Layout().FirstSector(directory.cluster)) * 512;
  for (size_t i = 0; i < 65536; ++i) {
    fat::ShortEntry& entry = volume.At<fat::ShortEntry>(start + i * sizeof(entry));
    entry.name = i == 0 ? fat::kSelfName : i == 1 ? fat::kParentName : directory.name;
    entry.attributes = i < 2 ? fat::kDirectoryAttribute : 0;
    // The first entry points to the directory itself. The second has cluster 0, which stands for
    // the root as parent.
    entry.cluster = i == 0 ? uint16_t(directory.cluster) : uint16_t(0);
  }
  // The last entry is the one free place. LAST takes it, and for MORE the directory would have to
  // grow beyond the limit.
  volume.At<fat::ShortEntry>(start + 65535 * sizeof(directory)).name[0] = fat::ShortEntry::kDeleted;
  const std::unique_ptr<rio_dir> root = volume.Mount();
  EXPECT_TRUE(std::unique_ptr<rio_file>(root->Create(u"DIR/LAST", false)));
  EXPECT_FALSE(std::unique_ptr<rio_file>(root->Create(u"DIR/MORE", false)));
  EXPECT_EQ(root->TakeError().Code(), Common::kCreateFailed.code);
}

// A wrong count in the volume is mended with the first change, and one without a change left alone.
TEST(FatChanges, KeepTheFreeCountRight) {
  const FatVolume sound("34M", "-F 32 -s 1");
  // 7 is simply wrong, and 0xFFFFFFFF is the format's value for an unknown count.
  for (const uint32_t count : {7u, 0xFFFFFFFFu}) {
    FatVolume volume = sound;
    volume.At<fat::FSInfo>(512).free_clusters = count;
    uint64_t total, free, available;
    // Mounts, asks and unmounts in one statement. Even if the right number is found on the way, it
    // may not be written.
    volume.Mount()->GetDriveSize(&total, &free, &available);
    EXPECT_EQ(volume.At<fat::FSInfo>(512).free_clusters, count);
    {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      const std::unique_ptr<rio_file> file(root->Create(u"file", false));
      const std::string data(10'000, 'x');
      file->Write(data.data(), uint32_t(data.size()));
    }
    // Without its first letter the text matches in either case.
    EXPECT_THAT(volume.Faults(), testing::Not(testing::HasSubstr("ree cluster"))) << count;
  }
}

// Every other system reads 16-bit entries there.
TEST(FatChanges, ServeTheSmallestFat16Volume) {
  FatVolume volume("2126848", "-F 16 -s 1 -a", "seq 9000 >file; mcopy -i f.img file ::/");
  // 4,154 sectors less 4 are 4,150, and 65 of them hold the boot sector, the tables and the root.
  // At one sector each that leaves 4,085 clusters, the fewest that make a volume FAT16; with one
  // less, its entries would have 12 bits.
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
    // A plus sign is allowed in long names but not in short ones.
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
  // Each name has 13 characters, which fill one long entry, so a file takes two entries. After the
  // dot entries, file 9 has entries 18 and 19, in the second cluster of 16, while file 1 has 2 and
  // 3, in the first.
  const FatVolume sound("2M", "-F 12 -s 1", R"(
      mmd -i f.img ::/dir
      for i in $(seq 9); do touch "a long name $i"; done; mcopy -i f.img a* ::/dir)");
  // Lets a different write fail in each round, so that the change is interrupted at different
  // steps.
  for (size_t refused = 1; refused < 6; ++refused) {
    FatVolume volume = sound;
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_dir> directory(root->OpenDir(u"dir"));
    SetShortNameRequest request{{RequestCode("SSFN")}, u"a long name 9", u"ALONGN~1"};
    volume.disk.RefuseWrite(refused);
    directory->IOCTL(&request);
    // A set keeps equal names once, so nine names mean that no two files share one.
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
  // One name needs a long entry and the other is a plain short one. Unmounting may not write
  // anything either.
  for (const char16_t* name : {u"a long name", u"SHORT"}) volume.Mount()->Rename(name, name);
  EXPECT_TRUE(volume.disk.bytes == before);
}

// The root of a FAT32 volume has several clusters. What moved between them could be lost.
TEST(FatChanges, MoveFilesToTheFrontWithinOneCluster) {
  // A cluster holds 16 entries and these names take one each. FILE39, the 30th, lies in the second
  // cluster and can't come to the front. FILE12 is in the first, where the files before it move
  // back by one.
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
  // Looks at the raw bytes. The long name is stored in 16-bit units and doesn't match, so a hit
  // could come from a short name.
  EXPECT_EQ(volume.disk.bytes.find("NAME\x7F"), std::string::npos);
}

// A changed letter case is a new name, and ten files with alike names get ten short ones.
TEST(FatChanges, GiveEachFileItsShortName) {
  FatVolume volume("2M", "-F 12", kTree);
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    root->Rename(u"old", u"Old");
    // The files 0 to 8 use up ALONGN~1 to ALONGN~9. File 9 is the tenth and gets the other form:
    // two letters, a tilde, hexadecimal digits and a 1.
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
  // Each deleted file leaves a hole for 8,893 bytes, while big has 43,893 and fits in none of
  // them.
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
    // The file was open while its clusters and its entry moved. Appending now shows that it
    // follows both: an old position would damage other data or lose the new size.
    file->SeekEnd(0);
    file->Write("end", 3);
  }
  // mshowfat prints each run of clusters in angle brackets, so a line with two of them means a
  // file in pieces. grep fails when it counts 0, hence the "|| true". The comparison of file20
  // shows that moving big harmed no neighbour there.
  EXPECT_EQ(RunFatTools(R"(cat >f.img; fsck.fat -n f.img >log
      mdir -b -i f.img ::/ | head -2
      mshowfat -i f.img ::/big | grep -c '<.*<' || true
      { seq 9000; printf end; } >big; mcopy -i f.img ::/big now; cmp big now
      seq 2000 >file; mcopy -n -i f.img ::/file20 now; cmp file now)",
                        volume.disk.bytes),
            "::/big\n::/file20\n0\n");
}

}  // namespace
