#include <gtest/gtest.h>

#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"
#include "tests/simulated/random_changes.h"

namespace {

using Simulated::RandomChanges;

struct Format {
  const char* options;
  uint32_t sector_size = 512;
};

void PrintTo(const Format& format, std::ostream* out) {
  *out << format.options;
}

class ChangedHFSPlusVolumes : public testing::TestWithParam<Format> {};

// So small that the volume fills up again and again.
TEST_P(ChangedHFSPlusVolumes, AreSoundAndHoldWhatWasDone) {
  HFSPlusVolume volume(GetParam().options, GetParam().sector_size);
  RandomChanges changes(
      7, {.hard_links = true, .symbolic_links = true, .full_directories_move = false});
  for (int mount = 0; mount < 6; ++mount) {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    ASSERT_TRUE(root);
    changes.Run(*root, 150);
    changes.CompareFiles(*root);
  }
  EXPECT_EQ(volume.Listing(), changes.Listing());
}

INSTANTIATE_TEST_SUITE_P(, ChangedHFSPlusVolumes,
                         testing::Values(Format{"8 nodes=4"}, Format{"8 sensitive=1 node=8192"},
                                         Format{"6 block=1024 nodes=4"},
                                         Format{"9 block=8192 nodes=16", 4096}));

}  // namespace
