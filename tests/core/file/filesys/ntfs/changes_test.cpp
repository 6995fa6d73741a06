#include <gtest/gtest.h>

#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/random_changes.h"

// What the driver writes must satisfy the real tools, and read back by them as it was meant.

namespace {

using Simulated::RandomChanges;

struct Format {
  const char* name;
  const char* options;
  uint32_t block_size = 512;
  uint32_t largest_file = 200'000;
};

class ChangedNtfsVolumes : public testing::TestWithParam<Format> {};

// So small that they fill up again and again.
TEST_P(ChangedNtfsVolumes, AreSoundAndHoldWhatWasDone) {
  const Format& format = GetParam();
  NtfsVolume volume(std::string("make ") + format.options, format.block_size);
  RandomChanges changes(5, {.hard_links = true, .largest_file = format.largest_file});
  for (int mount = 0; mount < 3; ++mount) {
    {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      ASSERT_TRUE(root);
      changes.Run(*root, 200);
      changes.CompareFiles(*root);
    }
    ASSERT_EQ(RunNtfsTools(std::string(RandomChanges::kListTree) +
                               "cat > v.img; check; extract; list_tree tree",
                           volume.disk.bytes),
              changes.Listing());
  }
}

constexpr Format kFormats[] = {
    {"Clusters512", "5M -c 512"},
    {"Clusters4K", "6M -c 4096"},
    {"Clusters64K", "12M -c 65536", 512, 400'000},
    {"Blocks4K", "12M -s 4096 -c 16384", 4096},
};

INSTANTIATE_TEST_SUITE_P(, ChangedNtfsVolumes, testing::ValuesIn(kFormats),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
