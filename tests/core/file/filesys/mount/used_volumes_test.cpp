/*
 * Ages a volume of each format, goes on changing it at random through the driver, and then has the
 * file system's own tools list it. RandomChanges keeps its own account of what should be there,
 * and the test compares the two listings. The formats vary the sizes of blocks and clusters and
 * the optional structures, as these decide which paths a driver takes.
 */
#include <gtest/gtest.h>

#include "tests/core/file/filesys/mount/used_volumes.h"
#include "tests/simulated/frozen_clock.h"

// Volumes that have been in use for years and go on being used, with several files open at a time:
// the same for every driver that writes. The real tools judge what is left.
namespace {

using Simulated::RandomChanges;

// The last three values are the piece size, the disk's block size and the number of files that
// another system adds. Where that number is left at 0, this step is skipped.
constexpr Format kFormats[] = {
    {"Fat12", kFat, "1440K -F 12", 512},
    {"Fat16", kFat, "9M -F 16 -s 4 -r 64 -f 1", 2048},
    {"Fat32", kFat, "34M -F 32 -s 1", 512},

    {"Ext2", kExt, "4M -t ext2 -b 1024", 1024},
    {"Ext3Blocks4K", kExt, "12M -t ext3 -b 4096 -J size=4", 4096},
    {"Ext4", kExt, "4M -t ext4 -b 1024 -J size=1", 1024},
    {"Ext4GroupChecksums", kExt, "4M -t ext4 -b 1024 -J size=1 -g 1024 -O ^metadata_csum,uninit_bg",
     1024},
    {"Ext4WithoutFlexGroups", kExt, "4M -t ext4 -b 1024 -J size=1 -g 1024 -O ^flex_bg", 1024},
    {"Ext4TwoSuperBlockCopies", kExt,
     "4M -t ext4 -b 1024 -J size=1 -g 1024 -G 1 -O sparse_super2,^metadata_csum", 1024},
    {"Ext4Blocks64K", kExt, "12M -t ext4 -b 65536 -O ^has_journal,^metadata_csum -N 900", 65536},

    {"NtfsClusters512", kNtfs, "12M -c 512", 4096, 512, 1440},
    {"NtfsClusters4K", kNtfs, "12M -c 4096", 4096, 512, 1500},
    {"NtfsClusters64K", kNtfs, "12M -c 65536", 65536},
    {"NtfsBlocks4K", kNtfs, "20M -s 4096 -c 16384", 16384, 4096},

    {"HFSPlus", kHFSPlus, "8 nodes=4", 4096},
    {"HFSPlusSensitive", kHFSPlus, "8 sensitive=1 node=8192", 4096},
    {"HFSPlusBlocks1K", kHFSPlus, "6 block=1024 nodes=4", 1024},
    {"HFSPlusBlocks8K", kHFSPlus, "9 block=8192 nodes=16", 8192, 4096},
};

class UsedVolumes : public testing::TestWithParam<Format> {};

TEST_P(UsedVolumes, AreSoundAndHoldWhatWasDone) {
  const Format& format = GetParam();
  const Simulated::FrozenClock clock;
  Simulated::MemoryDisk disk = MakeVolume(format);
  UseForYears(format, disk, "old");
  RandomChanges changes(1, format.system.random);
  // The years of use went past this object, so it must learn what they left: the final listing
  // covers the whole volume.
  changes.Learn(*Mount(format, disk));
  // The root goes away at the end of each round, so the second one starts from what the first left
  // on the disk.
  for (int i = 0; i < 2; ++i) {
    const std::unique_ptr<rio_dir> root = Mount(format, disk);
    ASSERT_TRUE(root) << changes.Steps();
    changes.Run(*root, 200);
    changes.CompareFiles(*root);
  }
  // The scripts call list_tree, so its definition has to come first. A script that finds faults
  // prints them instead of the list, and the comparison shows them.
  EXPECT_EQ(format.system.run_tools(RandomChanges::kListTree + std::string(format.system.list),
                                    disk.bytes),
            changes.Listing())
      << changes.Steps();
}

INSTANTIATE_TEST_SUITE_P(, UsedVolumes, testing::ValuesIn(kFormats),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
