/*
 * Damages XFS volumes in memory and checks that the driver ends with an error at worst, without a
 * crash or an endless search. One test changes random bytes in inodes and metadata blocks, then
 * walks the tree with ReadAll, which puts each entry through AskAll. The other builds one certain
 * loop by hand and expects a certain error.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <random>

#include "core/file/filesys/framework/driver_objects.h"
#include "tests/core/file/filesys/xfs/xfs_volume.h"

namespace {

// Not to its end: a damaged file can be as long as it likes.
void Save(std::unique_ptr<FileSystemDriver::BackupObject> object) {
  for (int pieces = 0; object->kind && pieces < 20; ++pieces) {
    const auto buffer = FileSystemBufferHolder::NewBuffer(object->size, object->alignment);
    EXPECT_LE(object->Read(buffer->data, 0), buffer->allocated);
  }
}

// Whether there's an answer isn't the question here.
void AskAll(XFSDriver& driver, FileSystemDriver::DirectoryObject& directory,
            FileSystemDriver::IteratorObject& entry) {
  // Each question has a Run of its own, so that an error in one doesn't keep the next from being
  // asked.
  driver.Run([&] { entry.SymbolicLinkTarget(); });
  driver.Run([&] { entry.StartSector(); });
  driver.Run([&] { Save(directory.Backup(&entry, 0)); });
  driver.Run([&] {
    const FilePtr file = directory.Open(&entry);
    std::vector<char> bytes(20'000);
    uint32_t done = 0;
    file->Read(bytes.data(), 777, uint32_t(bytes.size()), &done);
    file->GetAllocationMap(0, UINT64_MAX);
    Save(file->Backup(0));
  });
}

// Damage can make a directory lead back to one above it, so levels bounds the descent: from 3 at
// the root, "one" gets 2 and "two" gets 1.
void ReadAll(XFSDriver& driver, uint64_t id, int levels) {
  std::unique_ptr<FileSystemDriver::DirectoryObject> directory;
  std::unique_ptr<FileSystemDriver::IteratorObject> entry;
  driver.Run([&] {
    directory = driver.OpenDirById(id);
    entry = directory->GetIterator();
  });
  bool more = entry != nullptr;
  for (int count = 0; more; ++count) {
    // Later entries are only stepped over, which still reads the large directory to its end.
    if (count < 20) {
      AskAll(driver, *directory, *entry);
      uint64_t below = 0;
      driver.Run([&] { below = directory->FindSubdir(*entry); });
      if (below && levels) ReadAll(driver, below, levels - 1);
    }
    // Cleared first, so that the loop also ends when Next throws.
    more = false;
    driver.Run([&] { more = entry->Next(); });
  }
}

// Without checksums, so that damage isn't found before it's believed. For a long hunt, run it with
// --gtest_shuffle --gtest_repeat=1000: each round has other damage.
TEST(XFSDamage, EndsInErrorsAtWorst) {
  const std::string sound = XFSVolume(R"sh(
mkdir -p tree/one/two tree/many
touch $(seq -f tree/one/with-a-name-of-thirty-chars-%g 9)
touch $(seq -f tree/many/with-a-name-of-thirty-chars-%g 3000)
seq 20000 > tree/one/two/file
ln -s $(printf %0700d 7) tree/link
make 16M -m crc=0 -b size=512
inode=$(xfs_db -c 'path /one/two/file' -c inode image | grep -o '[0-9]*$')
{
  echo "inode $inode"
  for i in $(seq 60); do echo "attr_set -u -v $i with-a-long-name-$i"; done
  echo 'attr_set -r -v 5000 large'
} | xfs_db -x image > log 2>&1
)sh")
                                .disk.bytes;
  std::vector<size_t> places;  // of inodes, and of the blocks that they lead to
  // Inodes and blocks start at multiples of 256. The first sector is left out, as a damaged
  // superblock would keep the volume from being opened.
  for (size_t place = 512; place < sound.size(); place += 256) {
    const std::string start = sound.substr(place, 12);
    const std::string magic = start.substr(0, 4);
    // The third byte is the upper half of the mode, which holds the file's type. It's 0 in an
    // inode that isn't in use.
    const bool is_inode = start.starts_with("IN") && start[2] != 0;
    const std::string attributes = start.substr(8, 2);
    if (is_inode || magic == "XD2B" || magic == "XD2D" || magic == "BMAP" ||
        attributes == "\xFB\xEE" || attributes == "\xFE\xBE") {
      places.push_back(place);
    }
  }
  ASSERT_GT(places.size(), 100u);
  // The seed is 0 unless tests are shuffled, so a plain run has the same damage each time.
  std::mt19937 random(uint32_t(testing::UnitTest::GetInstance()->random_seed()));
  for (int round = 0; round < 15; ++round) {
    std::string bytes = sound;
    for (int i = 0; i < 60; ++i) {
      const char changes[] = {0, 1, -1, '\x7F', char(random())};
      bytes[places[random() % places.size()] + random() % 256] = changes[random() % 5];
    }
    // With parentheses this would declare a function.
    XFSVolume volume{Simulated::MemoryDisk(bytes)};
    ReadAll(*volume.driver, 0, 3);
    // Catches a driver that goes round in circles for long but does stop.
    EXPECT_LT(volume.disk.requests.size(), 100'000u);
  }
}

// A leaf's extents needn't be sorted, so their last one tells nothing of how far the search has
// come.
TEST(XFSDamage, EndsTheSearchInALeafThatLeadsToItself) {
  using namespace xfs;
  const XFSVolume sound("mkdir tree; seq 2000 >tree/file; make 16M -m crc=0");
  std::string bytes = sound.disk.bytes;
  size_t place = 0;
  const auto inode = [&]() -> InodeRecord& { return reinterpret_cast<InodeRecord&>(bytes[place]); };
  while (inode().magic != kInodeMagic || inode().size != 8893) place += 256;
  const size_t fork = place + kOldInodeCore;
  // Read before the fork is overwritten below. The file's own first block then becomes the leaf.
  const uint64_t block = reinterpret_cast<const ExtentRecord&>(bytes[fork]).Block();
  const auto put = [&](size_t at, const auto& value) { memcpy(&bytes[at], &value, sizeof(value)); };

  inode().data_format = ForkFormat::kTree;
  inode().data_extents = inode().blocks = 100;
  const uint32_t room = inode().attribute_offset ? inode().attribute_offset * 8
                                                 : sound.driver->InodeSize() - kOldInodeCore;
  put(fork, TreeRoot{big_uint16_t(1), big_uint16_t(1)});
  put(fork + sizeof(TreeRoot), big_uint64_t(0));
  // Pointers start behind the room for all keys that could fit, not behind the one in use. With a
  // room of 156 bytes that's (156 - 4) / 16 = 9 keys, so the pointer lies at 4 + 9 * 8 = 76.
  put(fork + sizeof(TreeRoot) + (room - sizeof(TreeRoot)) / 16 * 8, big_uint64_t(block));
  const size_t leaf = sound.driver->BlockToSector(block, 1) * 512;
  put(leaf, TreeBlock{big_uint32_t(kTreeBlock4), big_uint16_t(0), big_uint16_t(2),
                      big_uint64_t(kNoSibling), big_uint64_t(block)});
  // Block 1 goes into the first record and block 0 into the second. The file's 8893 bytes also
  // need block 2, which neither has, so the search moves on to the right sibling: the same leaf.
  for (const uint64_t file_block : {1, 0}) {  // reserved
    put(leaf + sizeof(TreeBlock) + (1 - file_block) * sizeof(ExtentRecord),
        ExtentRecord{big_uint64_t(uint64_t(1) << 63 | file_block << 9), big_uint64_t(1)});
  }
  XFSVolume volume{Simulated::MemoryDisk(bytes)};
  EXPECT_EQ(volume.Read(u"file"), Common::kFileCorrupted.code);
}

}  // namespace
