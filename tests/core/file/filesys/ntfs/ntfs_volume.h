#pragma once

#include <memory>
#include <string>

#include "core/common/file_errors.h"
#include "core/file/filesys/mount/factories.h"
#include "tests/simulated/command.h"
#include "tests/simulated/disk.h"

inline constexpr char kSkipped[] = "skip\n";

// Runs a shell script with the NTFS tools. `make` makes the volume v.img, `fill` gives it the
// contents of the folder tree, `check` judges it, `is_in_use` finds its mark, and `extract` copies
// its contents to that folder. None needs a mount. `attach` mounts the volume as the folder mnt,
// and `detach` ends that. Where nothing can be mounted, the script ends there and prints kSkipped
// only. `link_folder` turns an empty folder of a mounted volume into a junction to C:\dir.
inline std::string RunNtfsTools(const std::string& script, const std::string& input = "") {
  return Simulated::RunCommand(R"(set -e; export LC_ALL=C.UTF-8
      fail() { cat log >&2; exit 1; }
      make() { truncate -s $1 v.img; shift; mkntfs -F -q "$@" v.img 2>log >&2 || fail; }
      fill() {
        wimlib-imagex capture tree t.wim --compress=none --norpfix >log 2>&1 || fail
        wimlib-imagex apply t.wim 1 v.img >log 2>&1 || fail
      }
      check() {
        ntfsresize -i -f v.img >log 2>&1 || grep -q 'Volume is full' log || fail
        ntfssecaudit -ar v.img >log 2>&1 || fail; grep -q "No errors were found" log || fail
      }
      # Whether the volume is marked as in use. A tool reads that only when the copy of the first
      # records is equal.
      is_in_use() {
        number() { od -An -t u$2 -j $1 -N $2 v.img; }
        cp v.img marked.img
        dd if=v.img of=marked.img bs=512 count=8 conv=notrunc status=none \
          skip=$(($(number 13 1) * $(number 48 8))) seek=$(($(number 13 1) * $(number 56 8)))
        ntfsinfo -f -m marked.img 2>log | grep -q DIRTY
      }
      extract() {
        wimlib-imagex capture v.img t.wim --compress=none --norpfix >log 2>&1 || fail
        rm -rf tree; mkdir tree; wimlib-imagex apply t.wim 1 tree >log 2>&1 || fail
      }
      attach() {
        mnt=$PWD/mnt
        mkdir -p mnt
        ntfs-3g -o compression,streams_interface=windows v.img mnt 2>log || { echo skip; exit; }
        trap detach EXIT
      }
      link_folder() {
        names=5c003f003f005c0043003a005c00640069007200000043003a005c006400690072000000
        setfattr -h -n system.ntfs_reparse_data -v 0x030000a02c0000000000140016000c00$names "$1"
      }
      detach() { trap - EXIT; cd "$mnt/.."; fusermount -u mnt; }
      )" + script,
                               input);
}

inline const FileSystemFactory ntfs_factory{CreateNTFSDriver, 0};

// A volume in memory that the real tools made.
struct NtfsVolume {
  explicit NtfsVolume(const std::string& commands, uint32_t block_size = 512)
      : disk(RunNtfsTools(commands + "\ncat v.img"), block_size) {}

  std::unique_ptr<rio_dir> Mount() {
    return ntfs_factory.OpenFileSystemRootInRange(&disk, 0, disk.GetLastBlock() + 1);
  }

  Simulated::MemoryDisk disk;
};
