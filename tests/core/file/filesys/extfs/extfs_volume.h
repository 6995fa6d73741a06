#pragma once

#include <memory>
#include <string>

#include "core/common/text.h"
#include "core/file/filesys/extfs/driver.h"
#include "tests/simulated/command.h"
#include "tests/simulated/disk.h"

// Runs a shell script around a volume in the file "image", with the real tools. Steps for the
// volume program have spaces here instead of tabs.
inline std::string RunScript(const std::string& script, const std::string& input = "") {
  return Simulated::RunCommand(R"(set -e
make() { mke2fs -q -F "$@" > log 2>&1; }
edit() { debugfs -w -f - image > log 2>&1; }
show() { debugfs -R "$*" image 2> log; }
check() { e2fsck -fn image > log 2>&1 || { cat log >&2; return 1; }; }
change() { tr ' ' '\t' | volume change image && check; }
free_counts() { dumpe2fs -h image 2> log | grep '^Free [bi]'; }
)" + script,
                               input);
}

// A volume in memory, which a script makes.
struct ExtfsVolume {
  explicit ExtfsVolume(const std::string& script) : disk(RunScript(script + "\ncat image")) {}

  // The volume is mounted as long as the driver is held.
  boost::intrusive_ptr<extfs::ExtfsDriver> MountDriver() {
    return boost::intrusive_ptr(new extfs::ExtfsDriver(&disk, 0, disk.GetLastBlock() + 1, 0));
  }
  std::unique_ptr<rio_dir> Mount() { return MountDriver()->OpenRootDirectory(); }

  // Throws unless the checker is content.
  void Check() const { RunScript("cat > image; check", disk.bytes); }

  Simulated::MemoryDisk disk;
};
