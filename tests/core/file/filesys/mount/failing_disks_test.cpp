#include "core/file/filesys/framework/file_reference.h"
#include "tests/core/file/filesys/mount/interruptions.h"

namespace {

class FailingDisk : public Interruptions {
 protected:
  // For the nth request after the mount. The last step is a flush, so that nothing is left to the
  // unmount, which can tell nobody of a failure.
  struct Try {
    Try(const Format& format, const StartVolume& volume, size_t nth, bool and_all_after)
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
  ForEachScenario(true, [&](const StartVolume& volume, const KnownChanges& changes) {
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
  ForEachScenario(true, [&](const StartVolume& volume, const KnownChanges& changes) {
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

// What it refused once comes in its order all the same, also that of files that go meanwhile.
TEST_P(FailingDisk, MayLosePowerAfterItHasRecovered) {
  const StartVolume volume(GetParam(), true);
  const KnownChanges changes(volume.tree,
                             {"put config 9000", "put kernel 42000", "append notes 3000", "flush",
                              "remove config", "rename other kernel", "remove notes", "flush"});
  constexpr size_t kFirstFlush = 3;
  for (size_t refused = 1;; ++refused) {
    ChangedDisk disk(volume.disk);
    disk.logs_writes = true;
    const std::unique_ptr<rio_dir> root = Mount(GetParam(), disk);
    size_t writes_before = 0;
    for (size_t i = 0; i < changes.Steps().size(); ++i) {
      if (i == kFirstFlush) disk.RefuseWrite(refused);
      const uint32_t code = changes.Run(*root, i);
      if (i == kFirstFlush && code == 0) return;
      ASSERT_EQ(code, i == kFirstFlush ? Common::kWriteFailed.code : 0) << changes.Steps()[i];
      if (i == kFirstFlush) writes_before = disk.log.size();
    }
    bool goes_on = true;
    Simulated::CutPower(volume.disk, disk.log, [&](MemoryDisk& cut, size_t write) {
      if (write <= writes_before) return true;
      goes_on = Tell("write " + std::to_string(refused) + " of the flush is refused, cut after " +
                         std::to_string(write) + " of " + std::to_string(disk.log.size()),
                     FindFaults(cut, changes, {0, changes.Steps().size()}));
      return goes_on;
    });
    if (!goes_on) return;
  }
}

// All that a worn block costs is the file that lies there.
TEST_P(FailingDisk, IsAsGoodAsNewWithoutTheFileOnABadBlock) {
  const StartVolume volume(GetParam(), false);
  const KnownChanges changes(volume.tree, {"put bad 3000", "remove bad", "put good 3000", "flush"});
  ChangedDisk disk(volume.disk);
  const std::unique_ptr<rio_dir> root = Mount(GetParam(), disk);
  EXPECT_EQ(changes.Run(*root, 0), 0u);
  {
    const std::unique_ptr<ri_file> file(root->Open(u"bad", true));
    FileLocationRequest location{{RequestCode("GSEC")}, 0, 0, false};
    file->Seek(2560);
    file->IOCTL(&location);
    disk.bad_block = location.first_block;
  }
  EXPECT_EQ(Simulated::Flush(*root), Common::kWriteFailed.code);
  for (size_t i = 1; i < changes.Steps().size(); ++i) EXPECT_EQ(changes.Run(*root, i), 0u) << i;
  EXPECT_EQ(FindFaults(disk, changes, {4, 4}), Faults());
}

INSTANTIATE_TEST_SUITE_P(, FailingDisk, testing::Values(kFat16, kExt4, kNtfs4K, kHFSPlus512),
                         NameOf);

}  // namespace
