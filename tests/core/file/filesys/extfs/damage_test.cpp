#include <gtest/gtest.h>

#include "core/common/file_errors.h"
#include "core/file/filesys/extfs/directory_block.h"
#include "tests/core/file/filesys/extfs/extfs_volume.h"

// On a damaged volume one block can be two things. A change of the one alters the other, which may
// have been checked just before.

namespace {

using namespace extfs;

constexpr uint32_t kBlock = 1024;
constexpr uint32_t kPerLeaf = (kBlock - sizeof(ExtentHeader)) / sizeof(Extent);
constexpr uint32_t kLeaves = 5;  // more than an inode can lead to without a node between them
constexpr uint32_t kFileEnd = 2 * kLeaves * kPerLeaf;  // in blocks, of which every second is a hole

struct IndexNode {
  ExtentHeader header;
  ExtentIndex leaves[kLeaves];
};

InodeRef Find(ExtfsDriver& driver, const char16_t* name) {
  return driver.OpenInode(driver.OpenDirById(0)->GetIterator(name)->InodeId());
}

uint32_t FindIndexNode(ExtfsDriver& driver) {
  return Find(driver, u"file")->Record().block_area[4];  // where the root's only entry leads
}

// All leaves of the file's tree are full. So is the only block of the folder, and its last 12 bytes
// are the entry "last".
ExtfsVolume MakeVolume() {
  ExtfsVolume volume(R"(
mkdir -p tree/folder; (cd tree/folder; touch $(seq 100 180) between last)
make -t ext4 -b 1024 -g 1024 -I 128 -N 384 -O ^has_journal,^metadata_csum,uninit_bg \
     -d tree image 3M)");
  const auto driver = volume.MountDriver();
  driver->BeginChange();
  const FilePtr file = driver->OpenDirById(0)->Create(u"file");
  for (uint32_t block = 0; block < kFileEnd; block += 2) {
    uint32_t done = 0;
    file->Write("x", block * kBlock, 1, &done);
  }
  return volume;
}

// Takes what is left of the first group for the data, and only then a block for a new leaf.
void Append(ExtfsDriver& driver) {
  const std::string data(500 * kBlock, 'x');
  uint32_t done = 0;
  driver.OpenDirById(0)->Open(u"file")->Write(data.data(), kFileEnd * kBlock, uint32_t(data.size()),
                                              &done);
}

void CutBehindFirstLeaf(ExtfsDriver& driver) {
  driver.OpenDirById(0)->Open(u"file")->Truncate(2 * kPerLeaf * kBlock);
}

// Makes a pipe, and opens so many other inodes that the next one takes the pipe's place in memory.
// Only then the table gets it.
void CreatePipe(ExtfsDriver& driver, uint32_t user, uint32_t group) {
  driver.OpenDirById(0)->CreateDeviceNode(u"pipe", kFifo, 0600, 0, 0);
  const InodeRef pipe = Find(driver, u"pipe");
  pipe->SetOwner(user, group);
  for (uint32_t i = 0; i < 40; ++i) driver.OpenInode(driver.ReservedInodes() + i);
}

void RenameLast(ExtfsDriver& driver) {
  const auto folder = driver.OpenDirById(Find(driver, u"folder")->Index());
  CreatePipe(driver, RecordSize(kLongestName) << 16, 0);
  folder->Rename(u"last", folder.get(), std::u16string(kLongestName, u'x'));
}

void RemoveLast(ExtfsDriver& driver) {
  const auto folder = driver.OpenDirById(Find(driver, u"folder")->Index());
  CreatePipe(driver, 0, kLongestName << 16);
  folder->Remove(u"last");
}

// The next new inode gets the end of the folder's block. The high halves of its owner and group lie
// where the entry "last" has its length and that of its name.
void LayInodesOverFolder(ExtfsDriver& driver) {
  ExtfsInodeAllocator& inodes = driver.GetInodeAllocator();
  const uint32_t before = driver.Super().inodes_per_group + kBlock / driver.InodeSize() - 2;
  while (inodes.Allocate() != before) continue;
  inodes.UseTable(before);  // or the next one would clear the block
  driver.SetGroupDescriptor(1).inode_table = uint32_t(Find(driver, u"folder")->Lookup(0).block);
}

struct Damage {
  const char* what;
  void (*damage)(ExtfsDriver& driver);
  void (*change)(ExtfsDriver& driver);
};

constexpr Damage kDamages[] = {
    {"the last leaf of a file counts as free, and its first block, which new data take",
     [](ExtfsDriver& driver) {
       const auto node = driver.GetBlockBuffer(FindIndexNode(driver));
       driver.GetBlockAllocator().Free(Find(driver, u"file")->Lookup(0).block, 1);
       driver.GetBlockAllocator().Free(node.At<IndexNode>(0).leaves[kLeaves - 1].block, 1);
     },
     Append},
    {"the index node of a file is the block bitmap of a group",
     [](ExtfsDriver& driver) { driver.SetGroupDescriptor(1).block_bitmap = FindIndexNode(driver); },
     Append},
    {"all entries of an index node lead to one leaf",
     [](ExtfsDriver& driver) {
       auto node = driver.GetBlockBuffer(FindIndexNode(driver));
       auto& leaves = node.Change<IndexNode>(0).leaves;
       for (ExtentIndex& entry : leaves) entry.block = leaves[0].block;
     },
     CutBehindFirstLeaf},
    {"a folder is an inode table, and an entry seems to have room for a longer name",
     LayInodesOverFolder, RenameLast},
    {"a folder is an inode table, and a name seems to go on behind the block", LayInodesOverFolder,
     RemoveLast},
};

TEST(ExtfsDamage, EndsChangesThatWouldSpreadIt) {
  const ExtfsVolume sound = MakeVolume();
  const auto run = [](ExtfsVolume& volume, void (*step)(ExtfsDriver&)) {
    const auto driver = volume.MountDriver();
    const Common::Error error = driver->Run([&] {
      driver->BeginChange();
      step(*driver);
    });
    return error.Code();
  };
  for (const Damage& row : kDamages) {
    SCOPED_TRACE(row.what);
    ExtfsVolume volume = sound;
    EXPECT_EQ(run(volume, row.change), 0u);
    volume = sound;
    EXPECT_EQ(run(volume, row.damage), 0u);
    EXPECT_EQ(run(volume, row.change), Common::kFileCorrupted.code);
  }
}

}  // namespace
