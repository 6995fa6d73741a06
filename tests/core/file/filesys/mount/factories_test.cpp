/*
 * Checks who owns a disk when a factory tries to mount it, and which error comes back when none
 * will. A factory that accepts takes the disk out of the caller's pointer, and the directories
 * that are opened then keep it alive. One that declines leaves the pointer as it was, so the next
 * can try.
 */
#include "core/file/filesys/mount/factories.h"

#include <gtest/gtest.h>

#include "tests/simulated/disk.h"
#include "tests/simulated/small_driver.h"

namespace {

using Simulated::MemoryDisk;
using Simulated::SmallDriver;
using Simulated::SmallTree;

// A factory over the test's own driver, which takes disks that start with "S".
FileSystemDriverRef CreateSmall(const VolumeSource& source) {
  char block[512];
  source.disk->IoOp(Fdisk::kRead, source.start, block, 1);
  // A null driver declines the disk.
  if (block[0] != 'S') return nullptr;
  return new SmallDriver<FileSystemDriverPosix>(
      source.disk, source.start, source.size,
      SmallTree{{{u"boot", 0, kDirectory}, {u"vmlinuz", 1, kPlainFile}}});
}

TEST(Mount, TakesTheDiskWithTheVolume) {
  // Static, because the member functions of a local class can't use the other locals of the test.
  static bool alive;
  struct Watched : MemoryDisk {
    using MemoryDisk::MemoryDisk;
    ~Watched() override { alive = false; }
  };
  const FileSystemFactory factory{CreateSmall, 0};
  alive = true;
  std::unique_ptr<Fdisk::SimpleDisk> disk = std::make_unique<Watched>(std::string(64 * 512, 'x'));
  EXPECT_EQ(factory.OpenFileSystemRoot(disk), nullptr);
  EXPECT_EQ(FileSystemFactoryTable[kAnyFactory].OpenFileSystemRoot(disk), nullptr);
  ASSERT_TRUE(disk) << "nobody wanted it";

  // The same disk is offered again, now with the first byte that CreateSmall looks for.
  static_cast<Watched&>(*disk).bytes[0] = 'S';
  std::unique_ptr<rio_dir> root = factory.OpenFileSystemRoot(disk);
  EXPECT_FALSE(disk);
  const std::unique_ptr<rio_dir> boot(root->OpenDir(u"boot"));
  // The folder alone must now hold the driver and its disk, or the iterator would read from what
  // is gone.
  root.reset();
  EXPECT_TRUE(alive);
  EXPECT_TRUE(std::unique_ptr<i_dir::iterator>(boot->GetIterator()));
}

TEST(Mount, TellsWhyAKnownVolumeIsRefused) {
  const auto reason = [](const std::string& start) {
    std::unique_ptr<Fdisk::SimpleDisk> disk =
        std::make_unique<MemoryDisk>(start + std::string(64 * 512 - start.size(), 'x'));
    Common::Error error;
    EXPECT_EQ(FileSystemFactoryTable[kAnyFactory].OpenFileSystemRoot(disk, &error), nullptr);
    return error.Code();
  };
  EXPECT_EQ(reason(""), 0u);
  // The mark of ext lies 0x38 bytes into the superblock at 1024, so at byte 1080. The fields
  // before it are all ones, so the volume is known by its mark but can't be mounted.
  EXPECT_EQ(reason(std::string(1024 + 0x38, '\xFF') + "\x53\xEF"), 0x4000Eu) << "ext";
}

TEST(Mount, DeclinesAnUnreadableDisk) {
  MemoryDisk disk(std::string(64 * 512, 'x'));
  disk.Fail(1);
  Common::Error error;
  EXPECT_EQ(FileSystemFactoryTable[kAnyFactory].OpenFileSystemRootInRange(&disk, 2, 10, &error),
            nullptr);
  // The first failed read ends the search, with no further request for other formats.
  EXPECT_EQ(disk.requests.size(), 1u);
  EXPECT_EQ(error.Code(), 0x10D007u) << "the disk's own";
}

}  // namespace
