#include <gtest/gtest.h>

#include <algorithm>

#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/random_changes.h"

// What the driver writes must satisfy the real tools, and read back by them as it was meant.

namespace {

using Simulated::ChangeAll;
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

constexpr char kTree[] = R"(
    mkdir tree tree/dir; seq 9000 >tree/old; seq 8000 >tree/kept; seq 3000 >tree/new
    fill)";

TEST(NtfsChanges, TellOfEachRefusedWrite) {
  const NtfsVolume sound(std::string("make 4M -c 4096") + kTree);
  NtfsVolume expected = sound;
  const auto count_writes = [&] {
    return size_t(std::ranges::count(expected.disk.requests, uint32_t(Fdisk::kWrite),
                                     &Simulated::Disk::Request::operation));
  };
  std::unique_ptr<rio_dir> unmounted_last = expected.Mount();
  ASSERT_EQ(ChangeAll(*unmounted_last), 0u);
  const size_t mounted_writes = count_writes();
  unmounted_last.reset();
  for (size_t refused = 1; refused <= count_writes(); ++refused) {
    NtfsVolume volume = sound;
    volume.disk.RefuseWrite(refused);
    {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      const uint32_t code = ChangeAll(*root);
      // During the unmount nobody is left to be told.
      EXPECT_EQ(code != 0, refused <= mounted_writes) << refused;
      ioctl_request flush{RequestCode("DMNT")};
      root->IOCTL(&flush);
      EXPECT_FALSE(root->HasError()) << "the disk has recovered";
    }
    // What was renamed over is there, or what took its place.
    EXPECT_EQ(RunNtfsTools(R"(cat >v.img; check; extract; seq 9000 >before; seq 3000 >after
                              cmp -s tree/old before || cmp tree/old after)",
                           volume.disk.bytes),
              "")
        << refused;
  }
}

}  // namespace
