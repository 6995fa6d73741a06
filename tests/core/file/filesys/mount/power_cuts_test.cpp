#include <sstream>

#include "tests/core/file/filesys/mount/interruptions.h"

namespace {

class PowerCut : public Interruptions {
 protected:
  // Whether the last step that has begun moves or removes something and can be done again: no other
  // that may be lost has to do with the same names.
  static bool CanRepeat(const std::vector<std::string>& steps, const Progress& progress) {
    std::istringstream last(steps[progress.begun - 1]);
    std::string word;
    last >> word;
    if (word != "rename" && word != "remove" && word != "rmdir") return false;
    while (last >> word) {
      for (size_t i = progress.safe; i + 1 < progress.begun; ++i) {
        if (steps[i].find(" " + word) != word.npos) return false;
      }
    }
    return true;
  }

  // What is wrong after the volume was used on without a check: the step that was interrupted is
  // done again, and others need room.
  Faults FindFaultsAfterUse(const MemoryDisk& cut, const KnownChanges& changes,
                            const Progress& progress) const {
    ChangedDisk disk(cut);
    {
      const std::unique_ptr<rio_dir> root = Mount(GetParam(), disk);
      if (!root) return {"it can't be mounted for use"};
      if (CanRepeat(changes.Steps(), progress)) changes.Run(*root, progress.begun - 1);
      const KnownChanges others({}, {"mkdir $new", "put $new/a 9000", "put $new/b 300", "flush",
                                     "put $new/c 20000", "append $new/b 9000", "remove $new/a"});
      for (size_t i = 0; i < others.Steps().size(); ++i) others.Run(*root, i);
    }
    return FindFaults(disk, changes, progress);
  }
};

TEST_P(PowerCut, CostsNothing) {
  ForEachScenario(false, [&](const StartVolume& volume, const KnownChanges& changes) {
    const std::vector<std::string>& steps = changes.Steps();
    ChangedDisk disk(volume.disk);
    disk.logs_writes = true;
    std::vector<size_t> begins;  // of each step and of the unmount, in writes
    {
      const std::unique_ptr<rio_dir> root = Mount(GetParam(), disk);
      KnownChanges::Streams streams;
      for (size_t i = 0; i < steps.size(); ++i) {
        begins.push_back(disk.log.size());
        ASSERT_EQ(changes.Run(*root, i, streams), 0u) << steps[i];
      }
      begins.push_back(disk.log.size());
    }
    const size_t repair_every = 40 + (volume.disk.bytes.size() >> 18);  // a large one costs more
    Progress progress;
    auto& [safe, begun] = progress;
    Simulated::CutPower(volume.disk, disk.log, [&](MemoryDisk& cut, size_t write) {
      while (begun < steps.size() && begins[begun] < write) ++begun;
      for (size_t i = safe; i < begun; ++i) {
        if (steps[i] == "flush" && begins[i + 1] <= write) safe = i + 1;
      }
      if (write == disk.log.size()) safe = steps.size();
      const std::string when =
          "cut after write " + std::to_string(write) + " of " + std::to_string(disk.log.size()) +
          ", in: " + (write > begins.back() ? "the unmount" : steps[begun - 1]);
      // Not each time, since they take long.
      return (write % 2 != 0 || Tell(when, FindFaults(cut, changes, progress))) &&
             (write % 9 != 0 ||
              Tell(when + ", used on", FindFaultsAfterUse(cut, changes, progress))) &&
             (write % repair_every != 0 ||
              Tell(when + ", repaired", FindFaultsAfterRepair(cut, changes, progress)));
    });
  });
}

INSTANTIATE_TEST_SUITE_P(, PowerCut, testing::Values(kFat16, kFat32, kExt4, kNtfs512, kHFSPlus512),
                         NameOf);

}  // namespace
