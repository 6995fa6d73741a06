#pragma once

#include <memory>
#include <string>

#include "core/common/text.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "core/file/filesys/mount/factories.h"
#include "tests/simulated/command.h"
#include "tests/simulated/disk.h"

// Runs a shell script that finds this folder's programs in $scripts and the input as the file
// image.
inline std::string RunHFSPlusTools(const std::string& script, const std::string& input = "") {
  return Simulated::RunCommand("set -e; export PYTHONDONTWRITEBYTECODE=1 scripts='" +
                                   Simulated::SourceFolder() + "'; cat >image\n" + script,
                               input);
}

// A volume in memory. A test can damage it before it's mounted.
class HFSPlusVolume {
 public:
  // The arguments are for make_volume.py.
  explicit HFSPlusVolume(const std::string& arguments, uint32_t sector_size = 512)
      : disk(RunHFSPlusTools("$scripts/make_volume.py image " + arguments + "; cat image"),
             sector_size) {}

  Simulated::MemoryDisk disk;

  std::unique_ptr<rio_dir> Mount(Common::Error* reason = nullptr) {
    const FileSystemFactory factory{CreateHFSPlusDriver, 0};
    return factory.OpenFileSystemRootInRange(&disk, 0, disk.GetLastBlock() + 1, reason);
  }

  boost::intrusive_ptr<hfsplus::HFSPlusDriver> MountDriver() {
    return new hfsplus::HFSPlusDriver(&disk, 0, disk.GetLastBlock() + 1, 0);
  }

  hfsplus::VolumeHeader& Header() { return At<hfsplus::VolumeHeader>(1024); }

  // What the first node of a tree says of it.
  hfsplus::HeaderRecord& TreeHeader(const hfsplus::HFSPlusForkData& tree) {
    const size_t place = tree.extents[0].start_block * Header().block_size;
    return At<hfsplus::HeaderRecord>(place + sizeof(hfsplus::NodeDescriptor));
  }
  hfsplus::HeaderRecord& CatalogHeader() { return TreeHeader(Header().catalog_file); }

  // What a reader of the format finds there. Throws when something is wrong, and prints it.
  std::string Listing() { return RunHFSPlusTools("$scripts/check_volume.py image", disk.bytes); }

  template <class T>
  T& At(size_t offset) {
    return *reinterpret_cast<T*>(&disk.bytes.at(offset));
  }
};
