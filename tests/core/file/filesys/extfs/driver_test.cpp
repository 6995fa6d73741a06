/*
 * Makes ext2, ext3 and ext4 images with shell scripts, mounts them from memory and looks at what
 * the driver reads or refuses. Most damage is done by scripts that overwrite single bytes or inode
 * fields, and tables pair each script with the error code it must lead to. A Volume joins disk,
 * driver and root directory, and its Read turns opening and reading a file into one code. Other
 * tests count the requests that reach the disk, or make one of them fail. Only the codes, the
 * contents and the requests are judged, not how the driver comes to them.
 */
#include "core/file/filesys/extfs/driver.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/framework/file_reference.h"
#include "tests/simulated/command.h"
#include "tests/simulated/disk.h"

namespace {

using Simulated::MemoryDisk;

// For the scripts that make a volume, and damage it.
constexpr char kFunctions[] = R"(set -e
make() { mke2fs -q -F $* -d tree image 8M > log 2>&1; }
edit() { debugfs -w -f - image > log 2>&1; }
index() { e2fsck -fyD image > log 2>&1 || [ $? = 1 ]; }
poke() { printf $2 | dd of=image bs=1 seek=$(($1)) conv=notrunc status=none; }  # offset, bytes
entry() { grep -abo $1 image | head -1 | sed 's/:.*/-8/'; }                     # of a name
block() { echo "$(debugfs -R "bmap $1 0" image 2> log)*1024"; }                 # of a file's data
inode() { debugfs -R "imap $1" image 2> log | sed -n 's/.*block \(.*\), offset /\1*1024+/p'; }
mkdir -p tree/folder
seq 2000 > tree/file
echo x > tree/folder/below
ln -s file tree/link
)";

// The output of the whole script is the image, so nothing before the final cat may print; the
// helpers send theirs to log files. Files must be put into tree before make is called, which
// copies it into the volume.
std::string MakeVolume(const std::string& script) {
  return Simulated::RunCommand(kFunctions + script + "\ncat image", "");
}

// A mounted image. The constructor lets the driver's exceptions through, which is what Mount
// relies on.
struct Volume {
  explicit Volume(const std::string& script, const uint8_t* filter = nullptr, uint32_t bits = 0)
      : disk(MakeVolume(script)),
        driver(new extfs::ExtfsDriver(&disk, 0, disk.GetLastBlock() + 1, 0, filter, bits)),
        root(driver->OpenRootDirectory()) {}

  // What opening a file and reading it to its end comes to.
  uint32_t Read(const char16_t* path) {
    // A failed Open gives null and leaves its error with the directory, while an error in reading
    // stays with the file. So the code is fetched from one or the other, and is 0 when all went
    // well.
    const std::unique_ptr<ri_file> file(root->Open(path, true));
    if (!file) return root->TakeError().Code();
    contents.resize(file->GetSize());
    file->Read(contents.data(), uint32_t(contents.size()));
    return file->TakeError().Code();
  }

  // The driver holds the address of disk, and root comes from the driver. The order of these
  // members builds them in that order and destroys them the other way round.
  MemoryDisk disk;
  boost::intrusive_ptr<extfs::ExtfsDriver> driver;
  std::unique_ptr<rio_dir> root;
  std::string contents;
};

// Turns the exception of a refused volume into a value, so that rows which must mount and rows
// which must not are compared alike.
Common::Error Mount(const std::string& script) {
  try {
    Volume volume(script);
    return Common::NoError;
  } catch (const Common::Error& error) {
    return error;
  }
}

// A script that follows the common functions, and the code to expect; 0 stands for success.
struct Case {
  const char* script;
  uint32_t code;
};

// GoogleTest finds this by the type's namespace and prints the script with a failure, as the rows
// have no names.
void PrintTo(const Case& row, std::ostream* out) {
  *out << row.script;
}

// 0x40007 is also what opening a link or a directory as a file gives, so the rows use kNoDirectory
// for more than its name says.
constexpr uint32_t kNoDirectory = 0x40007, kCorrupted = 0x4000D, kUnsupported = 0x4000E;

class RefusedExtfsVolume : public testing::TestWithParam<Case> {};

// Only mounting is tried here. Damage that shows when a file is read belongs to kDamaged.
TEST_P(RefusedExtfsVolume, TellsWhy) {
  EXPECT_EQ(Mount(GetParam().script).Code(), GetParam().code);
}

// The superblock starts at byte 1024 and its numbers are little-endian, so a poke at 0x07 sets the
// top byte of the block count at 0x04: '\377' claims at least 0xFF000000 blocks on an image of 8
// MiB. With blocks of 1024 bytes the group descriptors start at 2048. The same poke there is
// noticed by either kind of checksum and passes without one, which the last row shows. Rows with 0
// prove that the other codes come from the damage.
constexpr Case kRefused[] = {
    {"make -t ext2", 0},
    {"make -t ext4 -O bigalloc", kUnsupported},
    {"make -t ext4 -O inline_data", kUnsupported},
    {"make -t ext4 -O encrypt", kUnsupported},
    {"make -t ext4 -O casefold", kUnsupported},
    {"make -t ext4 -O ea_inode", kUnsupported},
    {"make -t ext4 -O large_dir", kUnsupported},
    {"make -t ext2; poke 1024+0x38 X", kCorrupted},                           // magic
    {"make -t ext2; poke 1024+0x4C '\\2'", kUnsupported},                     // revision
    {"make -t ext2; poke 1024+0x48 '\\1'", kUnsupported},                     // system
    {"make -t ext2 -b 1024; poke 1024+0x14 '\\0'", kUnsupported},             // first block
    {"make -t ext2; poke 1024+0x18 '\\7\\0\\0\\0\\7'", kCorrupted},           // block size
    {"make -t ext2; poke 1024+0x1C '\\5'", kUnsupported},                     // cluster size
    {"make -t ext2; poke 1024+0x07 '\\377'", kCorrupted},                     // blocks
    {"make -t ext2; poke 1024+0x20 '\\0\\0\\0\\0\\0\\0\\0\\0'", kCorrupted},  // blocks in a group
    {"make -t ext2; poke 1024+0x28 '\\0\\0\\0\\0'", kCorrupted},              // inodes in a group
    {"make -t ext2; poke 1024+0x58 '\\0\\0'", kCorrupted},                    // inode size
    {"make -t ext2; poke 1024+0x0F '\\1'", kCorrupted},                       // free blocks
    {"make -t ext4; poke 1024+0x78 X", kCorrupted},         // name, so the checksum
    {"make -t ext4; poke 1024+0x175 '\\2'", kUnsupported},  // kind of checksums
    {"make -t ext4 -b 1024; poke 2048+12 X", kCorrupted},   // group's free blocks
    {"make -t ext4 -b 1024 -O ^metadata_csum,uninit_bg; poke 2048+12 X", kCorrupted},
    {"make -t ext4 -b 1024 -O ^metadata_csum; poke 2048+12 X", 0},
};

INSTANTIATE_TEST_SUITE_P(, RefusedExtfsVolume, testing::ValuesIn(kRefused));

class DamagedExtfsVolume : public testing::TestWithParam<Case> {};

// All rows damage what it takes to read the file "victim".
TEST_P(DamagedExtfsVolume, TellsWhy) {
  // The copy is made before the row's script, as that one calls make and damages the image
  // afterwards.
  Volume volume(std::string("cp tree/file tree/victim\n") + GetParam().script);
  // A listing reads an index as plain entries, which must spare it no check later.
  std::unique_ptr<i_dir::iterator>(volume.root->GetIterator());
  // The listing may already have met the damage. Its error is dropped, or Read could return it in
  // place of its own.
  volume.root->TakeError();
  EXPECT_EQ(volume.Read(u"victim"), GetParam().code);
}

// Without checksums, so that a damaged field reaches the check of its meaning and isn't caught
// earlier by a wrong sum.
#define PLAIN "make -t ext4 -b 1024 -O ^metadata_csum; "
// With ext4's usual checksums, for bytes that no other check would look at.
#define SUMS "make -t ext4 -b 1024; "
// An entry with a name of 30 characters takes 40 bytes, so 90 of them need 3600 and can't fit one
// block of 1024. Only a directory of several blocks gets an index, which e2fsck then builds.
#define INDEXED "touch $(seq -f tree/%030g 90); make -t ext4 -b 1024 -O ^metadata_csum; index; "
#define INDEXED_SUMS "touch $(seq -f tree/%030g 90); make -t ext4 -b 1024; index; "

// An entry holds its inode at 0, its length at 4, the length of its name at 6, its type at 7 and
// the name from 8 on. "victim" needs 8 + 6 bytes, so a length of '\14', which is 12, is too short;
// '\20' in the upper byte makes it 4096 or more, beyond the block of 1024. In block[0] of the
// inode the low half is the mark 0xF30A and the high half the number of extents: 0x1F30B spoils
// the mark, and 0x5F30A claims 5 where an inode has room for 4.
constexpr Case kDamaged[] = {
    {PLAIN, 0},
    {PLAIN "poke $(entry victim)+4 '\\0\\0'", kCorrupted},          // no length
    {PLAIN "poke $(entry victim)+4 '\\14\\0'", kCorrupted},         // shorter than the name
    {PLAIN "poke $(entry victim)+5 '\\20'", kCorrupted},            // past the block
    {PLAIN "poke $(entry victim)+6 '\\0'", kCorrupted},             // no name
    {PLAIN "poke $(entry victim)+9 /", kCorrupted},                 // a separator in it
    {PLAIN "poke $(entry victim)+3 '\\1'", kCorrupted},             // an inode that isn't there
    {PLAIN "poke $(entry victim) '\\0\\0'", 0x40011},               // a free entry
    {PLAIN "poke $(entry victim)+7 '\\2'", kNoDirectory},           // a directory by its type
    {PLAIN "echo sif victim links_count 0 | edit", 0x40007},        // unlinked
    {PLAIN "echo sif victim mode 040644 | edit", kCorrupted},       // a directory by its inode
    {PLAIN "echo sif victim block[0] 0x1F30B | edit", kCorrupted},  // no extents
    {PLAIN "echo sif victim block[0] 0x5F30A | edit", kCorrupted},  // more than the limit
    {PLAIN "echo sif victim block[1] 5 | edit", kCorrupted},        // more than there is room for
    {PLAIN "echo sif victim block[1] 0x10004 | edit", kCorrupted},  // a data block as a node
    {PLAIN "echo sif victim block[5] 0x2000 | edit", kCorrupted},   // past the volume
    {PLAIN "echo sif victim block[4] 0xFFFF0009 | edit", kCorrupted},  // far past it
    {PLAIN "echo sif victim block[4] 0 | edit", kCorrupted},           // an extent of no blocks
    {PLAIN "echo sif victim block[5] 0 | edit", kCorrupted},           // at the volume's start
    {"make -t ext2 -b 1024; echo sif victim block[2] 0x2000 | edit", kCorrupted},
    {"make -t ext2 -b 1024; echo sif victim flags 0x80000 | edit", kCorrupted},

    {SUMS, 0},
    {SUMS "poke $(inode victim)+15 X", kCorrupted},  // the year of the change time
    {SUMS "poke $(block /)+1000 X", kCorrupted},     // behind the last name

    {INDEXED, 0},
    {INDEXED "poke $(block /)+0x1C '\\0'", kUnsupported},  // hash version
    {INDEXED "poke $(block /)+0x1C '\\3'", kCorrupted},
    {INDEXED "poke $(block /)+0x1D '\\0'", kCorrupted},    // length of the information
    {INDEXED "poke $(block /)+0x1E '\\2'", kUnsupported},  // levels
    {INDEXED "poke $(block /)+0x1E '\\1'", kCorrupted},    // leaves as nodes
    {INDEXED "poke $(block /)+0x20 X", kCorrupted},        // limit
    {INDEXED "poke $(block /)+0x22 '\\0'", kCorrupted},    // count
    {INDEXED "poke $(block /)+0x22 '\\377\\377'", kCorrupted},
    {INDEXED_SUMS, 0},
    {INDEXED_SUMS "poke $(block /)+0x18 X", kCorrupted},  // reserved
    {INDEXED_SUMS "poke $(block /)+0x22 '\\377\\377'", kCorrupted},
};

INSTANTIATE_TEST_SUITE_P(, DamagedExtfsVolume, testing::ValuesIn(kDamaged));

TEST(Extfs, RefusesAJournalWithChanges) {
  // debugfs writes a transaction for block 5000 into the journal and leaves it there. The file of
  // zeros is one block long, to match -b 1024. The semicolon at the end lets a further command
  // follow.
  constexpr char kDirty[] =
      "make -t ext3 -b 1024; head -c 1024 /dev/zero > zeros\n"
      "printf 'jo\\njw -b 5000 zeros\\njc\\n' | edit;";
  const Common::Error error = Mount(kDirty);
  EXPECT_EQ(error.Code(), kCorrupted);
  // The outer code is the same as for other damage; the inner one tells this case apart.
  EXPECT_EQ(error.Inner().Code(), 0x70005u);
  // The index function runs e2fsck, which replays the journal before all else, so the same volume
  // then mounts.
  EXPECT_EQ(Mount(std::string(kDirty) + "index").Code(), 0u) << "checking the volume replays it";
}

TEST(Extfs, OpensFilesOnly) {
  // The old volume doesn't keep types in its entries.
  for (const char* script : {"make -t ext4", "make -r 0 -O none"}) {
    Volume volume(script);
    EXPECT_EQ(volume.Read(u"file"), 0u);
    // The numbers 1 to 2000, a line each: 9 * 2 + 90 * 3 + 900 * 4 + 1001 * 5 = 8893 bytes.
    EXPECT_EQ(volume.contents.size(), 8893u);
    EXPECT_EQ(volume.Read(u"folder/below"), 0u);
    EXPECT_EQ(volume.Read(u"missing"), 0x40011u);
    EXPECT_EQ(volume.Read(u"missing/below"), 0x40011u);
    // The link leads to a regular file, but it isn't followed.
    EXPECT_EQ(volume.Read(u"link"), 0x40007u);
    EXPECT_EQ(volume.Read(u"folder"), 0x40007u);
    // A file in the middle of a path is an error of kind, unlike the missing folder above, which
    // counts as not found.
    EXPECT_EQ(volume.Read(u"file/below"), 0x40007u);
    // Names are compared with regard to case.
    EXPECT_EQ(volume.Read(u"FILE"), 0x40011u);
  }
}

TEST(Extfs, TakesTheFirstInodeForNoDirectory) {
  // Its index is 0, by which the framework means the root.
  Volume volume("make -t ext2; poke $(entry folder) '\\1\\0\\0\\0'");
  // The root has an entry "file" as well. If index 0 were taken for the root here, this path would
  // open it and give 0.
  EXPECT_EQ(volume.Read(u"folder/file"), kCorrupted);
}

// Without the filter nothing could be told from hidden files.
TEST(Extfs, ChangesNothingWhereItMustNot) {
  // 64 bytes of set bits show 512 inodes, so nothing is hidden, and still the mere presence of a
  // filter must forbid changes.
  const std::string all(64, '\377');
  const auto* filter = reinterpret_cast<const uint8_t*>(all.data());
  // Three reasons, one at a time: a read-only feature in the superblock, a filter, and a protected
  // disk. The first needs a volume without metadata_csum, as the poke would otherwise break the
  // superblock's checksum and the mount would fail.
  for (const int why : {1, 2, 3}) {
    Volume volume(
        why == 1 ? "make -t ext4 -O ^metadata_csum; poke 1024+0x65 '\\20'" : "make -t ext4",
        why == 2 ? filter : nullptr, why == 2 ? 512 : 0);
    volume.disk.write_protected = why == 3;
    // Taken after mounting, so the comparison covers what opening, writing, flushing and closing
    // do.
    const std::string before = volume.disk.bytes;
    std::unique_ptr<rio_file> file(volume.root->Open(updating(), u"file", false));
    ASSERT_TRUE(file);
    // The second round shows that the refusal lasts, and isn't used up with the first error.
    for (int again = 0; again < 2; ++again) {
      file->Write("x", 1);
      EXPECT_EQ(file->TakeError().Code(), 0x4000Cu) << why;
    }
    file->Flush();
    EXPECT_EQ(file->TakeError().Code(), 0u) << "nothing is left that couldn't be written";
    // File, root and driver are released in this order before the comparison, because closing
    // could write as well.
    file.reset();
    volume.root.reset();
    volume.driver.reset();
    EXPECT_EQ(volume.disk.bytes, before);
  }
}

// A name in another encoding doesn't survive the way through text.
TEST(Extfs, DirectoriesWithForeignNamesCanBeEntered) {
  // The byte '\351' alone is not valid UTF-8, so the text made of this name can't lead back to it.
  Volume volume(R"-(name=$(printf 'caf\351')
                    mkdir -p "tree/$name"
                    echo 1 > "tree/$name/file"
                    make -t ext4 -d tree)-");
  const std::unique_ptr<i_dir::iterator> entry(volume.root->GetIterator());
  while (entry->FileName()[0] != u'c') entry->Next();
  // Goes by the entry and not by its name, which is why it works here.
  const std::unique_ptr<rio_dir> directory(volume.root->OpenDir(entry.get()));
  EXPECT_TRUE(std::unique_ptr<ri_file>(directory->Open(u"file", false)));
  // A second handle for the same directory must not depend on the name either.
  const std::unique_ptr<rio_dir> same(directory->OpenSelf());
  EXPECT_TRUE(std::unique_ptr<ri_file>(same->Open(u"file", false)));
}

TEST(Extfs, ShowsNoEntryOfHiddenInodes) {
  // The first inode that isn't reserved, 11, is lost+found; the tree follows in some order.
  const uint8_t filter[] = {0b10, 0b100};
  // Bit n belongs to inode n + 1, and a set bit shows it: bit 1 is inode 2, the root, and bit 2 of
  // the second byte is bit 10, so inode 11. The filter ends after 16 bits.
  Volume volume("make -t ext4", filter, 16);
  const std::unique_ptr<i_dir::iterator> entry(volume.root->GetIterator());
  EXPECT_EQ(std::u16string(entry->FileName()), u"lost+found");
  entry->Next();
  // The entries behind lost+found are passed over, so the listing ends here.
  EXPECT_EQ(entry->TakeError().Code(), 0x40002u);
  // Asking for a hidden file by name gives the same answer as for one that doesn't exist.
  EXPECT_EQ(volume.Read(u"file"), 0x40011u);
}

TEST(Extfs, NamesDevicesAndLinks) {
  // The numbers 259 and 60000 don't fit the old form of a device number with 8 bits for each half,
  // and 70000 doesn't fit the 16 bits of the old owner field. So both forms of device numbers and
  // the upper half of the owner are read.
  Volume volume(
      "make -t ext4 -L 0123456789abcdef; "
      "printf 'mknod small b 8 1\\nmknod large c 259 60000\\nsif file uid 70000' | edit");
  const auto entry = [&](const char16_t* name) {
    // The iterator lives only to the end of the calling expression, so the link's target is copied
    // into a string there.
    return std::unique_ptr<i_dir::iterator>(volume.root->GetIterator(name));
  };
  EXPECT_EQ(entry(u"small")->DeviceMajor(), 8u);
  EXPECT_EQ(entry(u"small")->DeviceMinor(), 1u);
  EXPECT_EQ(entry(u"large")->DeviceMajor(), 259u);
  EXPECT_EQ(entry(u"large")->DeviceMinor(), 60000u);
  EXPECT_EQ(std::u16string(entry(u"link")->SymbolicLinkTarget()), u"file");
  EXPECT_EQ(entry(u"file")->SymbolicLinkTarget(), nullptr);
  EXPECT_EQ(entry(u"file")->OwnerID(), 70000u);
  EXPECT_EQ(entry(u"folder")->HardLinkCount(), 2u);
  // A label of 16 characters fills its field in the superblock without a zero at the end, so the
  // buffer needs one place more for it.
  char16_t label[17];
  volume.root->GetVolumeLabel(label, std::size(label));
  EXPECT_EQ(std::u16string(label), u"0123456789abcdef");
}

// The requests that reading a file of 3 MiB takes.
std::vector<uint64_t> ReadSizes(const char* options) {
  Volume volume(std::string("head -c 3M /dev/urandom > tree/big; make ") + options);
  const std::unique_ptr<ri_file> file(volume.root->Open(u"big", true));
  const std::unique_ptr<void, decltype(&free)> buffer(aligned_alloc(4096, 3 << 20), free);
  // Forgets what mounting and finding the file took, so that only the read below is counted.
  volume.disk.requests.clear();
  file->Read(buffer.get(), 3 << 20);
  std::vector<uint64_t> sizes;
  for (const auto& request : volume.disk.requests) sizes.push_back(request.block_count * 512);
  return sizes;
}

TEST(Extfs, ReadsARunInOneRequest) {
  // The 768 blocks lie in one piece, and the extent that says so is in the inode itself, so no
  // block of the map has to be read.
  EXPECT_EQ(ReadSizes("-t ext4 -b 4096"), std::vector<uint64_t>{3 << 20});
  // Twelve blocks, then the block that maps the rest.
  EXPECT_EQ(ReadSizes("-t ext2 -b 4096"),
            (std::vector<uint64_t>{12 * 4096, 4096, (3 << 20) - 12 * 4096}));
}

TEST(Extfs, FindsANameAmongManyByItsHash) {
  // Each entry takes about 44 bytes, so a block of 1024 holds some 23 and the folder needs around
  // 130 blocks. There must be an inode for every file, hence -N 4000.
  Volume volume(
      "touch $(seq -f tree/folder/a-name-that-fills-its-directory-%g 3000); "
      "make -t ext4 -b 1024 -N 4000; index");
  const std::unique_ptr<rio_dir> folder(volume.root->OpenDir(u"folder"));
  EXPECT_EQ(folder->GetIterator(u"missing"), nullptr);
  EXPECT_EQ(folder->TakeError().Code(), 0x40011u);
  // Counted only from here on: the search for the missing name has already been through the index,
  // and what it read may still be in memory.
  volume.disk.requests.clear();
  EXPECT_TRUE(std::unique_ptr<i_dir::iterator>(
      folder->GetIterator(u"a-name-that-fills-its-directory-1234")));
  EXPECT_LE(volume.disk.requests.size(), 2u) << "an index block and a block of entries";
}

TEST(Extfs, TellsWhereAFileLies) {
  // seek=2 leaves the first 8192 bytes as a hole, and two blocks of 4096 bytes of data follow.
  Volume volume(
      "dd if=/dev/urandom of=tree/sparse bs=4k seek=2 count=2 status=none; "
      "make -t ext4 -b 4096");
  const std::unique_ptr<ri_file> file(volume.root->Open(u"sparse", true));

  FileLocationRequest location{{RequestCode("GSEC")}, 0, 0, false};
  file->IOCTL(&location);
  EXPECT_EQ(location.first_block, kHole);
  // The answer covers the whole hole from the current position, in sectors: 8192 / 512 = 16.
  EXPECT_EQ(location.block_count, 16u);
  file->Seek(8192 + 512);
  file->IOCTL(&location);
  // One sector into the data, so 15 of its 16 are left.
  EXPECT_EQ(location.block_count, 15u);
  char data[512];
  file->Read(data, sizeof(data));
  // The place is given in sectors of the disk, so the same bytes must be found there directly. The
  // read starts at the position set above, which the request has not moved.
  EXPECT_EQ(volume.disk.bytes.compare(location.first_block * 512, 512, data, 512), 0);

  // Asks for 10000 bytes from 100 on, that is up to 10100.
  AllocationMapRequest map{{RequestCode("ALCM")}, 100, 10000, nullptr};
  file->IOCTL(&map);
  ASSERT_TRUE(map.map);
  uint64_t numbers[3] = {};
  memcpy(numbers, map.map.get(), sizeof(numbers));
  // The map is a count, then an offset and a length for each run of data. The only run starts at
  // 8192 in the file and is cut off at the end of the request, which leaves 1908 bytes.
  EXPECT_EQ(numbers[0], 1u);
  EXPECT_EQ(numbers[1], 8192u);
  EXPECT_EQ(numbers[2], 10100u - 8192);
}

TEST(Extfs, RecoversFromAReadError) {
  // 90 entries of 48 bytes need more than four blocks of 1024, and there is no index, so a missing
  // name is known to be missing only after all of them have been read.
  Volume volume("touch $(seq -f tree/folder/%040g 90); make -t ext2 -b 1024");
  const std::unique_ptr<rio_dir> folder(volume.root->OpenDir(u"folder"));
  const char16_t* first = u"0000000000000000000000000000000000000001";
  EXPECT_TRUE(std::unique_ptr<i_dir::iterator>(folder->GetIterator(first)));
  // Makes a request fail during the next search, which must report that and not claim that the
  // name is missing.
  volume.disk.Fail(1);
  EXPECT_EQ(folder->GetIterator(u"missing"), nullptr);
  EXPECT_EQ(folder->TakeError().Code(), 0x40001u);
  // The same search again must read what failed before, and only now may say that there is no such
  // name.
  EXPECT_EQ(folder->GetIterator(u"missing"), nullptr);
  EXPECT_EQ(folder->TakeError().Code(), 0x40011u);
}

}  // namespace
