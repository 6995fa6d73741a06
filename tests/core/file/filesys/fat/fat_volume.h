#pragma once

#include <memory>
#include <stdexcept>
#include <string>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/fat/layout.h"
#include "core/file/filesys/mount/factories.h"
#include "tests/simulated/command.h"
#include "tests/simulated/disk.h"

// Runs a shell script with the FAT tools. `fill IMAGE TREE` brings a folder's contents to a volume,
// always in the same order; without blanks in names.
inline std::string RunFatTools(const std::string& script, const std::string& input = "") {
  return Simulated::RunCommand(
      R"(set -e; export PATH=$PATH:/usr/sbin LC_ALL=C.UTF-8 MTOOLS_SKIP_CHECK=1
      fill() {
        for folder in $(find $2 -type d -printf '%P/\n' | sort); do
          [ $folder = / ] || mmd -i $1 ::/${folder%/}
          files=$(find $2/$folder -maxdepth 1 -type f | sort)
          [ -z "$files" ] || mcopy -i $1 $files ::/$folder
        done
      }
      )" + script,
      input);
}

inline const FileSystemFactory fat_factory{CreateFATDriver, 0};

// A volume in memory that the real tools made. A test can damage it before it's mounted.
class FatVolume {
 public:
  // The commands fill the image f.img.
  FatVolume(const std::string& size, const std::string& options, const std::string& commands = "")
      : disk(RunFatTools("truncate -s " + size + " f.img; mkfs.fat " + options + " f.img >&2\n" +
                         commands + "\ncat f.img")) {}

  Simulated::MemoryDisk disk;

  fat::BootSector& Boot() { return At<fat::BootSector>(0); }
  fat::VolumeLayout Layout() {
    return fat::ReadLayout(Boot(), disk.GetBlockSize(), disk.GetLastBlock() + 1);
  }

  // The first entry with this name of eight and three characters.
  fat::ShortEntry& Entry(const std::string& name) {
    const size_t found = disk.bytes.find(name);
    if (found == disk.bytes.npos) throw std::runtime_error(name + " isn't on the volume");
    return At<fat::ShortEntry>(found);
  }

  // What a table of a FAT32 volume says of a cluster.
  fat::little_uint32_t& Next(uint32_t cluster, uint32_t table = 0) {
    const uint32_t sector = Boot().reserved_sectors + table * Boot().fat32.table_sectors;
    return At<fat::little_uint32_t>(uint64_t(sector) * disk.GetBlockSize() + cluster * 4);
  }
  void SetNext(uint32_t cluster, uint32_t next) { Next(cluster, 0) = Next(cluster, 1) = next; }

  // What fsck.fat finds wrong.
  std::string Faults() { return RunFatTools("cat >f.img; fsck.fat -n f.img || true", disk.bytes); }

  std::unique_ptr<rio_dir> Mount() {
    return fat_factory.OpenFileSystemRootInRange(&disk, 0, disk.GetLastBlock() + 1);
  }

  template <class T>
  T& At(size_t offset) {
    return *reinterpret_cast<T*>(&disk.bytes.at(offset));
  }
};

// The names in a directory, each with a space behind it, then the code of the error that ended it.
inline std::string List(i_dir& directory) {
  const std::unique_ptr<i_dir::iterator> entry(directory.GetIterator());
  if (!entry) return std::to_string(directory.TakeError().Code());
  std::string text;
  while (!entry->HasError()) {
    std::string name;
    Common::Utf16ToUtf8(name, entry->FileName());
    text += name + " ";
    entry->Next();
  }
  const uint32_t end = entry->TakeError().Code();
  return end == Common::kEndOfFile.code ? text : text + std::to_string(end);
}
