#include <gtest/gtest.h>

#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/power_cuts.h"

namespace {

// Others refuse a volume on which the first records and their copy differ. A cut between the two
// leaves it so, and the next change must end that.
TEST(NtfsPowerCuts, LeaveNoOldCopyOfTheFirstRecordsBehindTheNextChange) {
  const auto change = [](NtfsVolume& volume, const char16_t* name) {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    root->CreateDir(name);
    EXPECT_EQ(root->TakeError().Code(), 0u);
  };
  Simulated::CutPower(
      NtfsVolume("make 4M -c 4096"), [&](NtfsVolume& volume) { change(volume, u"new"); },
      [&](NtfsVolume& volume, const std::string& when) {
        change(volume, u"other");
        EXPECT_NO_THROW(
            RunNtfsTools("cat >v.img; ntfsinfo -f -m v.img >log 2>&1 || fail", volume.disk.bytes))
            << when;
      });
}

}  // namespace
