#include <gtest/gtest.h>

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/identifier.h"
#include "tests/core/file/filesys/xfs/xfs_volume.h"

namespace {

constexpr uint32_t kNoFile = 0x40007, kCorrupted = 0x4000D, kUnsupported = 0x4000E,
                   kMissing = 0x40011, kReadOnly = 0x4000C;

struct Case {
  const char* script;
  uint32_t code;
};

void PrintTo(const Case& row, std::ostream* out) {
  *out << row.script;
}

class RefusedXFSVolume : public testing::TestWithParam<Case> {};

TEST_P(RefusedXFSVolume, TellsWhy) {
  uint32_t code = 0;
  try {
    XFSVolume(std::string("mkdir tree\n") + GetParam().script);
  } catch (const Common::Error& error) {
    code = error.Code();
  }
  EXPECT_EQ(code, GetParam().code);
}

#define OLD "make 16M -m crc=0; "

constexpr Case kRefused[] = {
    {"make 16M", 0},
    {"make 16M; poke 0 Y", kCorrupted},                  // magic
    {"make 16M; poke 108 X", kCorrupted},                // name, so the checksum
    {"make 16M -s size=4096; poke 4000 X", kCorrupted},  // behind the first disk block
    {"make 16M; edit 'sb 0' features_incompat 0x1b", kUnsupported},
    {OLD, 0},
    {OLD "poke 101 '\\243'", kUnsupported},      // version
    {OLD "poke 100 '\\226'", kUnsupported},      // without the second directories
    {OLD "poke 100 '\\266'", kUnsupported},      // shared
    {OLD "poke 202 '\\1'", kUnsupported},        // more features
    {OLD "poke 120 '\\40'", kCorrupted},         // log of the block size
    {OLD "poke 122 '\\17'", kCorrupted},         // of the inode size
    {OLD "poke 124 '\\377'", kCorrupted},        // of a group's blocks
    {OLD "poke 124 '\\4'", kCorrupted},          // less than they are
    {OLD "poke 192 '\\24'", kCorrupted},         // a directory block of 4 GiB
    {OLD "poke 88 '\\0\\0\\0\\0'", kCorrupted},  // groups
    {OLD "poke 8 '\\1'", kCorrupted},            // blocks
    {OLD "truncate -s 15M image", kCorrupted},
};

INSTANTIATE_TEST_SUITE_P(, RefusedXFSVolume, testing::ValuesIn(kRefused));

class DamagedXFSVolume : public testing::TestWithParam<Case> {};

// All rows damage what it takes to read the file "victim".
TEST_P(DamagedXFSVolume, TellsWhy) {
  XFSVolume volume(std::string("mkdir tree; seq 2000 > tree/victim\n") + GetParam().script);
  EXPECT_EQ(volume.Read(u"victim"), GetParam().code);
}

// A root directory with a block, and no checksums.
#define BLOCK "touch $(seq -f tree/%030g 20); make 16M -m crc=0; "
#define ENTRY "$(grep -abo victim image | head -1 | sed 's/:.*/-9/')"
#define SUMS "touch $(seq -f tree/%030g 20); make 16M; "

constexpr Case kDamaged[] = {
    {"make 16M", 0},
    {"make 16M; edit 'path /victim' core.realtime 1", kUnsupported},
    {"make 16M; edit 'path /victim' core.format 1", kCorrupted},
    {"make 16M; edit 'path /victim' core.mode 040644", kNoFile},
    {"make 16M; edit 'path /victim' v3.inumber 5", kCorrupted},
    {"make 16M; edit 'path /victim' core.forkoff 250", kCorrupted},
    {"make 16M; edit 'path /victim' core.nblocks 0", kCorrupted},
    {"make 16M; edit 'path /victim' u3.bmx[0].startblock 0", kCorrupted},
    {"make 16M; edit 'path /victim' u3.bmx[0].startblock 0x3ffffff", kCorrupted},
    {"make 16M; edit 'path /victim' u3.bmx[0].blockcount 0x1fffff", kCorrupted},
    {"make 16M; edit 'path /' u3.sfdir3.list[0].namelen 200", kCorrupted},

    {BLOCK, 0},
    {BLOCK "poke " ENTRY "+8 '\\377'", kCorrupted},            // name past the block
    {BLOCK "poke " ENTRY "+8 '\\0'", kCorrupted},              // no name
    {BLOCK "poke " ENTRY "+9 '/'", kCorrupted},                // a separator in it
    {BLOCK "poke " ENTRY "+9 X", kMissing},                    // another name
    {BLOCK "poke " ENTRY " '\\377\\377\\0\\0'", kCorrupted},   // a free span without a length
    {BLOCK "poke " ENTRY " '\\377\\377\\0\\14'", kCorrupted},  // or with one that can't be
    {BLOCK "poke " ENTRY " '\\377\\377\\0\\30'", kMissing},    // a proper one
    {SUMS, 0},
    {SUMS "poke " ENTRY "+9 X", kCorrupted},
    {SUMS "edit 'path /\\ndblock 0' bhdr.hdr.owner 5", kCorrupted},
    {SUMS "edit 'path /\\ndblock 0' bhdr.hdr.bno 8", kCorrupted},
    {SUMS "edit 'path /\\ndblock 0' btail.count 0xffffffff", kCorrupted},
};

INSTANTIATE_TEST_SUITE_P(, DamagedXFSVolume, testing::ValuesIn(kDamaged));

// The directory's extents lie in one leaf. It may have others beside it, but not itself.
TEST(XFSDriver, EndsChainsOfExtents) {
  const std::string make = R"(
mkdir tree; seq 2000 > tree/victim; touch $(seq -f tree/%030g 3000)
make 16M -b size=1024
leaf="fsblock $(xfs_db -c 'path /' -c 'print u3.bmbt.ptrs[1]' image | sed 's/.*= //')
type bmapbtd"
)";
  EXPECT_EQ(XFSVolume(make).Read(u"missing"), kMissing);
  XFSVolume loop(make + R"(
edit "$leaf" rightsib $(echo "$leaf" | sed -n 's/fsblock //p')
edit "$leaf" numrecs 1)");
  EXPECT_EQ(loop.Read(u"missing"), kCorrupted);
  EXPECT_EQ(XFSVolume(make + "edit \"$leaf\" level 1").Read(u"victim"), kCorrupted);
}

TEST(XFSDriver, RefusesChanges) {
  XFSVolume volume("mkdir tree; echo x > tree/file; make 16M");
  const std::string before = volume.disk.bytes;
  volume.root->CreateDir(u"folder");
  EXPECT_EQ(volume.root->TakeError().Code(), kReadOnly);
  volume.root->Remove(u"file");
  EXPECT_EQ(volume.root->TakeError().Code(), kReadOnly);
  EXPECT_FALSE(std::unique_ptr<rio_file>(volume.root->Create(u"file", false)));
  EXPECT_EQ(volume.root->TakeError().Code(), kReadOnly);
  EXPECT_TRUE(volume.disk.bytes == before);
}

TEST(XFSDriver, AsksTheDiskForNoMoreThanItNeeds) {
  XFSVolume volume("mkdir tree; touch $(seq -f tree/%030g 20); seq 300000 > tree/kernel; make 16M");
  // The root's inode and its only block.
  volume.disk.requests.clear();
  const std::unique_ptr<i_dir::iterator> entry(volume.root->GetIterator());
  for (; !entry->HasError(); entry->Next()) entry->FileType();
  EXPECT_EQ(volume.disk.requests.size(), 2u);

  // Its inode lies beside the root's. The contents come in one piece.
  const std::unique_ptr<ri_file> file(volume.root->Open(u"kernel", true));
  ASSERT_TRUE(file);
  volume.disk.requests.clear();
  constexpr uint32_t kCount = 1 << 20;
  const auto memory = FileSystemBufferHolder::NewBuffer(kCount, 4096);
  file->Read(memory->data, kCount);
  ASSERT_EQ(volume.disk.requests.size(), 1u);
  EXPECT_EQ(volume.disk.requests[0].block_count, kCount / 512);
}

TEST(XFSDriver, TellsWhereAFileLies) {
  XFSVolume volume(R"(
mkdir tree; seq 2000 > tree/file
make 16M
edit 'path /file' core.size 100000)");
  const Common::Error error = volume.driver->Run([&] {
    FileSystemDriver::DirectoryObject& root = *volume.driver->LookupDirectory(u"/");
    const auto entry = root.GetIterator(u"file");
    // By the inode's number, or by the name alone.
    const FilePtr file = root.Open(*entry->GetIdentifier());
    EXPECT_EQ(root.Open(the_identifier(u"file", nullptr, 0)), file);
    uint64_t block = 0, count = 0;
    file->GetPhysLocation(512, &block, &count);
    EXPECT_EQ(block, entry->StartSector() + 1);
    EXPECT_EQ(count, 3 * 8 - 1u);
    EXPECT_EQ(volume.disk.bytes.substr(block * 512, 8), "156\n157\n") << "what the file has there";
    file->GetPhysLocation(3 * 4096, &block, &count);
    EXPECT_EQ(block, kHole);
    EXPECT_EQ(count, (25 - 3) * 8u);
    const auto map = file->GetAllocationMap(5, UINT64_MAX);
    const auto* numbers = reinterpret_cast<const uint64_t*>(map.get());
    EXPECT_EQ(std::vector(numbers, numbers + 3), (std::vector<uint64_t>{1, 5, 3 * 4096 - 5}));
    EXPECT_THROW(file->GetPhysLocation(100, &block, &count), Common::Error);
  });
  EXPECT_EQ(error.Code(), 0u);
}

}  // namespace
