#include <gtest/gtest.h>

#include "core/file/filesys/extfs/driver.h"
#include "core/resizer/request.h"
#include "core/resizer/snapshot_emulation.h"
#include "tests/simulated/command.h"
#include "tests/simulated/disk.h"

namespace {

using Simulated::MemoryDisk;

// A volume whose journal holds a change of a file, and the same volume after a check.
constexpr char kVolumes[] = R"(set -e
mkdir tree
seq 5000 > tree/file
mke2fs -q -F -t ext4 -b 1024 -d tree image 16M > log
block=$(debugfs -R "bmap file 3" image 2> log)
head -c 1024 /dev/zero | tr '\0' J > new
printf "jo\njw -b $block new\njc\n" | debugfs -w image > log 2>&1
cat image
e2fsck -fy image > log 2>&1 || [ $? = 1 ]
cat image
)";

// Knows the volume as it is after a check.
struct Replaying : resizer::FSProcessor {
  // Static, since the factory makes the object without arguments.
  static inline MemoryDisk* checked;
  static inline int superblocks_read;

  uint32_t GetFSType() override { return 4; }
  void ReadSuperblock() override { ++superblocks_read; }
  void Analyze(uint32_t, const resizer::Drive*) override {}
  void PlanLayout(const resizer::TargetFormat&, FSProcessor*) override {}
  void CopyFrom(FSProcessor&) override {}
  void Format() override {}
  void GetBitmap(resizer::Bitmap&) override {}
  std::unique_ptr<Fdisk::SimpleDisk> GetOverlayDisk() override {
    return std::make_unique<resizer::SnapshotEmulation>(*checked);
  }
};

TEST(ExtfsJournal, IsReplayedByAProcessorAndNothingIsWritten) {
  const std::string volumes = Simulated::RunCommand(kVolumes, "");
  // Both images have the same size, so the output splits in the middle.
  const std::string before = volumes.substr(0, volumes.size() / 2);
  const std::string after = volumes.substr(volumes.size() / 2);
  for (const size_t start : {0, 100}) {
    // With a start of 100, 51,200 bytes lie before the volume, on the overlay as well, so a
    // forgotten offset shows.
    const std::string partition(start * 512, 'p');
    MemoryDisk disk(partition + before);
    MemoryDisk checked(partition + after);
    const auto mount = [&] {
      return boost::intrusive_ptr(
          new extfs::ExtfsDriver(&disk, start, disk.GetLastBlock() + 1 - start, 0));
    };
    try {
      mount();
      FAIL() << "no processor is built in";
    } catch (const Common::Error& error) {
      EXPECT_EQ(error.Code(), 0x4000Du);
      EXPECT_EQ(error.Inner().Code(), 0x70005u);
    }

    Replaying::checked = &checked;
    resizer::processor_factories[4] = []() -> std::unique_ptr<resizer::FSProcessor> {
      return std::make_unique<Replaying>();
    };
    const auto driver = mount();
    // The next round expects a mount to fail again, so the factory must go.
    resizer::processor_factories[4] = nullptr;
    const std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();
    const std::unique_ptr<rio_file> file(root->Open(updating{}, u"file", false));
    ASSERT_TRUE(file);
    // 3 * 1024 is where block 3 of the file begins, which the journal fills with J.
    file->Seek(3072);
    char data[2] = {};
    file->Read(data, 1);
    EXPECT_STREQ(data, "J");
    file->Write("x", 1);
    EXPECT_EQ(file->TakeError().Code(), 0x40003u) << "the overlay stays";
    EXPECT_TRUE(disk.bytes == partition + before);
  }
}

}  // namespace
