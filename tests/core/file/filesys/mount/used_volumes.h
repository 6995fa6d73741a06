#pragma once

#include <string>

#include "core/file/filesys/fat/format.h"
#include "tests/core/file/filesys/extfs/extfs_volume.h"
#include "tests/core/file/filesys/fat/fat_volume.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/known_changes.h"
#include "tests/simulated/random_changes.h"
#include "tests/simulated/used_volume.h"

// Volumes as years of use leave them, for the tests that all drivers share.

// What the tests need to know of a file system. Each script gets the volume as its input.
struct FileSystem {
  const FileSystemFactory& factory;
  std::string (*run_tools)(const std::string& script, const std::string& input);
  const char* make;  // a function that makes a volume in the file `image`, over what is there
  const char* change = "";  // prints the volume with so many $files more, made by another system
  const char* list;         // lists what is on it, as RandomChanges does, or prints what is wrong
  const char* repair;       // prints the volume as its own system mends it, or what it can't mend
  const char* faults = "";  // prints them, unless the volume is marked as in use
  Simulated::RandomChanges::Abilities random = {};
  Simulated::KnownChanges::Abilities known = {};
  const char* refused_steps[2] = {"", ""};  // of the scenarios for KnownChanges
};

inline constexpr FileSystem kFat{
    .factory = FileSystemFactoryTable[kFATFactory],
    .run_tools = RunFatTools,
    .make = "cat >image; make() { truncate -s $1 image; shift; mkfs.fat $@ image >log; }",
    // The count of free clusters is only a hint, and wrong here.
    .list = R"(cat >image
        fsck.fat -n image | grep -v 'summary wrong\|  Auto\|^fsck\|^Leaving\|files, \|^$' && exit
        mkdir tree; mcopy -s -n -m -i image ::/ tree; list_tree tree)",
    .repair = R"(cat >image; for i in 1 2 3 4 5; do fsck.fat -a image >log 2>&1 && break; done
        fsck.fat -n image >log && cat image || tail -n 1 log)",
    .faults = R"(cat >image; fsck.fat -n image >log || grep -q 'Dirty bit' log || head -n 4 log)",
    .random = {.all_space_is_usable = false},
    .known = {.names_change_at_once = false},
};

inline constexpr FileSystem kExt{
    .factory = FileSystemFactoryTable[kExtfsFactory],
    .run_tools = RunScript,
    .make = R"(cat >image; id=01234567-89ab-4cde-8f01-23456789abcd
        make() { truncate -s $1 image; shift
                 mke2fs -q -F -U $id -E nodiscard,hash_seed=$id $@ image >log 2>&1; })",
    // The check gives an index to each folder that needs more than a block.
    .change = R"(cat >image
        { echo "mkdir $folder-more"; seq -f "write /dev/null $folder-more/%g" $files; } | edit
        e2fsck -fyD image >log 2>&1 || [ $? = 1 ]; cat image)",
    .list = R"(cat >image; e2fsck -fn image >log 2>&1 || { tail -n 9 log; exit; }
        mkdir tree; show rdump / tree; rmdir tree/lost+found; list_tree tree)",
    .repair = "cat >image; e2fsck -fy image >log 2>&1 || [ $? = 1 ] && cat image || tail -n 1 log",
    .faults = R"(cat >image
        e2fsck -fn image >log 2>&1 || dumpe2fs -h image 2>&1 | grep -q 'state: *not clean' ||
            grep -A1 differ log | head -n 1)",
    .random = {.hard_links = true, .symbolic_links = true},
};

inline constexpr FileSystem kNtfs{
    .factory = FileSystemFactoryTable[kNTFSFactory],
    .run_tools = RunNtfsTools,
    .make =
        "cat >image; make() { truncate -s $1 image; shift; mkntfs -F -Q -q $@ image 2>log >&2; }",
    // The new files need more records than are free, so that the list of records gets into pieces.
    // The streams make a further record necessary for a folder.
    .change =
        R"(cat >v.img; mkdir -p tree/$folder-more tree/$folder-full; head -c 250 /dev/zero >stream
        (cd tree/$folder-more; touch $(seq $files))
        for i in $(seq 40); do touch tree/$folder-full/$i$(printf "%0$((i * 5))d" 0); done
        fill
        number=$(ntfsls -i -f v.img | sed -n 's/ *\([0-9]*\) .*-full$/\1/p')
        for name in a b c; do ntfscp -f -i -N $name v.img stream $number; done
        cat v.img)",
    .list = "cat >v.img; check; extract; list_tree tree",
    .repair = "cat >v.img; ntfsfix v.img >log 2>&1 && cat v.img || tail -n 1 log",
    .faults = "cat >v.img; (check) 2>faults || is_in_use || grep -i 'failed\\|error' faults",
    .random = {.hard_links = true},
    .refused_steps = {"rename boot Boot", "rename many/aaa many/Aaa"},
};

inline constexpr FileSystem kHFSPlus{
    .factory = FileSystemFactoryTable[kHFSPlusFactory],
    .run_tools = RunHFSPlusTools,
    .make = "make() { $scripts/make_volume.py image $@; }",
    .list = "$scripts/check_volume.py image 2>&1",
    // There is no such program for it: it must read as it is.
    .repair = "cat image",
    .faults = R"($scripts/check_volume.py image 2>log >sums ||
        grep -q 'marked as in use' log || tail -n 3 log)",
    .random = {.hard_links = true,
               .symbolic_links = true,
               .full_directories_move = false,
               .all_space_is_usable = false},
    .refused_steps = {"rename from/full to/full", "rename again boot/notes"},
};

struct Format {
  const char* name;
  const FileSystem& system;
  const char* make;  // arguments: a size and options
  uint32_t piece_size;
  uint32_t block_size = 512;
  uint32_t files = 0;  // that another system adds
};

inline void PrintTo(const Format& format, std::ostream* out) {
  *out << format.name;
}

inline std::unique_ptr<rio_dir> Mount(const Format& format, Simulated::Disk& disk,
                                      Common::Error* reason = nullptr) {
  return format.system.factory.OpenFileSystemRootInRange(&disk, 0, disk.GetLastBlock() + 1, reason);
}

// On a disk that another system has used before.
inline Simulated::MemoryDisk MakeVolume(const Format& format) {
  const std::string script = format.system.make + ("\nmake " + std::string(format.make));
  return Simulated::MemoryDisk(
      format.system.run_tools(script + "; cat image", Simulated::OldBytes(4 << 20)),
      format.block_size);
}

// All that this leaves lies in the folder and in others whose names begin like its own.
inline void UseForYears(const Format& format, Simulated::MemoryDisk& disk,
                        const std::string& folder) {
  Simulated::UseForYears(*Mount(format, disk), folder, format.piece_size);
  if (format.files) {
    disk.bytes =
        format.system.run_tools("folder='" + folder + "' files=" + std::to_string(format.files) +
                                    "\n" + format.system.change,
                                disk.bytes);
  }
  // Others use the count of free clusters as a hint only, and may leave a wrong one.
  auto& info = reinterpret_cast<fat::FSInfo&>(disk.bytes[512]);
  if (info.lead_signature == fat::FSInfo::kLeadSignature) {
    info.free_clusters = info.free_clusters + 3000;
  }
}
