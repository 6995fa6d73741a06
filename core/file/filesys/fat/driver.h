#pragma once

#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "core/file/filesys/fat/layout.h"
#include "core/file/filesys/framework/windows.h"

// Clusters of a chain that lie together on the disk.
struct ClusterRun {
  uint32_t start = 0;
  uint32_t end = 0;   // the cluster behind the last one
  uint32_t next = 0;  // where the chain goes on; it ends unless this is a cluster of the volume

  uint32_t Length() const { return end - start; }
};

// Clusters that are free and lie together, and where to search on from there.
struct FreeRun {
  uint32_t start = 2;
  uint32_t end = 2;
  uint32_t cursor = 2;
};

// Reads and changes FAT12, FAT16 and FAT32 volumes. write_order.h tells what a power cut leaves of
// them.
class FATDriver : public FileSystemDriverWindows {
 public:
  class FATHandler;
  class FATDirectory;
  class FATIterator;
  class FATFile;

  // Reads the first block itself when it is null. The filter has a bit for each cluster, from
  // cluster 2 and the lowest bit on. Files and directories whose first cluster isn't set there are
  // hidden, and the volume is read-only.
  FATDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t volume_size,
            uint32_t cache_key, const uint8_t* first_block, const uint8_t* filter,
            uint32_t filter_size);
  ~FATDriver() override;

  // A directory's id is its first cluster, or 0 for the root.
  std::unique_ptr<DirectoryObject> OpenDirById(uint64_t id) override;
  uint64_t GetRootId() override { return 0; }
  const char* FSType() override { return layout_.root_cluster ? "FAT32" : "FAT16"; }
  void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) override;
  void GetVolumeLabel(char16_t* buffer, uint32_t units) override;
  int CompareNames(const file_identifier& a, const file_identifier& b) override;
  void NormalizeName(std::u16string& name) override;
  void PrepareToWrite() override;
  void FlushMetadata() override;
  void WriteBack() override;
  void Free(uint32_t kind, uint64_t first, uint64_t count) override;
  void WriteBlocks(const uint8_t* from, uint64_t block, uint64_t count) override;
  void IOCTL(ioctl_request* request) override;

  // --- For the volume's files and directories

  const fat::VolumeLayout& Layout() const { return layout_; }
  FATHandler& Table() const { return *table_; }
  uint32_t ClusterSize() const { return layout_.sectors_per_cluster * BlockSize(); }
  BufferRef GetCluster(uint32_t cluster) {
    return GetBuffer(layout_.FirstSector(cluster), layout_.sectors_per_cluster);
  }
  // Clears a cluster for a directory, without reading what the disk has there.
  BufferRef GetEmptyCluster(uint32_t cluster);
  bool PassesFilter(const fat::ShortEntry& entry) const;

  // Takes a free cluster, which is a chain of its own then and still holds old data. Raises
  // fat::FileDiskFull when there is none.
  uint32_t AllocateCluster();
  // Does the same with several that lie together, and links them.
  uint32_t AllocateRun(uint32_t cluster_count);
  // Returns all clusters of the chain from this one on; none if it isn't a cluster of the volume.
  std::vector<ClusterRun> ReadChain(uint32_t first_cluster);
  // Frees the clusters as soon as nothing on the disk leads to them. In memory nothing may do so
  // any more.
  void FreeClusters(const std::vector<ClusterRun>& runs);
  // Ends a file's chain before the cluster `next`. The disk keeps the link until the next
  // write-back has brought the file's size there: with a chain too short for it, nobody could read
  // the file.
  void EndChain(uint32_t last, uint32_t next);
  // Whether the disk still has such a link. Until it's gone, the chain can't go on elsewhere.
  bool HasOldLink(uint32_t last) const { return old_links_.contains(last); }
  // Deletes the parts of a long name in a cluster as soon as the disk no longer has the name's
  // short entry, which lies in a later one.
  void FreeNameParts(const BufferRef& cluster, uint64_t first, uint64_t count);
  // Counts how often that was done. Directories have more room then.
  uint32_t NamePartsFreed() const { return name_parts_freed_; }
  // Counts the write-backs. What was taken since the last one began isn't on the disk.
  uint32_t WriteBacks() const { return write_backs_; }

  // Whether one of these clusters has lost an entry that isn't on the disk in its new place.
  bool HasEntryLeft(const std::vector<ClusterRun>& runs);

 private:
  uint32_t GetAvailableClusters();
  void CountFreed(int32_t clusters);
  void MakeFilesFirst(const char16_t* first, const char16_t* second);
  void WriteNewSizes();
  void MarkSound(bool sound);
  void MarkUnmounted();

  const uint8_t* const filter_;
  const uint32_t filter_size_;
  fat::VolumeLayout layout_;
  std::unique_ptr<FATHandler> table_;
  std::optional<uint32_t> free_clusters_;  // known once somebody has asked
  int32_t unsaved_freed_ = 0;              // freed ones less taken ones, since the volume was told
  FreeRun free_run_;                       // from which clusters are taken next
  uint32_t write_backs_ = 1;
  uint32_t name_parts_freed_ = 0;
  std::map<uint32_t, uint32_t> old_links_;  // what EndChain cut off, by the last cluster
  bool marked_in_use_ = false;              // by this driver, not by another system
};

// "MKFF" to the driver: moves one or two files to the beginning of the root directory.
struct MakeFilesFirstRequest : ioctl_request {
  const char16_t* first;
  const char16_t* second;  // null for one file alone
};

namespace fat {

// Errors with types of their own, by which callers tell them from all others.
struct FileNotFound : Common::Error {
  explicit FileNotFound(const Common::ErrorLocation& at) : Error(at, Common::kFileNotFound) {}
};
struct FileDiskFull : Common::Error {
  explicit FileDiskFull(const Common::ErrorLocation& at) : Error(at, Common::kDiskFull) {}
};

}  // namespace fat
