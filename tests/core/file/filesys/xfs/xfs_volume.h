/*
 * Makes XFS volumes for tests by running shell scripts, and opens them in memory with the driver.
 * A script's image is read into a MemoryDisk, the driver is set on the whole of it, and the root
 * directory is opened from the driver. The shell functions stop the script at the first command
 * that fails.
 */
#pragma once

#include <memory>
#include <string>

#include "core/file/filesys/xfs/driver.h"
#include "tests/simulated/command.h"
#include "tests/simulated/disk.h"

// For the scripts that make a volume from the folder "tree", and change it.
inline constexpr char kXFSFunctions[] = R"sh(set -e
prototype() {  # how mkfs is told what to put into a folder
  for path in "$1"/*; do
    name=${path##*/}
    if [ -L "$path" ]; then echo "$name l--777 0 0 $(readlink "$path")"
    elif [ -p "$path" ]; then echo "$name p--644 0 0"
    elif [ -f "$path" ]; then echo "$name ---644 0 0 $path"
    elif [ -d "$path" ]; then echo "$name d--755 0 0"; prototype "$path"; echo '$'
    fi
  done
}
make() {  # size, options
  { printf 'x\n0 0\nd--755 0 0\n'; prototype tree; echo '$'; } > prototype
  truncate -s $1 image
  shift
  mkfs.xfs --unsupported -q -f -p prototype $* image > log 2>&1
}
edit() {  # commands for xfs_db that say where, field, value
  printf "$1\nwrite -d $2 $3\n" | xfs_db -x image > log 2>&1
  grep -qF "$2 = " log
}
poke() { printf $2 | dd of=image bs=1 seek=$(($1)) conv=notrunc status=none; }  # offset, bytes
)sh";

struct XFSVolume {
  // The script leaves the volume in the file "image".
  explicit XFSVolume(const std::string& script)
      : XFSVolume(Simulated::MemoryDisk(
            Simulated::RunCommand(kXFSFunctions + script + "\ncat image", ""))) {}
  // Throws Common::Error if the driver refuses the volume.
  explicit XFSVolume(Simulated::MemoryDisk volume)
      : disk(std::move(volume)),
        driver(new XFSDriver(&disk, 0, disk.GetLastBlock() + 1, 0)),
        root(driver->OpenRootDirectory()) {}

  // What opening a file and reading it to its end comes to.
  uint32_t Read(const char16_t* path) {
    // A failed opening leaves its error with the root, a failed read with the file.
    const std::unique_ptr<ri_file> file(root->Open(path, true));
    if (!file) return root->TakeError().Code();
    contents.resize(file->GetSize());
    file->Read(contents.data(), uint32_t(contents.size()));
    return file->TakeError().Code();
  }

  // The driver keeps this disk's address, so the disk has to come first, and the volume must stay
  // in place and outlive other references to the driver.
  Simulated::MemoryDisk disk;
  boost::intrusive_ptr<XFSDriver> driver;
  std::unique_ptr<rio_dir> root;
  std::string contents;
};
