/*
 * Runs changes through the extfs driver on small images in memory or in scripts, and lets the
 * e2fsprogs tools judge what is left. The space test and the map fixture compare free counts or
 * file contents after the driver has let go of the volume, since the bytes handed to the scripts
 * must be final. The scenarios are shell scripts throughout, and pass when nothing in them fails.
 * The limit tests set sizes or link counts just below a bound, then step onto it and over it,
 * reading the error code after each step.
 */
#include <gtest/gtest.h>

#include "tests/core/file/filesys/extfs/extfs_volume.h"
#include "tests/simulated/used_volume.h"

// What the driver writes must satisfy the real checker, and read back by the real tools as it was
// meant.

namespace {

// Removes what it lists on the way, as a caller would.
void Empty(rio_dir& directory) {
  // The iterator stays open while its own directory loses entries, so removing the current entry
  // must not make Next skip or repeat any. A folder is emptied before RemoveDir, which is asked
  // for by name from the parent.
  const std::unique_ptr<i_dir::iterator> entry(directory.GetIterator());
  for (; entry && !entry->HasError(); entry->Next()) {
    if (entry->FileType() == kDirectory) {
      Empty(*std::unique_ptr<rio_dir>(directory.OpenDir(entry.get())));
      directory.RemoveDir(entry->FileName());
    } else {
      // A file with several names is met once for each of them. As long as one name is still
      // listed, the count must not have dropped to zero.
      EXPECT_NE(entry->HardLinkCount(), 0u);
      directory.Remove(entry->FileName());
    }
    EXPECT_EQ(directory.TakeError().Code(), 0u);
  }
}

TEST(ExtfsSpace, IsFreeAgainWhenAllIsRemoved) {
  ExtfsVolume volume("make -t ext4 -b 1024 -J size=1 image 4M");
  // Taken before the first mount, so that it is the state of a fresh volume that the end is
  // measured against.
  const std::string free_counts = RunScript("cat > image; free_counts", volume.disk.bytes);
  {
    // The inner scope closes the directory before the image is handed to the tools below.
    const std::unique_ptr<rio_dir> root = volume.Mount();
    Simulated::UseForYears(*root, "all", 1024);
    Empty(*std::unique_ptr<rio_dir>(root->OpenDir(u"all")));
    root->RemoveDir(u"all");
    EXPECT_EQ(root->TakeError().Code(), 0u);
  }
  // Equality also demands that the check prints nothing, as its output would come before the
  // counts.
  EXPECT_EQ(RunScript("cat > image; check; free_counts", volume.disk.bytes), free_counts);
}

// One row of the table: the name becomes part of the test's name, and the script is the whole
// test.
struct Scenario {
  const char* name;
  const char* script;
};

class ExtfsChanges : public testing::TestWithParam<Scenario> {};

TEST_P(ExtfsChanges, AreAsTheRealToolsWantThem) {
  // The output is dropped, so whatever a script expects has to be a command that fails when it
  // isn't so, such as cmp, grep -q or a test in brackets.
  EXPECT_NO_THROW(RunScript(GetParam().script));
}

// Sizes are chosen to cross block borders. In FillAHoleAlone, 1025 bytes written at 1024 fill the
// hole in block 1 and the first byte of block 2, so 1024 + 1025 + 2047 bytes give the 4096
// expected. GrowAndCutDeepMaps writes a line at every multiple of 2000; after a cut to 13000 the
// lines at 0 to 12000 remain, and (13000 + 1999) / 2000 is 7. In JoinWrittenExtents, offset 102300
// lies in block 99 and the write ends in block 100.
constexpr Scenario kScenarios[] = {
    // What lies behind the hole was written before, and must stay.
    {"FillAHoleAlone", R"-(
seq 2000 | head -c 4096 > file; seq 3000 | tail -c 1025 > new
{ head -c 1024 file; cat new; tail -c 2047 file; } > expected
for type in ext2 ext4; do
  make -t $type -b 1024 image 4M
  printf 'write file f\npunch f 1 1\n' | edit
  echo write f 1024 new | change
  show cat f | cmp - expected
done)-"},

    // Nothing shows behind the end of a file either, where a longer one would.
    {"ShowNoOldContents", R"-(
yes PATTERN | head -c 5M > old; echo short > new
for type in ext2 ext4; do
  make -t $type -b 4096 -O ^has_journal image 4M
  { echo put old old | tr ' ' '\t' | volume change image && exit 1; } 2> log  # as much as fits
  grep -q 'disk is full' log
  echo rm old | edit
  echo "put f new
write f 70000 new
resize f 200001
resize f 150001
write f 160000 new
resize f 158000
mkdir directory
symlink link $(printf 'x%.0s' $(seq 70))" | change
  [ $(show cat f | tr -d '\0' | tr '\n' -) = short-short- ]
  for file in f directory link; do show cat $file; done > shown
  printf 'sif f size 159744\nsif link size 4095\n' | edit
  for file in f directory link; do show cat $file; done >> shown
  ! grep -q PATTERN shown
done)-"},

    {"GrowAndCutDeepMaps", R"-(
echo x > x; : > empty
grow_and_cut() {  # options, numbers of blocks
  make $1 -b 1024 image 16M
  free_counts > before
  { echo put f empty; $2 | sed 's/.*/write f &000 x/'; } | change
  for size in 900500 13000 999; do
    echo resize f $size | change
    [ $(show cat f | tr -d '\0' | wc -l) = $(((size + 1999) / 2000)) ]
  done
  echo remove f | change
  free_counts | cmp - before
}
grow_and_cut '-t ext2' 'seq 0 2 1398'
grow_and_cut '-t ext4' 'seq 1398 -2 0'
grow_and_cut '-t ext4 -O ^metadata_csum' 'seq 0 2 1398')-"},

    {"JoinWrittenExtents", R"-(
make -t ext4 -b 1024 image 4M
head -c 1024 /dev/urandom > block; : > empty
echo put f empty | change
printf 'fallocate f 0 299\nsif f size 307200\n' | edit
echo write f 102300 block | change
{ head -c 102300 /dev/zero; cat block; head -c 203876 /dev/zero; } > expected
show cat f | cmp - expected
seq 0 299 | shuf --random-source=/bin/sh | sed 's/.*/echo write f $((&*1024)) block/' | sh | change
[ $(show ex f | wc -l) -lt 12 ])-"},

    // Groups that nobody has written to have no bitmaps yet.
    {"TakeUntouchedGroups", R"-(
head -c 24M /dev/zero | tr '\0' x > file
for options in '' '-O ^flex_bg' '-G 1' '-O ^metadata_csum,uninit_bg' '-O sparse_super2' \
               '-O ^resize_inode,meta_bg'; do
  make -t ext4 -b 1024 -g 1024 -J size=1 $options image 48M
  [ $(dumpe2fs image 2> log | grep -c BLOCK_UNINIT) -gt 20 ]
  { echo put f file; seq -f 'mkdir d%g' 300; } | change
  show cat f | cmp - file
done)-"},

    // With an index of one block, and of two levels.
    {"ChangeIndexedDirectories", R"-(
echo x > x
for options in '-t ext3' '-t ext4'; do
  for count in 50 900; do
    rm -rf tree; mkdir -p tree/d tree/other; touch $(seq -f tree/d/%0150g $count)
    make $options -b 1024 -d tree image 8M
    e2fsck -fyD image > log 2>&1 || [ $? = 1 ]
    cp image indexed
    name=$(printf %0149d 0)
    echo "remove d/${name}5
rename d/${name}7 other/moved
rename d other/d" | change
    show htree other/d | grep -q 'Root node'
    show ls -p other/d | grep -c '/0' > log
    echo "remove other/d/${name}6" | change  # found by its hash

    cp indexed image
    echo "put d/new x" | change
    echo "remove d/new
rename d/${name}8 d/again
remove d/${name}9" | change
    [ $(volume list image d | wc -l) = $((count - 1)) ]
  done
done)-"},

    // Two files share a block of attributes, and a third one takes its place then.
    {"FreeSharedAttributes", R"-(
mkdir tree; echo x | tee tree/a tree/b > tree/c; head -c 700 /dev/urandom > value
for options in '-t ext2' '-t ext4' '-t ext4 -O ^metadata_csum'; do
  make $options -b 1024 -d tree image 4M
  free_counts > before
  echo 'ea_set -f value a user.large' | edit
  block=$(show stat a | sed -n 's/.*File ACL: \([0-9]*\).*/\1/p')
  printf "sif b file_acl $block\nsif b blocks 4\n" | edit
  e2fsck -fy image > log 2>&1 || [ $? = 1 ]
  echo remove a | change
  show ea_list b | grep -q 'user.large (700)'
  printf 'remove b\nput a tree/a\nput b tree/b' | change
  free_counts | cmp - before
done)-"},

    {"WriteOnceForManyDirectories", R"-(
make -t ext4 -b 1024 image 4M
for i in $(seq 100); do printf 'mkdir\ta\nrmdir\ta\n'; done > steps
volume change --count image < steps 2> log
[ $(sed -n 's/requests \([0-9]*\).*/\1/p' log) -lt 100 ]
check)-"},

    // Its system counts anew when it finds the volume marked as in use.
    {"LeaveQuotasToACheck", R"-(
make -t ext4 -b 1024 -O quota image 8M
echo x > x
echo put f x | tr ' ' '\t' | volume change image
dumpe2fs -h image 2> log | grep -q 'state: *not clean'
e2fsck -p image > log 2>&1 || [ $? = 1 ]
check)-"},

    {"ShowAllProperties", R"-(
make -t ext4 -b 1024 image 8M
echo x > x; target=$(printf 'x%.0s' $(seq 60))
echo "put f x
mode f 4711
owner f 70000 80000
time f -1
symlink short ${target#x}
symlink long $target
symlink short elsewhere
put late x
time late 99999999999" | change
show stat f > shown
grep -q 'Mode:  04711' shown; grep -q 'User: 70000   Group: 80000' shown
grep -q 'mtime: 0xffffffff:00000000' shown
show stat late | grep -q 'mtime: 0x7fffffff:.*2446'
show stat short | grep -q 'Fast link dest: "elsewhere"'
show cat long | tr -d '\0' | grep -qx $target)-"},
};

// GoogleTest takes only letters, digits and underscores in such names, and each may occur once,
// which binds Scenario::name.
INSTANTIATE_TEST_SUITE_P(, ExtfsChanges, testing::ValuesIn(kScenarios),
                         [](const auto& info) { return std::string(info.param.name); });

// Above this the kernel refuses to open a file.
struct Limit {
  const char* options;
  // The largest size that Truncate must accept; one byte more has to be refused.
  uint64_t most_bytes;
};

class ExtfsFileSizes : public testing::TestWithParam<Limit> {};

TEST_P(ExtfsFileSizes, StayWithinWhatLinuxOpens) {
  const auto [options, most] = GetParam();
  ExtfsVolume volume(std::string("make image 32M ") + options);
  // The || true is needed because grep ends with 1 when it counts no line, which would look like a
  // failed script. The answer is then "0\n".
  const auto has_mark = [&] {
    return RunScript("cat > image; dumpe2fs -h image 2> log | grep -c large_file || true",
                     volume.disk.bytes) == "1\n";
  };
  // Mounts anew for each size, and both handles are gone on return, so has_mark sees the bytes as
  // they are after closing.
  const auto resize = [&](uint64_t size) {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_file> file(root->Create(u"f", false));
    file->Truncate(size);
    return file->TakeError().Code();
  };
  // 0x7FFFFFFF is the last size that fits a signed 32-bit number. One byte more needs the
  // large_file feature, which the volume was made without, so the driver has to add it.
  EXPECT_EQ(resize(0x7FFFFFFF), 0u);
  EXPECT_FALSE(has_mark());
  EXPECT_EQ(resize(0x80000000), 0u);
  EXPECT_TRUE(has_mark());
  // The refusal must leave the file usable, as the next line sets the size to the limit itself.
  EXPECT_EQ(resize(most + 1), 0x40005u);
  EXPECT_EQ(resize(most), 0u);
  EXPECT_NO_THROW(volume.Check());
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const std::unique_ptr<rio_file> file(root->Open(updating{}, u"f", false));
  // One of the two bytes would still fit below the limit, but the write must fail as a whole.
  file->Seek(most - 1);
  file->Write("xx", 2);
  EXPECT_EQ(file->TakeError().Code(), 0x40005u);
  EXPECT_EQ(file->GetSize(), most) << "nothing was written";
}

// With blocks of 1024 bytes the block map is the bound: 12 + 256 + 256² + 256³ = 16,843,020
// blocks. With 4096 it is the 32-bit count of sectors: 2³² - 1 of them make 536,870,911 whole
// blocks, of which up to 524,801 go to the map, and 536,346,110 are left for data. Extents number
// a file's blocks with 32 bits, so 2³² - 1 blocks of 4096 bytes are the most there.
INSTANTIATE_TEST_SUITE_P(
    , ExtfsFileSizes,
    testing::Values(Limit{"-r 0 -b 1024 -O none", 17'247'252'480},
                    Limit{"-t ext3 -b 1024 -O ^large_file,^resize_inode", 17'247'252'480},
                    Limit{"-t ext3 -b 4096 -O ^large_file,^resize_inode", 2'196'873'666'560},
                    Limit{"-t ext4 -b 4096 -O ^large_file,^resize_inode", 17'592'186'040'320}));

// The script sets both counts to one below the limit with debugfs, as making that many links would
// not fit the small image. So one link more is accepted, and the next one is the case of interest.
TEST(ExtfsLinks, AreCountedAsFarAsTheyCanBe) {
  for (const uint32_t most : {32000, 65000}) {
    const bool ext4 = most == 65000;
    ExtfsVolume volume(std::string("make image 4M -b 1024 -t ") + (ext4 ? "ext4" : "ext3") + R"(
echo x > x
printf 'write x f\nmkdir d\nmkdir d/sub\nmkdir other\n' | edit
printf 'sif f links_count )" +
                       std::to_string(most - 1) + R"(\n' | edit
printf 'sif d links_count )" +
                       std::to_string(most - 1) + R"(\n' | edit)");
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const auto code = [&] { return root->TakeError().Code(); };
    // The name must exist: GetIterator gives null for a missing one, and the count is read without
    // a look at that.
    const auto links = [&](const char16_t* name) {
      return std::unique_ptr<i_dir::iterator>(root->GetIterator(name))->HardLinkCount();
    };
    root->CreateHardLink(u"last", u"f");
    EXPECT_EQ(code(), 0u);
    root->CreateHardLink(u"one more", u"f");
    EXPECT_EQ(code(), 0x4000Au);
    EXPECT_EQ(links(u"f"), most);

    // Each subdirectory links to its parent by its "..", so this brings d from most - 1 to most.
    root->CreateDir(u"d/last");
    EXPECT_EQ(code(), 0u);
    EXPECT_EQ(links(u"d"), most);
    // The ".." of sub leads to d before and after, so a full count must not stand in the way.
    root->Rename(u"d/sub", u"d/renamed");
    EXPECT_EQ(code(), 0u) << "it takes no further link";
    root->CreateDir(u"d/one more");
    EXPECT_EQ(code(), ext4 ? 0u : 0x4000Au);
    // Moving a directory in from elsewhere does add a link, and so meets the same limit as
    // creating one.
    root->Rename(u"other", u"d/other");
    EXPECT_EQ(code(), ext4 ? 0u : 0x4000Au);
    // Beyond its limit ext4 no longer counts the links of a directory, and the driver shows this
    // as 65535. On ext3 both attempts failed and the count is unchanged.
    EXPECT_EQ(links(u"d"), ext4 ? 65535 : most);
  }
}

// A directory whose count is too low doesn't vanish with one below it.
TEST(ExtfsLinks, OfADirectoryNeverEnd) {
  // With sub in it, d should have 3 links: its name, its "." and the ".." of sub. It is set to 2,
  // so plain subtraction would leave 1, less than an empty directory has.
  ExtfsVolume volume(R"(
make image 4M -b 1024 -t ext4
printf 'mkdir d\nmkdir d/sub\nsif d links_count 2\n' | edit)");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  root->RemoveDir(u"d/sub");
  EXPECT_EQ(root->TakeError().Code(), 0u);
  EXPECT_EQ(std::unique_ptr<i_dir::iterator>(root->GetIterator(u"d"))->HardLinkCount(), 2u);
}

// Changes one file both through its stream and directly through its inode, and keeps in expected_
// what it should contain. A test calls Open first, then Write and Free in any order, and
// CloseAndCompare last.
class ExtfsMaps : public testing::TestWithParam<const char*> {
 protected:
  // Has to agree with the -b 1024 of volume_, as all offsets are worked out from it.
  static constexpr uint32_t kBlock = 1024;

  // For changes that no stream asks for.
  void Open() {
    driver_ = volume_.MountDriver();
    root_ = driver_->OpenRootDirectory();
    // Needed here because Free, Allocate and MapBlocks are called on the inode itself, without a
    // stream in between.
    driver_->BeginChange();
    file_.reset(root_->Create(u"f", false));
    const std::unique_ptr<i_dir::iterator> entry(root_->GetIterator(u"f"));
    inode_ = driver_->OpenInode(entry->InodeId());
  }
  // A failed ASSERT leaves only this method, and the test goes on, but with expected_ untouched.
  void Write(uint64_t block, const std::string& data) {
    file_->Seek(block * kBlock);
    file_->Write(data.data(), uint32_t(data.size()));
    ASSERT_EQ(file_->TakeError().Code(), 0u);
    if (expected_.size() < block * kBlock + data.size()) {
      // Fills up with zero bytes, which is how a hole between the old end and the new data must
      // read.
      expected_.resize(block * kBlock + data.size());
    }
    expected_.replace(block * kBlock, data.size(), data);
  }
  void Free(uint64_t first, uint64_t count) {
    inode_->Free(first, count);
    // The range must lie within what was written: replace throws when it starts behind the end,
    // and would lengthen the string when it only ends there. A count of 0 changes nothing.
    expected_.replace(first * kBlock, count * kBlock, count * kBlock, 0);
  }
  void CloseAndCompare() {
    // What depends on the driver goes first and the driver last, and only then are the bytes of
    // the disk read.
    inode_.reset();
    file_.reset();
    root_.reset();
    driver_.reset();
    // Compared inside EXPECT_TRUE, so that a mismatch doesn't print hundreds of kilobytes.
    EXPECT_TRUE(RunScript("cat > image; check; show cat f", volume_.disk.bytes) == expected_);
  }

  // Declared before all that works on it and so destroyed after it, also in a test that ends
  // without CloseAndCompare.
  ExtfsVolume volume_{std::string("make -b 1024 -t ") + GetParam() + " image 8M"};
  boost::intrusive_ptr<extfs::ExtfsDriver> driver_;
  std::unique_ptr<rio_dir> root_;
  std::unique_ptr<rio_file> file_;
  extfs::InodeRef inode_;
  std::string expected_;
};

TEST_P(ExtfsMaps, GetHolesInTheMiddle) {
  Open();
  Write(0, std::string(900 * kBlock, 'x'));
  const uint64_t before = inode_->GetBlockCount();
  // Crosses from the 12 blocks that the inode of an ext2 file lists itself into those of its first
  // indirect block.
  Free(5, 15);
  Free(100, 500);  // a whole indirect block, and parts of others
  Free(700, 1);
  // 15 + 500 + 1 blocks of data are freed. The count may fall further, as an indirect block that
  // maps nothing any more goes too.
  EXPECT_LE(inode_->GetBlockCount(), before - 516);
  CloseAndCompare();
}

TEST_P(ExtfsMaps, TakeBlocksThatReadAsZeros) {
  Open();
  Write(0, std::string(50 * kBlock, 'x'));
  Free(10, 20);
  // Lies inside the hole of blocks 10 to 29. expected_ isn't told, so blocks 15 to 19 must go on
  // reading as zeros whatever the disk holds there.
  extfs::AllocatedBlocks taken = inode_->Allocate(15, 5);
  if (inode_->Record().flags & extfs::kHasExtents) {
    inode_->MapBlocks(15, taken, false);
    Write(17, "written");
  } else {
    // A block map can't mark a block as unwritten, so mapping it would show old data. The blocks
    // are then still in taken, which is emptied at once, before CloseAndCompare lets go of the
    // driver.
    EXPECT_THROW(inode_->MapBlocks(15, taken, false), Common::Error);
    { const extfs::AllocatedBlocks freed = std::move(taken); }
  }
  CloseAndCompare();
}

TEST_P(ExtfsMaps, KeepFullLeavesWhenAFileGrows) {
  Open();
  for (uint64_t i = 0; i < 83; ++i) Write(2 * i, "x");
  // The 84th extent after 83 single blocks, which fills a leaf: (1024 - 12) / 12 = 84.
  Write(200, std::string(3 * kBlock, 'y'));
  const uint64_t full = inode_->GetBlockCount();
  // Freeing nothing must not split the extent.
  Free(201, 0);
  Free(201, 1);  // an extent more than the leaf can hold
  const bool has_extents = inode_->Record().flags & extfs::kHasExtents;
  // One block of data is gone. With extents the second leaf costs one block, so the count stays
  // the same; in a block map nothing is added.
  EXPECT_EQ(inode_->GetBlockCount(), full - !has_extents);
  // None of these blocks touch, so each needs its own extent. Full leaves take 10 for the 800,
  // while leaves split in halves would take about 19 and break the bound below.
  for (uint64_t i = 0; i < 800; ++i) Write(300 + 2 * i, "z");
  // 84 extents a leaf, or 256 blocks.
  EXPECT_LE(inode_->GetBlockCount(), full + 800 + 11);
  CloseAndCompare();
}

// The size tells what was written.
TEST_P(ExtfsMaps, StayWhenTheDiskIsFull) {
  Open();
  Write(0, "x");
  const std::unique_ptr<rio_file> all(root_->Create(u"all", false));
  const std::string data(kBlock, 'x');
  while (!all->HasError()) all->Write(data.data(), kBlock);
  EXPECT_EQ(all->TakeError().Code(), Common::kDiskFull.code);
  // Far behind the only block that the file has, so the write needs a new one and none is left.
  file_->Seek(100 * kBlock);
  file_->Write(data.data(), kBlock);
  EXPECT_EQ(file_->TakeError().Code(), Common::kDiskFull.code);
  EXPECT_EQ(file_->GetSize(), 1u);
}

INSTANTIATE_TEST_SUITE_P(, ExtfsMaps, testing::Values("ext2", "ext4"));

}  // namespace
