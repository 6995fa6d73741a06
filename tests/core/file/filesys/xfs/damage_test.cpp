#include <gtest/gtest.h>

#include <cstdlib>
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

void ReadAll(XFSDriver& driver, uint64_t id, int levels) {
  std::unique_ptr<FileSystemDriver::DirectoryObject> directory;
  std::unique_ptr<FileSystemDriver::IteratorObject> entry;
  driver.Run([&] {
    directory = driver.OpenDirById(id);
    entry = directory->GetIterator();
  });
  bool more = entry != nullptr;
  for (int count = 0; more; ++count) {
    if (count < 20) {
      AskAll(driver, *directory, *entry);
      uint64_t below = 0;
      driver.Run([&] { below = directory->FindSubdir(*entry); });
      if (below && levels) ReadAll(driver, below, levels - 1);
    }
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
  for (size_t place = 512; place < sound.size(); place += 256) {
    const std::string start = sound.substr(place, 12);
    const std::string magic = start.substr(0, 4);
    const bool is_inode = start.starts_with("IN") && start[2] != 0;
    const std::string attributes = start.substr(8, 2);
    if (is_inode || magic == "XD2B" || magic == "XD2D" || magic == "BMAP" ||
        attributes == "\xFB\xEE" || attributes == "\xFE\xBE") {
      places.push_back(place);
    }
  }
  ASSERT_GT(places.size(), 100u);
  std::mt19937 random(uint32_t(testing::UnitTest::GetInstance()->random_seed()));
  for (int round = 0; round < 15; ++round) {
    std::string bytes = sound;
    for (int i = 0; i < 60; ++i) {
      const char changes[] = {0, 1, -1, '\x7F', char(random())};
      bytes[places[random() % places.size()] + random() % 256] = changes[random() % 5];
    }
    XFSVolume volume{Simulated::MemoryDisk(bytes)};
    ReadAll(*volume.driver, 0, 3);
    EXPECT_LT(volume.disk.requests.size(), 100'000u);
  }
}

}  // namespace
