// A power cut and a disk that fails cost nothing that was on the volume: the same for every driver
// that writes.
#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <sstream>

#include "tests/core/file/filesys/mount/used_volumes.h"
#include "tests/simulated/frozen_clock.h"

namespace {

using Simulated::ChangedDisk;
using Simulated::FoundTree;
using Simulated::KnownChanges;
using Simulated::KnownTree;
using Simulated::MemoryDisk;

struct Scenario {
  const char* name;
  std::vector<std::string> steps;
};

std::string OldName(int number) {
  return "many/an-older-file-with-a-long-name-" + std::to_string(100 + number);
}

// On every volume before the first step.
std::vector<std::string> FirstSteps() {
  std::vector<std::string> steps{"put config 3000",
                                 "put kernel 40000",
                                 "put other 20000",
                                 "put notes 700",
                                 "put pieces 1500",
                                 "put between 1500",
                                 "mkdir boot",
                                 "mkdir boot/themes",
                                 "mkdir many",
                                 "mkdir from",
                                 "mkdir from/empty",
                                 "mkdir from/full",
                                 "mkdir to",
                                 "mkdir unused",
                                 "put boot/loader 9000",
                                 "put boot/themes/font 5000",
                                 "put from/full/below 6000",
                                 "put from/file 7000",
                                 "put many/aaa 900"};
  for (int i = 0; i < 60; ++i) {
    steps.push_back("put " + OldName(i) + " " + std::to_string(i % 8 * 300 + 50));
  }
  return steps;
}

std::vector<Scenario> MakeScenarios() {
  std::vector<Scenario> all{
      {"ReplaceByRename",
       {"put new-config 3500", "flush", "remove other", "put one 12000", "append new-config 21000",
        "rename new-config config", "put two 9000", "flush", "put new-kernel 39000",
        "rename new-kernel kernel", "put three 41000"}},
      {"SaveOver",
       {"put config 2500", "put kernel 42000", "flush", "put boot/loader 21000", "remove other",
        "put config 7100", "append notes 5000", "put notes 300", "remove " + OldName(5),
        "remove " + OldName(50), "put " + OldName(50) + " 100", "put " + OldName(5) + " 200",
        "flush", "remove " + OldName(50), "remove " + OldName(5), "put " + OldName(5) + " 100",
        "put " + OldName(50) + " 200"}},
      {"MoveFiles",
       {"rename boot Boot", "rename from/file to/file", "rename " + OldName(3) + " to/other-file",
        "rename " + OldName(7) + " many/z", "flush", "rename many/aaa many/Aaa",
        "rename " + OldName(50) + " many/another-name-that-is-no-shorter-than-the-old-one",
        "rename config to/config", "rename to/file from/again", "put config 4000"}},
      {"MoveDirectories",
       {"mkdir to/new", "rename from/empty to/empty", "rmdir unused", "put to/new/file 3000",
        "rename from/full to/full", "flush", "rmdir to/empty", "rename from/file to/file",
        "mkdir from/again", "put from/again/file 2000", "rename notes from/again/notes",
        "rename boot/themes/font to/font", "rmdir boot/themes"}},
      // Of a FAT directory's only cluster: the name before it has many parts.
      {"MoveBehindTheEnd",
       {"put boot/themes/" + std::string(110, 'n') + " 700", "flush",
        "rename " + OldName(45) + " boot/themes/moved-behind-the-end-of-the-list",
        "put config 4000"}},
      {"GrowInPieces",
       {"append pieces 9000", "append between 2000", "append pieces 30000", "flush",
        "remove between", "append pieces 15000", "put new 10000"}},
      {"StayOpen",
       {"put new-config 3500",
        "open new-config",
        "append new-config 9000",
        "open notes",
        "open pieces",
        "append notes 3000",
        "append pieces 3000",
        "append notes 3000",
        "append pieces 3000",
        "rename new-config config",
        "space",
        "put one 12000",
        "append config 4000",
        "flush",
        "shorten pieces 2000",
        "remove other",
        "put two 15000",
        "append notes 9000",
        "append pieces 5000",
        "space",
        "close notes",
        "shorten config 100",
        "put three 8000"}}};
  Scenario fill{"FillDirectory", {}};
  for (int i = 0; i < 40; ++i) {
    // Most are empty: this is about their names.
    fill.steps.push_back("put many/a-newer-file-with-a-long-name-" + std::to_string(i) +
                         (i % 10 ? " 0" : " 200"));
    if (i % 2) fill.steps.push_back("remove " + OldName(i));
    if (i == 25) fill.steps.push_back("flush");
  }
  all.push_back(fill);
  return all;
}

// What only FAT can do.
const Scenario kRearrange{"Rearrange",
                          {"gather pieces", "first config", "put between 4000", "flush",
                           "first between", "append pieces 9000", "gather between", "gather pieces",
                           "rename config to/config", "first kernel", "put kernel 30000"}};

// Only NTFS takes backups back.
const Scenario kRestore{"Restore",
                        {"restore config 3500", "restore new 12000", "flush", "remove other",
                         "restore kernel 150000", "restore config 100"}};

// For drivers that give a file several names.
const Scenario kLinks{"HardLinks",
                      {"link config boot/config",
                       "link kernel to/kernel",
                       "link other many/other",
                       "link notes from/notes",
                       "flush",
                       "remove config",
                       "link boot/config to/config",
                       "remove boot/config",
                       "put new 3000",
                       "rename new to/kernel",
                       "remove many/other",
                       "remove other",
                       "put other 5000",
                       "link notes boot/notes",
                       "rename from/notes to/notes",
                       "remove notes",
                       "flush",
                       "link to/notes again",
                       "rename again boot/notes",
                       "rename to/config boot/notes",
                       "remove to/notes",
                       "put last 20000"}};

std::vector<Scenario> ScenariosFor(const FileSystem& system) {
  std::vector<Scenario> all = MakeScenarios();
  if (&system == &kFat) all.push_back(kRearrange);
  if (&system == &kNtfs) all.push_back(kRestore);
  if (system.random.hard_links) all.push_back(kLinks);
  for (Scenario& scenario : all) {
    std::erase_if(scenario.steps, [&](const std::string& step) {
      return std::ranges::count(system.refused_steps, step) > 0;
    });
  }
  return all;
}

std::string Hex(uint32_t code) {
  char text[16];
  snprintf(text, sizeof(text), "0x%X", code);
  return text;
}

// A volume as it is before the first step of a scenario.
struct Volume {
  Volume(const Format& format, bool used) : disk(MakeVolume(format)) {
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
    const Volume used(GetParam(), true);
    for (Scenario& scenario : ScenariosFor(GetParam().system)) {
      if (with_flush) scenario.steps.push_back("flush");
      // Nothing can be brought into one piece there.
      const bool is_new = &GetParam().system == &kFat && scenario.name == kRearrange.name;
      std::optional<Volume> fresh;
      if (is_new) fresh.emplace(GetParam(), false);
      const Volume& volume = fresh ? *fresh : used;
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

  // The same after the check that its own system gives it. It must be sound before, or marked as in
  // use, since many systems check no other volume.
  Faults FindFaultsAfterRepair(const MemoryDisk& disk, const KnownChanges& changes,
                               const Progress& progress) const {
    std::string found = System().run_tools(System().faults, disk.bytes);
    if (found.empty()) found = System().run_tools(System().repair, disk.bytes);
    if (found.size() != disk.bytes.size()) return {"the check says: " + found};
    MemoryDisk repaired(found, disk.GetBlockSize());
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
  ForEachScenario(false, [&](const Volume& volume, const KnownChanges& changes) {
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

class FailingDisk : public Interruptions {
 protected:
  // For the nth request after the mount. The last step is a flush, so that nothing is left to the
  // unmount, which can tell nobody of a failure.
  struct Try {
    Try(const Format& format, const Volume& volume, size_t nth, bool and_all_after)
        : disk(volume.disk), root(Mount(format, disk)), failing(disk.requests.size() + nth) {
      disk.Fail(nth, and_all_after);
    }
    bool HasFailed() const { return disk.requests.size() >= failing; }
    // What failed, and in which step.
    std::string Describe(const std::string& step) const {
      const Simulated::Disk::Request& request = disk.requests[failing - 1];
      const char* const operation = request.operation == Fdisk::kRead    ? "read"
                                    : request.operation == Fdisk::kWrite ? "write"
                                                                         : "flush";
      return operation + (" of " + std::to_string(request.block_count)) + " blocks at " +
             std::to_string(request.first_block) + ", in: " + step;
    }

    ChangedDisk disk;
    std::unique_ptr<rio_dir> root;
    KnownChanges::Streams streams;
    const size_t failing;
  };

  // Runs all steps, those that fail twice. Tells which failed, and the steps that can't be done.
  Progress RunAll(const KnownChanges& changes, Try& with, std::string& failed,
                  Faults& faults) const {
    Progress progress;
    for (size_t i = 0; i < changes.Steps().size(); ++i) {
      const std::string& step = changes.Steps()[i];
      const bool had_failed = with.HasFailed();
      uint32_t code = changes.Run(*with.root, i, with.streams);
      const bool fails_now = !had_failed && with.HasFailed();
      if (fails_now) failed = step;
      // What fails when a file is closed is told by the next flush.
      if (code && (fails_now || (had_failed && step == "flush"))) {
        code = changes.Run(*with.root, i, with.streams);
        // It had been completed.
        if (code == Common::kFileNotFound.code || code == Common::kAlreadyExists.code) code = 0;
      }
      progress.begun = i + 1;
      // The volume takes no changes until it's mounted again.
      if (code == Common::kReadOnly.code) break;
      if (code) {
        faults.push_back("then this fails: " + step + ": " + Hex(code));
        break;
      }
      if (step == "flush") progress.safe = i + 1;
    }
    with.streams.clear();
    with.root.reset();
    return progress;
  }
};

// A step that failed is tried again, and then all is as if nothing had happened.
TEST_P(FailingDisk, CostsNothingWhenItRecovers) {
  ForEachScenario(true, [&](const Volume& volume, const KnownChanges& changes) {
    for (size_t nth = 1;; nth += 1 + nth / 4) {
      Try with(GetParam(), volume, nth, false);
      Faults faults;
      std::string failed = "the unmount";
      const Progress progress = RunAll(changes, with, failed, faults);
      if (!with.HasFailed()) return;
      if (faults.empty()) faults = FindFaults(with.disk, changes, progress);
      if (!Tell("request " + std::to_string(nth) + " fails, a " + with.Describe(failed), faults)) {
        return;
      }
    }
  });
}

// What is on the disk then is what a power cut leaves. But somebody must be told.
TEST_P(FailingDisk, IsToldOfWhenItDies) {
  ForEachScenario(true, [&](const Volume& volume, const KnownChanges& changes) {
    for (size_t nth = 1;; nth += 1 + nth / 2) {
      Try with(GetParam(), volume, nth, true);
      std::string failed;
      bool told = false;
      for (size_t i = 0; i < changes.Steps().size(); ++i) {
        told = changes.Run(*with.root, i, with.streams) || told;
        if (failed.empty() && with.HasFailed()) failed = changes.Steps()[i];
      }
      with.streams.clear();
      with.root.reset();
      if (failed.empty()) return;
      if (!told && !Tell("from request " + std::to_string(nth) + " on all fail, the first a " +
                             with.Describe(failed),
                         {"every step succeeds"})) {
        return;
      }
    }
  });
}

constexpr Format kFat16{"Fat16", kFat, "5M -F 16 -s 1 -f 1", 512};
constexpr Format kFat32{"Fat32", kFat, "34M -F 32 -s 1", 512};
constexpr Format kExt4{"Ext4", kExt, "5M -t ext4 -b 1024 -J size=1", 1024};
constexpr Format kNtfs512{"Ntfs512", kNtfs, "12M -c 512", 4096, 512, 1440};
constexpr Format kNtfs4K{"Ntfs4K", kNtfs, "12M -c 4096", 4096, 512, 1500};
constexpr Format kHFSPlus512{"HFSPlus", kHFSPlus, "6 nodes=16 block=512", 4096};

std::string NameOf(const testing::TestParamInfo<Format>& info) {
  return info.param.name;
}

INSTANTIATE_TEST_SUITE_P(, PowerCut, testing::Values(kFat16, kFat32, kExt4, kNtfs512, kHFSPlus512),
                         NameOf);
INSTANTIATE_TEST_SUITE_P(, FailingDisk, testing::Values(kFat16, kExt4, kNtfs4K, kHFSPlus512),
                         NameOf);

}  // namespace
