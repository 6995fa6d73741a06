#include "tests/core/file/filesys/mount/interruptions.h"

// The real tools judge what is left when one write of a short change is refused, or is the last one
// before the power fails. For the longer scenarios that would take too long with each write.
namespace {

class EachWrite : public Interruptions {
 protected:
  static std::vector<std::string> Steps() {
    std::vector<std::string> steps{
        "rename other config", "put new 20000", "rename from/empty to/empty",
        "mkdir from/again",    "remove kernel", "flush",
        "append notes 100"};
    // These need new blocks or nodes for their names.
    for (char letter = 'a'; letter <= 'h'; ++letter) {
      steps.push_back("put to/" + std::string(200, letter) + " 100");
    }
    steps.push_back("flush");
    return steps;
  }

  const StartVolume volume_{GetParam(), false};
  const KnownChanges changes_{volume_.tree, Steps()};
  const Progress any_{0, changes_.Steps().size()};
};

TEST_P(EachWrite, IsToldOfWhenItIsRefused) {
  for (size_t refused = 1;; ++refused) {
    ChangedDisk disk(volume_.disk);
    disk.RefuseWrite(refused);
    Faults faults;
    {
      const std::unique_ptr<rio_dir> root = Mount(GetParam(), disk);
      bool told = false;
      for (size_t i = 0; i < any_.begun; ++i) told = changes_.Run(*root, i) || told;
      if (size_t(std::ranges::count(disk.requests, uint32_t(Fdisk::kWrite),
                                    &Simulated::Disk::Request::operation)) < refused) {
        return;
      }
      if (!told) faults.push_back("every step succeeds");
      if (Simulated::Flush(*root)) faults.push_back("the disk has recovered, but a flush fails");
    }
    if (faults.empty()) faults = Check(disk.Bytes());
    if (faults.empty()) faults = FindFaults(disk, changes_, any_);
    if (!Tell("write " + std::to_string(refused), faults)) return;
  }
}

TEST_P(EachWrite, CanBeTheLast) {
  ChangedDisk disk(volume_.disk);
  disk.logs_writes = true;
  {
    const std::unique_ptr<rio_dir> root = Mount(GetParam(), disk);
    for (size_t i = 0; i < any_.begun; ++i) ASSERT_EQ(changes_.Run(*root, i), 0u);
  }
  Simulated::CutPower(volume_.disk, disk.log, [&](const MemoryDisk& cut, size_t write) {
    return Tell("write " + std::to_string(write) + " of " + std::to_string(disk.log.size()),
                FindFaultsAfterRepair(cut, changes_, any_));
  });
}

INSTANTIATE_TEST_SUITE_P(, EachWrite, testing::Values(kFat16, kExt4, kNtfs4K, kHFSPlus512), NameOf);

}  // namespace
