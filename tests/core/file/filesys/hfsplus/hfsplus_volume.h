#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "core/common/text.h"
#include "core/file/filesys/mount/factories.h"
#include "tests/simulated/command.h"
#include "tests/simulated/disk.h"

// What a script of this folder prints, when it's given the input.
inline std::string RunHFSPlusScript(const std::string& name, const std::string& arguments,
                                    const std::string& input = "") {
  // A compiler may know this file by its way from where it built the program.
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
  const std::string folder = (program.parent_path() / __FILE__).parent_path();
  return Simulated::RunCommand("cat >image; export PYTHONDONTWRITEBYTECODE=1; python3 '" + folder +
                                   "/" + name + "' " + arguments,
                               input);
}

// A volume in memory, made by make_volume.py with these arguments.
class HFSPlusVolume {
 public:
  explicit HFSPlusVolume(const std::string& arguments, uint32_t sector_size = 512)
      : disk(RunHFSPlusScript("make_volume.py", "image " + arguments + " && cat image"),
             sector_size) {}

  std::unique_ptr<rio_dir> Mount() {
    return FileSystemFactoryTable[4].OpenFileSystemRootInRange(&disk, 0, disk.GetLastBlock() + 1);
  }

  // What a reader of the format finds there. Throws when something is wrong, and prints it.
  std::string Listing() { return RunHFSPlusScript("check_volume.py", "image", disk.bytes); }

  Simulated::MemoryDisk disk;
};
