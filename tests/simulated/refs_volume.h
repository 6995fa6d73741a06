#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "tests/simulated/disk.h"

// Makes ReFS volumes, since no program here does. It shares no code with the driver: two readings
// of the format must agree.
namespace Simulated {

struct RefsEntry {
  enum Kind { kFile, kFolder, kLink, kFolderLink, kMountPoint };

  std::u16string path;  // such as u"boot/vmlinuz"; folders stand before what they hold
  Kind kind = kFile;
  std::string content = {};
  std::u16string target = {};  // as it's stored
  bool is_relative = false;
  std::u16string second_path = {};  // another name of the file
  int64_t time = 1766448000000;     // in milliseconds since 1970

  // How the file's data lie.
  bool is_inline = false;
  uint32_t extent_size = 0;    // in clusters, with gaps between them; 0: as few extents as possible
  uint32_t checksum_size = 0;  // 0, 4 or 8 bytes for each unit of the data
  bool has_holes = false;      // clusters of zeros have no place on the disk
  std::optional<uint64_t> valid_size = {};  // behind it the disk holds something else
  uint32_t slab = 0;                        // the packed container that holds them, from 1 on
};

// A container whose data were moved together.
struct RefsSlab {
  uint32_t compression = 0;     // 1 LZ4, 2 zstd
  uint32_t chunk_clusters = 4;  // what is compressed at once
  uint32_t chunks_per_record = 3;
  uint32_t range_count = 3;
};

struct RefsOptions {
  uint32_t version = 3;
  uint32_t cluster_size = 4096;  // 1.x counts in blocks of 16384
  uint32_t sector_size = 512;
  uint64_t size = 512 << 20;
  bool is_late = false;          // longer references, CRC-64, and some fields at other places
  bool is_scattered = false;     // the clusters of a node lie apart
  bool keys_are_starts = false;  // branches of extent tables tell where the last extents start
  std::vector<RefsSlab> slabs = {};
  // Gets each page before its checksum is taken: "boot", "superblock 0", "checkpoint 1", "node 600"
  // and so on for a table's nodes, from the leaves to the root.
  std::function<void(const std::string& name, uint64_t cluster, std::string& page)> change = {};
};

// A volume in memory, which takes no more of it than what lies there.
class RefsVolume : public Disk {
 public:
  explicit RefsVolume(const std::vector<RefsEntry>& entries, const RefsOptions& options = {});

  // Where what was written under this name lies: pages as above, a file's first data by its path.
  uint64_t Place(const std::string& name) const { return places_.at(name); }
  uint8_t& At(uint64_t offset);
  void Save(const std::string& path) const;

 private:
  friend class RefsBuilder;
  Common::Error Read(uint64_t offset, void* to, size_t count) override;
  Common::Error Write(uint64_t offset, const void* from, size_t count) override;

  uint64_t size_;
  std::map<uint64_t, std::string> pieces_;  // by where they lie
  std::map<std::string, uint64_t> places_;
};

uint32_t RefsCrc32c(const std::string& bytes);
uint64_t RefsCrc64(const std::string& bytes);

}  // namespace Simulated
