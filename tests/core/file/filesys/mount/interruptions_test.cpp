// A power cut and a disk that fails cost nothing that was on the volume: the same for every driver
// that writes. After it the volume gets the check that its own system would give it.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <set>

#include "tests/core/file/filesys/extfs/extfs_volume.h"
#include "tests/core/file/filesys/fat/fat_volume.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/known_changes.h"

namespace {

using Simulated::FoundTree;
using Simulated::KnownChanges;
using Simulated::KnownTree;
using Simulated::SparseDisk;

struct Format {
  const char* name;
  const FileSystemFactory& factory;
  std::string (*run_tools)(const std::string& script, const std::string& input);
  const char* make;    // the volume $image, with what lies in the folder $tree
  const char* repair;  // $image; prints what it can't mend
  KnownChanges::Abilities abilities = {};
  bool takes_a_tree = true;  // or the driver itself must bring it there
  const char* refused_steps[2] = {"", ""};
};

void PrintTo(const Format& format, std::ostream* out) {
  *out << format.name;
}

constexpr char kRepairFat[] = R"(
    for i in 1 2 3 4 5; do fsck.fat -a $image >log 2>&1 && exit; done
    tail -n 1 log)";
constexpr char kRepairExt[] = "e2fsck -fy $image >log 2>&1 || [ $? = 1 ] || tail -n 1 log";
constexpr char kRepairNtfs[] = "ntfsfix $image >log 2>&1 || tail -n 1 log";

constexpr Format kFormats[] = {
    {"Fat16",
     FileSystemFactoryTable[3],
     RunFatTools,
     "mkfs.fat -C -F 16 -s 1 $image 2500 >&2; mcopy -s -i $image $tree/* ::/",
     kRepairFat,
     {.replaces_at_once = false}},
    {"Fat32",
     FileSystemFactoryTable[3],
     RunFatTools,
     "mkfs.fat -C -F 32 -s 1 $image 34000 >&2; mcopy -s -i $image $tree/* ::/",
     kRepairFat,
     {.replaces_at_once = false}},
    {"Ext2", FileSystemFactoryTable[2], RunScript, "make -t ext2 -b 1024 -d $tree $image 2M",
     kRepairExt},
    // With indexes in its large directories.
    {"Ext4", FileSystemFactoryTable[2], RunScript,
     "make -t ext4 -b 1024 -J size=1 -d $tree $image 4M; e2fsck -fyD $image >log || [ $? = 1 ]",
     kRepairExt},
    {"Ntfs512",
     FileSystemFactoryTable[5],
     RunNtfsTools,
     "cp -r $tree tree; make 4M -c 512; fill; cp v.img $image",
     kRepairNtfs,
     {},
     true,
     {"rename boot Boot", "rename kernel Kernel"}},
    {"Ntfs4K",
     FileSystemFactoryTable[5],
     RunNtfsTools,
     "cp -r $tree tree; make 4M -c 4096; fill; cp v.img $image",
     kRepairNtfs,
     {},
     true,
     {"rename boot Boot", "rename kernel Kernel"}},
    // There is no check program for it: it must read as it is.
    {"HFSPlus",
     FileSystemFactoryTable[4],
     RunHFSPlusTools,
     "$scripts/make_volume.py $image 4 nodes=16",
     "",
     {},
     false,
     {"rename from/full to/full", ""}},
};

struct Scenario {
  const char* name;
  std::vector<std::string> steps;
};

void PrintTo(const Scenario& scenario, std::ostream* out) {
  *out << scenario.name;
}

std::string OldName(int number) {
  return "many/an-older-file-with-a-long-name-" + std::to_string(100 + number);
}

// On every volume before the first step.
std::vector<std::string> FirstSteps() {
  std::vector<std::string> steps{"mkdir boot",
                                 "mkdir boot/themes",
                                 "mkdir many",
                                 "mkdir from",
                                 "mkdir from/empty",
                                 "mkdir from/full",
                                 "mkdir to",
                                 "mkdir unused",
                                 "put config 3000",
                                 "put kernel 40000",
                                 "put other 20000",
                                 "put notes 700",
                                 "put boot/loader 9000",
                                 "put boot/themes/font 5000",
                                 "put from/full/below 6000",
                                 "put from/file 7000",
                                 "put pieces 1500",
                                 "put between 1500"};
  for (int i = 0; i < 60; ++i) {
    steps.push_back("put " + OldName(i) + " " + std::to_string(i % 8 * 300 + 50));
  }
  return steps;
}

std::vector<Scenario> MakeScenarios() {
  std::vector<Scenario> all{
      {"ReplaceByRename",
       {"put new-config 3500", "flush", "remove other", "put one 12000", "rename new-config config",
        "put two 9000", "flush", "put new-kernel 39000", "rename new-kernel kernel",
        "put three 41000"}},
      {"SaveOver",
       {"put config 2500", "put kernel 42000", "flush", "put boot/loader 21000", "remove other",
        "put config 7100", "append notes 5000", "put notes 300"}},
      {"MoveFiles",
       {"rename boot Boot", "rename from/file to/file", "rename " + OldName(3) + " to/other-file",
        "rename " + OldName(7) + " many/z", "flush", "rename kernel Kernel",
        "rename " + OldName(50) + " many/another-name-that-is-no-shorter-than-the-old-one",
        "rename config to/config", "put config 4000"}},
      {"MoveDirectories",
       {"mkdir to/new", "rename from/empty to/empty", "rmdir unused", "put to/new/file 3000",
        "rename from/full to/full", "flush", "rmdir to/empty", "mkdir from/again",
        "put from/again/file 2000", "remove from/file"}},
      {"GrowInPieces",
       {"append pieces 9000", "append between 2000", "append pieces 30000", "flush",
        "remove between", "append pieces 15000", "put new 10000"}}};
  Scenario fill{"FillDirectory", {}};
  for (int i = 0; i < 60; ++i) {
    fill.steps.push_back("put many/a-newer-file-with-a-long-name-" + std::to_string(i) + " 200");
    if (i % 2) fill.steps.push_back("remove " + OldName(i));
    if (i == 40) fill.steps.push_back("flush");
  }
  all.push_back(fill);
  return all;
}

const std::vector<Scenario>& Scenarios() {
  static const std::vector<Scenario> all = MakeScenarios();
  return all;
}

std::string Hex(uint32_t code) {
  char text[16];
  snprintf(text, sizeof(text), "0x%X", code);
  return text;
}

class Interruptions : public testing::TestWithParam<std::tuple<Format, Scenario>> {
 protected:
  Interruptions() {
    if (!mkdtemp(folder_.data())) throw std::runtime_error("no temporary folder");
    image_ = folder_ + "/image";
    std::vector<std::string> steps = scenario_.steps;
    std::erase_if(steps, [&](const std::string& step) {
      return std::ranges::count(format_.refused_steps, step) > 0;
    });
    const KnownChanges first({}, FirstSteps());
    const KnownTree& tree = first.Before(first.Steps().size());
    if (format_.takes_a_tree) {
      for (const std::string& path : tree.directories) {
        std::filesystem::create_directories(folder_ + "/tree/" + path);
      }
      for (const auto& [path, file] : tree.files) {
        std::ofstream(folder_ + "/tree/" + path) << file.Contents();
      }
    }
    RunTools(format_.make);
    volume_ = std::make_unique<SparseDisk>(image_);
    if (!format_.takes_a_tree) Run(first);
    // Files in pieces, which lie between each other's.
    std::vector<std::string> pieces;
    for (int i = 0; i < 12; ++i) {
      pieces.insert(pieces.end(), {"append pieces 1100", "append between 1100"});
    }
    const KnownChanges fragment(tree, pieces);
    Run(fragment);
    changes_ = std::make_unique<KnownChanges>(fragment.Before(pieces.size()), steps);
  }
  ~Interruptions() override { std::filesystem::remove_all(folder_); }

  std::string RunTools(const std::string& script) {
    return format_.run_tools("tree=" + folder_ + "/tree image=" + image_ + "\n" + script, "");
  }

  std::unique_ptr<rio_dir> Mount(Simulated::Disk& disk) {
    Common::Error reason;
    auto root =
        format_.factory.OpenFileSystemRootInRange(&disk, 0, disk.GetLastBlock() + 1, &reason);
    if (!root) mount_failure_ = reason.Code();
    return root;
  }

  void Run(const KnownChanges& changes) {
    const std::unique_ptr<rio_dir> root = Mount(*volume_);
    if (!root) throw std::runtime_error("the new volume can't be mounted");
    for (size_t i = 0; i < changes.Steps().size(); ++i) {
      if (changes.Run(*root, i)) throw std::runtime_error(changes.Steps()[i] + " failed");
    }
  }

  // Repairs a copy, and tells what is wrong with it then.
  std::vector<std::string> Judge(const SparseDisk& disk, const KnownChanges& changes, size_t first,
                                 size_t last) {
    disk.Save(image_);
    const std::string faults = RunTools(format_.repair);
    if (!faults.empty()) return {"the check says: " + faults};
    Simulated::ImageDisk repaired(image_);
    repaired.write_protected = true;
    const std::unique_ptr<rio_dir> root = Mount(repaired);
    if (!root) return {"it can't be mounted: " + Hex(mount_failure_)};
    return changes.Faults(FoundTree(*root), first, last, format_.abilities);
  }

  // Returns whether the test should go on.
  bool Tell(const std::string& when, const std::vector<std::string>& faults) {
    constexpr size_t kMostFaults = 3;
    constexpr int kMostFailures = 4;
    if (faults.empty()) return true;
    std::string text = when;
    for (size_t i = 0; i < std::min(faults.size(), kMostFaults); ++i) text += "\n    " + faults[i];
    if (faults.size() > kMostFaults) text += "\n    and more";
    ADD_FAILURE() << text;
    return ++failures_ < kMostFailures;
  }

  const Format& format_ = std::get<0>(GetParam());
  const Scenario& scenario_ = std::get<1>(GetParam());
  std::string folder_ = std::filesystem::temp_directory_path() / "vantrel-XXXXXX";
  std::string image_;
  std::unique_ptr<SparseDisk> volume_;
  std::unique_ptr<KnownChanges> changes_;
  uint32_t mount_failure_ = 0;
  int failures_ = 0;
};

class PowerCut : public Interruptions {};

TEST_P(PowerCut, CostsNothing) {
  const std::vector<std::string>& steps = changes_->Steps();
  SparseDisk disk = *volume_;
  disk.logs_writes = true;
  std::vector<size_t> begins;  // of each step, in writes
  {
    const std::unique_ptr<rio_dir> root = Mount(disk);
    for (size_t i = 0; i < steps.size(); ++i) {
      begins.push_back(disk.log.size());
      ASSERT_EQ(changes_->Run(*root, i), 0u) << steps[i];
    }
    begins.push_back(disk.log.size());
  }

  SparseDisk cut = *volume_;
  std::set<size_t> seen;
  size_t safe = 0;   // what a flush has brought to the disk
  size_t begun = 0;  // steps
  for (size_t write = 1; write <= disk.log.size(); ++write) {
    cut.Apply(disk.log[write - 1]);
    while (begun < steps.size() && begins[begun] < write) ++begun;
    for (size_t i = safe; i < begun; ++i) {
      if (steps[i] == "flush" && begins[i + 1] <= write) safe = i + 1;
    }
    if (write == disk.log.size()) safe = steps.size();
    if (!seen.insert(cut.Hash()).second) continue;
    const std::string step = write > begins.back() ? "the unmount" : steps[begun - 1];
    if (!Tell("cut after write " + std::to_string(write) + " of " +
                  std::to_string(disk.log.size()) + ", in: " + step,
              Judge(cut, *changes_, safe, begun))) {
      break;
    }
  }
}

class FailingDisk : public Interruptions {
 protected:
  // At its end nothing is left to the unmount, which can tell nobody of a failure.
  KnownChanges WithFlush() const {
    std::vector<std::string> steps = changes_->Steps();
    steps.push_back("flush");
    return {changes_->Before(0), steps};
  }
};

std::string Describe(const Simulated::Disk::Request& request) {
  const char* const operation = request.operation == Fdisk::kRead    ? "read"
                                : request.operation == Fdisk::kWrite ? "write"
                                                                     : "flush";
  return operation + (" of " + std::to_string(request.block_count)) + " blocks at " +
         std::to_string(request.first_block);
}

// A step that failed is tried again, and then all is as if nothing had happened.
TEST_P(FailingDisk, CostsNothingOnce) {
  const KnownChanges changes = WithFlush();
  const std::vector<std::string>& steps = changes.Steps();
  for (size_t nth = 1;; ++nth) {
    SparseDisk disk = *volume_;
    std::unique_ptr<rio_dir> root = Mount(disk);
    disk.Fail(nth);
    const size_t failing = disk.requests.size() + nth;
    std::vector<std::string> faults;
    size_t safe = 0;
    size_t i = 0;
    for (; i < steps.size(); ++i) {
      uint32_t code = changes.Run(*root, i);
      if (code && disk.requests.size() >= failing) {
        code = changes.Run(*root, i);
        // It had been completed, or the volume takes no changes until it's mounted again.
        if (code == Common::kFileNotFound.code || code == Common::kAlreadyExists.code) code = 0;
        if (code == Common::kReadOnly.code) break;
      }
      if (code) {
        faults.push_back(steps[i] + " fails" + (disk.requests.size() < failing ? "" : " again") +
                         ": " + Hex(code));
        break;
      }
      if (steps[i] == "flush") safe = i + 1;
    }
    root.reset();
    if (disk.requests.size() < failing) break;
    if (faults.empty()) faults = Judge(disk, changes, safe, i);
    const std::string step = i < steps.size() ? " in: " + steps[i] : "";
    if (!Tell("request " + std::to_string(nth) + " fails, a " +
                  Describe(disk.requests[failing - 1]) + step,
              faults)) {
      break;
    }
  }
}

// What is on the disk then is what a power cut leaves. But somebody must be told.
TEST_P(FailingDisk, IsToldOfWhenItNeverRecovers) {
  const KnownChanges changes = WithFlush();
  const std::vector<std::string>& steps = changes.Steps();
  for (size_t nth = 1;; ++nth) {
    SparseDisk disk = *volume_;
    std::unique_ptr<rio_dir> root = Mount(disk);
    disk.Fail(nth, true);
    const size_t failing = disk.requests.size() + nth;
    uint32_t code = 0;
    for (size_t i = 0; i < steps.size(); ++i) code = changes.Run(*root, i);
    const bool failed = disk.requests.size() >= failing;
    root.reset();
    if (!failed) break;
    if (!code && !Tell("all requests fail from " + std::to_string(nth) + " on, a " +
                           Describe(disk.requests[failing - 1]),
                       {"the last flush succeeds"})) {
      break;
    }
  }
}

std::string NameOf(const testing::TestParamInfo<std::tuple<Format, Scenario>>& info) {
  return std::string(std::get<0>(info.param).name) + "_" + std::get<1>(info.param).name;
}

const auto kAll = testing::Combine(testing::ValuesIn(kFormats), testing::ValuesIn(Scenarios()));
INSTANTIATE_TEST_SUITE_P(Formats, PowerCut, kAll, NameOf);
INSTANTIATE_TEST_SUITE_P(Formats, FailingDisk, kAll, NameOf);

}  // namespace
