#pragma once

#include <optional>

#include "core/file/filesys/fat/layout.h"
#include "core/file/filesys/framework/windows.h"

// Reads FAT12, FAT16 and FAT32 volumes.
class FATDriver : public FileSystemDriverWindows {
 public:
  class FATHandler;
  class FATDirectory;
  class FATIterator;
  class FATFile;

  // Reads the first block itself when it is null. The filter has a bit for each cluster, from
  // cluster 2 and the lowest bit on. Files and directories whose first cluster isn't set there are
  // hidden.
  FATDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t volume_size,
            uint32_t cache_key, const uint8_t* first_block, const uint8_t* filter,
            uint32_t filter_size);
  ~FATDriver() override;

  // An id is the directory's first cluster.
  std::unique_ptr<DirectoryObject> OpenDirById(uint64_t id) override;
  uint64_t GetRootId() override { return 0; }
  const char* FSType() override { return layout_.root_cluster ? "FAT32" : "FAT16"; }
  void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) override;
  void GetVolumeLabel(char16_t* buffer, uint32_t units) override;
  int CompareNames(const file_identifier& a, const file_identifier& b) override;
  void NormalizeName(std::u16string& name) override;
  void PrepareToWrite() override;

  // For the volume's files and directories

  const fat::VolumeLayout& Layout() const { return layout_; }
  FATHandler& Table() const { return *table_; }
  uint32_t ClusterSize() const { return layout_.sectors_per_cluster * BlockSize(); }
  BufferRef GetCluster(uint32_t cluster) {
    return GetBuffer(layout_.FirstSector(cluster), layout_.sectors_per_cluster);
  }
  bool PassesFilter(const fat::ShortEntry& entry) const;

 private:
  uint32_t GetAvailableClusters();

  const uint8_t* const filter_;
  const uint32_t filter_size_;
  fat::VolumeLayout layout_;
  std::unique_ptr<FATHandler> table_;
  std::optional<uint32_t> free_clusters_;  // once somebody asked
};

// Told from other errors by its type; it has no text.
struct FileNotFound : Common::Error {
  explicit FileNotFound(const Common::ErrorLocation& at);
};
