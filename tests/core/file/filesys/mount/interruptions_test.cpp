// A power cut and a disk that fails cost nothing that was on the volume: the same for every driver
// that writes. After it the volume gets the check that its own system would give it.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>

#include "tests/core/file/filesys/extfs/extfs_volume.h"
#include "tests/core/file/filesys/fat/fat_volume.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/frozen_clock.h"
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
  const char* check;   // $image; prints what isn't sound, unless it's marked as in use
  KnownChanges::Abilities abilities = {};
  bool takes_a_tree = true;  // or the driver itself must bring it there
  const char* refused_steps[2] = {"", ""};
  bool marks_use = true;  // while it's being changed
};

void PrintTo(const Format& format, std::ostream* out) {
  *out << format.name;
}

constexpr Format Fat(const char* name, const char* make) {
  return {.name = name,
          .factory = FileSystemFactoryTable[3],
          .run_tools = RunFatTools,
          .make = make,
          .repair = R"(
              for i in 1 2 3 4 5; do fsck.fat -a $image >log 2>&1 && exit; done
              tail -n 1 log)",
          .check = "fsck.fat -n $image >log || grep -q 'Dirty bit is set' log || sed -n 2,4p log",
          .abilities = {.names_change_at_once = false},
          .marks_use = false};
}
constexpr Format kFat16 =
    Fat("Fat16", "mkfs.fat -C -F 16 -s 1 $image 2500 >log; fill $image $tree");
constexpr Format kFat32 =
    Fat("Fat32", "mkfs.fat -C -F 32 -s 1 $image 34000 >log; fill $image $tree");

constexpr Format Ext(const char* name, const char* make) {
  return {.name = name,
          .factory = FileSystemFactoryTable[2],
          .run_tools = RunScript,
          .make = make,
          .repair = "e2fsck -fy $image >log 2>&1 || [ $? = 1 ] || tail -n 1 log",
          .check = R"(
              e2fsck -fn $image >log 2>&1 || dumpe2fs -h $image 2>&1 | grep -q 'state: *not clean' ||
                  grep -A1 differ log | head -n 1)"};
}
constexpr Format kExt2 = Ext("Ext2", "make -t ext2 -b 1024 -d $tree $image 2M");
// With indexes in its large directories.
constexpr Format kExt4 = Ext("Ext4", R"(
    make -t ext4 -b 1024 -J size=1 -d $tree $image 4M
    e2fsck -fyD $image >log 2>&1 || [ $? = 1 ])");

constexpr Format Ntfs(const char* name, const char* make) {
  return {.name = name,
          .factory = FileSystemFactoryTable[5],
          .run_tools = RunNtfsTools,
          .make = make,
          .repair = "ntfsfix $image >log 2>&1 || tail -n 1 log",
          .check = R"(
              cp $image v.img
              number() { od -An -t u$2 -j $1 -N $2 v.img; }
              is_marked() {  # which can be read only when the copy of the first records is equal
                dd if=$image of=v.img bs=512 count=8 conv=notrunc status=none \
                    skip=$(($(number 13 1) * $(number 48 8))) seek=$(($(number 13 1) * $(number 56 8)))
                ntfsinfo -f -m v.img 2>log | grep -q DIRTY
              }
              (check) 2>faults || is_marked || grep -i 'failed\|error' faults)",
          .refused_steps = {"rename boot Boot", "rename many/aaa many/Aaa"}};
}
constexpr Format kNtfs512 =
    Ntfs("Ntfs512", "cp -r $tree tree; make 4M -c 512; fill; cp v.img $image");
constexpr Format kNtfs4K =
    Ntfs("Ntfs4K", "cp -r $tree tree; make 4M -c 4096; fill; cp v.img $image");

// There is no check program for it: it must read as it is.
constexpr Format kHFSPlus{.name = "HFSPlus",
                          .factory = FileSystemFactoryTable[4],
                          .run_tools = RunHFSPlusTools,
                          .make = "$scripts/make_volume.py $image 4 nodes=16 block=512",
                          .repair = "",
                          .check = R"(
                              $scripts/check_volume.py $image 2>log >sums ||
                                  grep -q 'marked as in use' log || tail -n 3 log)",
                          .takes_a_tree = false,
                          .refused_steps = {"rename from/full to/full", "rename again boot/notes"}};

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
                                 "put between 1500",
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
        "remove between", "append pieces 15000", "put new 10000"}}};
  Scenario fill{"FillDirectory", {}};
  for (int i = 0; i < 60; ++i) {
    // Most are empty: this is about their names.
    fill.steps.push_back("put many/a-newer-file-with-a-long-name-" + std::to_string(i) +
                         (i % 10 ? " 0" : " 200"));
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

// What only FAT can do.
const Scenario kRearrange{"Rearrange",
                          {"gather pieces", "first config", "put between 4000", "flush",
                           "first between", "append pieces 9000", "gather between", "gather pieces",
                           "rename config to/config", "first kernel", "put kernel 30000"}};

// Only NTFS takes backups back.
const Scenario kRestore{"Restore",
                        {"restore config 3500", "restore new 12000", "flush", "remove other",
                         "restore kernel 1500000", "restore config 100"}};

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

std::string Hex(uint32_t code) {
  char text[16];
  snprintf(text, sizeof(text), "0x%X", code);
  return text;
}

// A volume as it is before the first step of a scenario.
struct Volume {
  SparseDisk disk;
  KnownTree tree;
};

// A folder for the images that the tools work on.
class Workshop {
 public:
  explicit Workshop(const Format& format) : format_(format) {
    if (!mkdtemp(folder_.data())) throw std::runtime_error("no temporary folder");
    image_ = folder_ + "/image";
  }
  ~Workshop() { std::filesystem::remove_all(folder_); }

  Volume MakeVolume() const {
    const KnownChanges first({}, FirstSteps());
    const KnownTree& tree = first.Before(first.Steps().size());
    for (const std::string& path : tree.directories) {
      std::filesystem::create_directories(folder_ + "/tree/" + path);
    }
    for (const auto& [path, file] : tree.files) {
      std::ofstream(folder_ + "/tree/" + path) << file.Contents();
    }
    RunTools(format_.make);
    SparseDisk disk(image_);
    if (!format_.takes_a_tree) RunAll(first, disk);
    // Two files whose pieces lie between each other's.
    std::vector<std::string> steps;
    for (int i = 0; i < 12; ++i) {
      steps.insert(steps.end(), {"append pieces 1100", "append between 1100"});
    }
    const KnownChanges pieces(tree, steps);
    RunAll(pieces, disk);
    return {disk, pieces.Before(steps.size())};
  }

  std::unique_ptr<rio_dir> Mount(Simulated::Disk& disk, Common::Error* reason = nullptr) const {
    return format_.factory.OpenFileSystemRootInRange(&disk, 0, disk.GetLastBlock() + 1, reason);
  }

  // Tells what is wrong with a copy of the disk after its repair. It may have to be sound before,
  // or marked as in use, since many systems check no other volume.
  std::vector<std::string> Judge(const SparseDisk& disk, const KnownChanges& changes, size_t safe,
                                 size_t begun, bool sound) const {
    disk.Save(image_);
    std::string faults = sound ? RunTools(format_.check) : "";
    if (faults.empty()) faults = RunTools(format_.repair);
    if (!faults.empty()) return {"the check says: " + faults};
    Simulated::ImageDisk repaired(image_);
    repaired.write_protected = true;
    Common::Error reason;
    const std::unique_ptr<rio_dir> root = Mount(repaired, &reason);
    if (!root) return {"it can't be mounted: " + Hex(reason.Code())};
    return changes.Faults(FoundTree(*root), safe, begun, format_.abilities);
  }

 private:
  std::string RunTools(const std::string& script) const {
    return format_.run_tools("tree=" + folder_ + "/tree image=" + image_ + "\n" + script, "");
  }
  void RunAll(const KnownChanges& changes, SparseDisk& disk) const {
    const std::unique_ptr<rio_dir> root = Mount(disk);
    if (!root) throw std::runtime_error("the new volume can't be mounted");
    for (size_t i = 0; i < changes.Steps().size(); ++i) {
      if (changes.Run(*root, i)) throw std::runtime_error(changes.Steps()[i] + " failed");
    }
  }

  const Format& format_;
  std::string folder_ = std::filesystem::temp_directory_path() / "vantrel-XXXXXX";
  std::string image_;
};

class Interruptions : public testing::TestWithParam<std::tuple<Format, Scenario>> {
 protected:
  const Volume& NewVolume() const {
    static std::map<std::string, Volume> known;
    const std::string name = std::get<0>(GetParam()).name;
    const auto found = known.find(name);
    return found != known.end() ? found->second
                                : known.emplace(name, workshop_.MakeVolume()).first->second;
  }

  KnownChanges Changes(bool with_flush) const {
    std::vector<std::string> steps = std::get<1>(GetParam()).steps;
    std::erase_if(steps, [&](const std::string& step) {
      return std::ranges::count(std::get<0>(GetParam()).refused_steps, step) > 0;
    });
    if (with_flush) steps.push_back("flush");
    return {NewVolume().tree, steps};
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

  const Simulated::FrozenClock clock_;
  const Workshop workshop_{std::get<0>(GetParam())};
  int failures_ = 0;
};

class PowerCut : public Interruptions {};

TEST_P(PowerCut, CostsNothing) {
  const KnownChanges changes = Changes(false);
  const std::vector<std::string>& steps = changes.Steps();
  SparseDisk disk = NewVolume().disk;
  disk.logs_writes = true;
  std::vector<size_t> begins;  // of each step and of the unmount, in writes
  {
    const std::unique_ptr<rio_dir> root = workshop_.Mount(disk);
    for (size_t i = 0; i < steps.size(); ++i) {
      begins.push_back(disk.log.size());
      ASSERT_EQ(changes.Run(*root, i), 0u) << steps[i];
    }
    begins.push_back(disk.log.size());
  }

  SparseDisk cut = NewVolume().disk;
  std::set<size_t> seen;
  size_t safe = 0;   // the steps that a flush has brought to the disk
  size_t begun = 0;  // those that may have reached it
  for (size_t write = 1; write <= disk.log.size(); ++write) {
    cut.Apply(disk.log[write - 1]);
    while (begun < steps.size() && begins[begun] < write) ++begun;
    for (size_t i = safe; i < begun; ++i) {
      if (steps[i] == "flush" && begins[i + 1] <= write) safe = i + 1;
    }
    if (write == disk.log.size()) safe = steps.size();
    if (!seen.insert(cut.Hash()).second) continue;
    // The mark goes last.
    const size_t unchecked = disk.log.size() - (std::get<0>(GetParam()).marks_use ? 2 : 1);
    const std::string step = write > begins.back() ? "the unmount" : steps[begun - 1];
    if (!Tell("cut after write " + std::to_string(write) + " of " +
                  std::to_string(disk.log.size()) + ", in: " + step,
              workshop_.Judge(cut, changes, safe, begun, write > unchecked))) {
      break;
    }
  }
}

class FailingDisk : public Interruptions {
 protected:
  // For the nth request after the mount. The last step is a flush, so that nothing is left to the
  // unmount, which can tell nobody of a failure.
  struct Try {
    Try(const FailingDisk& test, size_t nth, bool and_all_after)
        : disk(test.NewVolume().disk), root(test.workshop_.Mount(disk)) {
      failing = disk.requests.size() + nth;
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

    SparseDisk disk;
    std::unique_ptr<rio_dir> root;
    size_t failing;
  };
};

// A step that failed is tried again, and then all is as if nothing had happened.
TEST_P(FailingDisk, CostsNothingWhenItRecovers) {
  const KnownChanges changes = Changes(true);
  const std::vector<std::string>& steps = changes.Steps();
  std::set<size_t> seen;
  for (size_t nth = 1;; ++nth) {
    Try with(*this, nth, false);
    std::vector<std::string> faults;
    std::string failed_step = "the unmount";
    size_t safe = 0;
    size_t i = 0;
    for (; i < steps.size(); ++i) {
      const bool had_failed = with.HasFailed();
      uint32_t code = changes.Run(*with.root, i);
      const bool fails_now = !had_failed && with.HasFailed();
      if (fails_now) failed_step = steps[i];
      // What fails when a file is closed is told by the next flush.
      if (code && (fails_now || (had_failed && steps[i] == "flush"))) {
        code = changes.Run(*with.root, i);
        // It had been completed, or the volume takes no changes until it's mounted again.
        if (code == Common::kFileNotFound.code || code == Common::kAlreadyExists.code) code = 0;
      }
      if (code == Common::kReadOnly.code) {
        ++i;  // the step may have been completed
        break;
      }
      if (code) {
        faults.push_back("then this fails: " + steps[i] + ": " + Hex(code));
        break;
      }
      if (steps[i] == "flush") safe = i + 1;
    }
    with.root.reset();
    if (!with.HasFailed()) break;
    if (faults.empty() && seen.insert(with.disk.Hash() * 31 + safe * steps.size() + i).second) {
      faults = workshop_.Judge(with.disk, changes, safe, i, true);
    }
    if (!Tell("request " + std::to_string(nth) + " fails, a " + with.Describe(failed_step),
              faults)) {
      break;
    }
  }
}

// What is on the disk then is what a power cut leaves, so that not every request need be tried. But
// somebody must be told.
TEST_P(FailingDisk, IsToldOfWhenItDies) {
  const KnownChanges changes = Changes(true);
  const std::vector<std::string>& steps = changes.Steps();
  for (size_t nth = 1;; nth += 1 + nth / 8) {
    Try with(*this, nth, true);
    std::string failed_step;
    bool told = false;
    for (size_t i = 0; i < steps.size(); ++i) {
      told = changes.Run(*with.root, i) || told;
      if (failed_step.empty() && with.HasFailed()) failed_step = steps[i];
    }
    with.root.reset();
    if (failed_step.empty()) break;
    if (!told && !Tell("from request " + std::to_string(nth) + " on all fail, the first a " +
                           with.Describe(failed_step),
                       {"every step succeeds"})) {
      break;
    }
  }
}

std::string NameOf(const testing::TestParamInfo<std::tuple<Format, Scenario>>& info) {
  return std::string(std::get<0>(info.param).name) + "_" + std::get<1>(info.param).name;
}

INSTANTIATE_TEST_SUITE_P(Formats, PowerCut,
                         testing::Combine(testing::Values(kFat16, kFat32, kExt2, kExt4, kNtfs512,
                                                          kNtfs4K, kHFSPlus),
                                          testing::ValuesIn(Scenarios())),
                         NameOf);
INSTANTIATE_TEST_SUITE_P(FatAlone, PowerCut,
                         testing::Combine(testing::Values(kFat16, kFat32),
                                          testing::Values(kRearrange)),
                         NameOf);
INSTANTIATE_TEST_SUITE_P(Links, PowerCut,
                         testing::Combine(testing::Values(kExt2, kExt4, kNtfs512, kNtfs4K,
                                                          kHFSPlus),
                                          testing::Values(kLinks)),
                         NameOf);
INSTANTIATE_TEST_SUITE_P(Restore, PowerCut,
                         testing::Combine(testing::Values(kNtfs512, kNtfs4K),
                                          testing::Values(kRestore)),
                         NameOf);
// One for each driver.
INSTANTIATE_TEST_SUITE_P(Formats, FailingDisk,
                         testing::Combine(testing::Values(kFat16, kExt4, kNtfs4K, kHFSPlus),
                                          testing::ValuesIn(Scenarios())),
                         NameOf);
INSTANTIATE_TEST_SUITE_P(FatAlone, FailingDisk,
                         testing::Combine(testing::Values(kFat16), testing::Values(kRearrange)),
                         NameOf);
INSTANTIATE_TEST_SUITE_P(Links, FailingDisk,
                         testing::Combine(testing::Values(kExt4, kNtfs4K, kHFSPlus),
                                          testing::Values(kLinks)),
                         NameOf);
INSTANTIATE_TEST_SUITE_P(Restore, FailingDisk,
                         testing::Combine(testing::Values(kNtfs4K), testing::Values(kRestore)),
                         NameOf);

}  // namespace
