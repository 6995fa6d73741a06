#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>

#include "tests/core/file/filesys/mount/scenarios.h"
#include "tests/simulated/frozen_clock.h"
#include "tests/simulated/volume_access.h"

// What the tests share in which something comes between the steps of a change: the power fails, the
// disk, or the memory. It must cost nothing that was on the volume, with every driver that writes.
//
// A new case belongs in scenarios.h, which tries it with all drivers. What only one format can show
// lies in power_cuts_test.cpp of its driver's folder.

using Simulated::ChangedDisk;
using Simulated::FoundTree;
using Simulated::KnownChanges;
using Simulated::KnownTree;
using Simulated::MemoryDisk;

inline constexpr Format kFat16{"Fat16", kFat, "5M -F 16 -s 1 -f 1", 512};
inline constexpr Format kFat32{"Fat32", kFat, "34M -F 32 -s 1", 512};
inline constexpr Format kExt4{"Ext4", kExt, "5M -t ext4 -b 1024 -J size=1", 1024, 512, 90};
inline constexpr Format kNtfs512{"Ntfs512", kNtfs, "12M -c 512", 4096, 512, 1440};
inline constexpr Format kNtfs4K{"Ntfs4K", kNtfs, "12M -c 4096", 4096, 512, 1500};
inline constexpr Format kHFSPlus512{"HFSPlus", kHFSPlus, "6 nodes=16 block=512", 4096};

inline std::string NameOf(const testing::TestParamInfo<Format>& info) {
  return info.param.name;
}

inline std::string Hex(uint32_t code) {
  char text[16];
  snprintf(text, sizeof(text), "0x%X", code);
  return text;
}

// A volume as it is before the first step of a scenario.
struct StartVolume {
  StartVolume(const Format& format, bool used) : disk(MakeVolume(format)) {
    const auto run = [&](const KnownChanges& changes) {
      const std::unique_ptr<rio_dir> root = Mount(format, disk);
      for (size_t i = 0; i < changes.Steps().size(); ++i) {
        if (changes.Run(*root, i)) throw std::runtime_error(changes.Steps()[i] + " failed");
      }
      tree = changes.Before(changes.Steps().size());
    };
    run(KnownChanges({}, FirstSteps()));
    if (used) UseForYears(format, disk, "$old");
    // Two files whose pieces lie between each other's.
    std::vector<std::string> steps;
    for (int i = 0; i < 12; ++i) {
      steps.insert(steps.end(), {"append pieces 1100", "append between 1100"});
    }
    run(KnownChanges(tree, steps));
  }

  MemoryDisk disk;
  KnownTree tree;
};

// The steps that a flush has brought to the disk, and those that may have reached it.
struct Progress {
  size_t safe = 0;
  size_t begun = 0;
};

class Interruptions : public testing::TestWithParam<Format> {
 protected:
  using Faults = std::vector<std::string>;

  // Runs `check` for each scenario, with the volume that it begins with.
  template <class Check>
  void ForEachScenario(bool with_flush, Check&& check) {
    const StartVolume used(GetParam(), true);
    for (Scenario& scenario : ScenariosFor(GetParam().system)) {
      if (with_flush) scenario.steps.push_back("flush");
      // Nothing can be brought into one piece there.
      const bool is_new = &GetParam().system == &kFat && scenario.name == kRearrange.name;
      std::optional<StartVolume> fresh;
      if (is_new) fresh.emplace(GetParam(), false);
      const StartVolume& volume = fresh ? *fresh : used;
      failures_ = 0;
      SCOPED_TRACE(scenario.name);
      check(volume, KnownChanges(volume.tree, scenario.steps));
    }
  }

  // What is wrong when the volume is read as it is.
  Faults FindFaults(Simulated::Disk& disk, const KnownChanges& changes,
                    const Progress& progress) const {
    disk.write_protected = true;
    Common::Error reason;
    const std::unique_ptr<rio_dir> root = Mount(GetParam(), disk, &reason);
    disk.write_protected = false;
    if (!root) return {"it can't be mounted: " + Hex(reason.Code())};
    return changes.Faults(FoundTree(*root), progress.safe, progress.begun, System().known);
  }

  // What the check of its own system finds, unless the volume is marked as in use.
  Faults Check(const std::string& volume) const {
    const std::string found = System().run_tools(System().faults, volume);
    return found.empty() ? Faults() : Faults{"the check says: " + found};
  }

  // The same as FindFaults after that system has repaired the volume. It must be sound before, or
  // marked as in use, since many systems check no other.
  Faults FindFaultsAfterRepair(const MemoryDisk& disk, const KnownChanges& changes,
                               const Progress& progress) const {
    if (const Faults found = Check(disk.bytes); !found.empty()) return found;
    const std::string after = System().run_tools(System().repair, disk.bytes);
    if (after.size() != disk.bytes.size()) return {"the check says: " + after};
    MemoryDisk repaired(after, disk.GetBlockSize());
    return FindFaults(repaired, changes, progress);
  }

  const FileSystem& System() const { return GetParam().system; }

  // Returns whether the test should go on.
  bool Tell(const std::string& when, const Faults& faults) {
    constexpr size_t kMostFaults = 3;
    constexpr int kMostFailures = 3;
    if (faults.empty()) return true;
    std::string text = when;
    for (size_t i = 0; i < std::min(faults.size(), kMostFaults); ++i) text += "\n    " + faults[i];
    if (faults.size() > kMostFaults) text += "\n    and more";
    ADD_FAILURE() << text;
    return ++failures_ < kMostFailures;
  }

  const Simulated::FrozenClock clock_;

 private:
  int failures_ = 0;
};
