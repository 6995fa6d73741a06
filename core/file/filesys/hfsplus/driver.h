#pragma once

#include <array>

#include "core/file/filesys/framework/posix.h"
#include "core/file/filesys/hfsplus/allocation_file.h"
#include "core/file/filesys/hfsplus/attributes_file.h"
#include "core/file/filesys/hfsplus/catalog_file.h"
#include "core/file/filesys/hfsplus/extents_overflow_file.h"
#include "core/file/filesys/hfsplus/replay_items.h"
#include "core/file/filesys/hfsplus/volume_header.h"

namespace hfsplus {

class HFSPlusFileObject;
class HFSPlusJournal;

// A mounted HFS+ or HFSX volume. While it's only read, nothing is written to it: what the journal
// holds is read from the journal. The first change brings all this to its own place and marks the
// volume as in use, which only a sound unmount takes back. Changes aren't journaled.
//
// "Block" means an allocation block here, which consists of one or several of the disk's blocks.
// Files and folders are known by their number in the catalog.
class HFSPlusDriver : public FileSystemDriverPosix {
 public:
  // The filter is a bitmap of `filter_size` bytes, to be taken for the volume's own. With a filter
  // the volume can't be changed.
  HFSPlusDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t partition_size,
                uint32_t cache_key, const uint8_t* filter = nullptr, uint32_t filter_size = 0);
  ~HFSPlusDriver() override;

  std::unique_ptr<DirectoryObject> OpenDirById(uint64_t id) override;
  uint64_t GetRootId() override { return kRootFolderId; }
  const char* FSType() override { return "HFS+"; }
  void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) override;
  void GetVolumeLabel(char16_t* buffer, uint32_t units) override;
  bool CanBackup() override { return true; }
  void PrepareToWrite() override;
  void FlushMetadata() override;
  void Free(uint32_t kind, uint64_t first, uint64_t count) override;
  uint32_t BlocksOfFreed(uint32_t kind) const override;

  // --- For the driver's own parts

  uint32_t BytesPerBlock() const { return disk_blocks_per_block_ * BlockSize(); }
  uint32_t DiskBlocksPerBlock() const { return disk_blocks_per_block_; }

  // These are the volume's own structures. They stay as long as the driver.
  HFSPlusVolumeHeader& Header() const { return *header_; }
  AllocationFile& Allocation() const { return *allocation_; }
  ExtentsOverflowFile& ExtentsOverflow() const { return *extents_overflow_; }
  CatalogFile& Catalog() const { return *catalog_; }
  AttributesFile& Attributes() const { return *attributes_; }

  // Whether changes broke off before this mount, so that records may contradict each other.
  bool WasCutOff() const { return !in_use_ && Header()->attributes & kInconsistent; }

  // Reads bytes of the volume, or the newer ones that the journal has for the same place. `done`
  // grows by the bytes that came, also before a failure.
  void ReadVolume(void* to, uint64_t offset, uint64_t count, uint32_t* done = nullptr);
  // Reads bytes of a fork in the same way. Raises "The file is corrupted." past its blocks.
  void ReadFork(const ExtentsArray& extents, void* to, uint64_t offset, uint64_t count,
                uint32_t* done = nullptr);
  VolumeHeader ReadVolumeHeader(bool is_alternate);

  // Writes bytes of the volume, and leaves the rest of their disk blocks as it is. Called only
  // after PrepareToWrite, when nothing is read from the journal any more.
  void WriteVolume(const void* from, uint64_t offset, uint64_t count);
  // Waits until the disk has stored all that was written so far. Some of it may only be in the
  // cache before.
  void FinishWrites();
  void WriteFork(const ExtentsArray& extents, const void* from, uint64_t offset, uint64_t count);
  // Fills the fork with zeros from `offset` on, up to the end of the disk block that holds the last
  // byte before `end`.
  void ClearFork(const ExtentsArray& extents, uint64_t offset, uint64_t end);
  void CopyFork(const ExtentsArray& from, const ExtentsArray& to, uint64_t size);
  // Raises "The file is corrupted." unless all these blocks are in use, and none waits to become
  // free.
  void CheckInUse(const ExtentsArray& blocks);
  // Makes the blocks free when the disk has forgotten them. Raises what CheckInUse does, before any
  // change.
  void FreeBlocksLater(const ExtentsArray& blocks);

  // Whether the entry is one that no listing shows and nobody may change: the folder behind hard
  // links, or one of the journal's files. On a volume without a journal these are files like
  // others.
  bool IsHiddenRootItem(const std::u16string& name, uint32_t parent_id) const {
    return name == MakePrivateDataDirectoryName() ||
           (journal_ && IsJournalFileName(name, parent_id));
  }
  // Removes the file or hard link with this number, wherever it stands.
  void RemoveFile(uint32_t id);

  // Returns the open file that has this record, or opens it. For a hard link this is the file
  // behind it.
  boost::intrusive_ptr<HFSPlusFileObject> OpenFileObject(const CatalogFileRecord& record);
  // Returns the open file with this number, or null when it isn't open.
  HFSPlusFileObject* FindFileObject(uint32_t id) const {
    const auto open = open_files_.find(id);
    return open == open_files_.end() ? nullptr : open->second;
  }
  void ForgetFileObject(uint32_t id) { open_files_.erase(id); }

  // Whether a HeldNodes lives.
  bool HoldsNodes() const { return node_holders_ != 0; }

 private:
  friend class HeldNodes;

  std::array<NodeFile*, 3> Trees() const {
    return {catalog_.get(), attributes_.get(), extents_overflow_.get()};
  }
  void WriteVolumeHeader(const VolumeHeader& header, bool is_alternate);
  void MarkUnmounted();

  uint32_t disk_blocks_per_block_ = 1;  // which is a guess until the volume header is known
  bool read_only_ = false;
  bool in_use_ = false;            // since this mount's first change, as the disk says too
  VolumeHeader header_on_disk_{};  // known since the same change
  HFSPlusReplayItemsMap replay_items_;
  std::unique_ptr<HFSPlusJournal> journal_;  // null on a volume without one
  std::unique_ptr<HFSPlusVolumeHeader> header_;
  std::unique_ptr<AllocationFile> allocation_;
  std::unique_ptr<ExtentsOverflowFile> extents_overflow_;
  std::unique_ptr<CatalogFile> catalog_;
  std::unique_ptr<AttributesFile> attributes_;
  std::map<uint32_t, HFSPlusFileObject*> open_files_;
  uint32_t node_holders_ = 0;  // counts the HeldNodes that live
};

// While it lives, all nodes that the trees read or add stay in memory, also after a flush. A change
// begins with one and reads whatever it may need, so that no disk error stops it halfway. Only a
// search that may pass many nodes, such as that for a free number, comes before. Inside another one
// it does nothing.
class HeldNodes {
 public:
  explicit HeldNodes(HFSPlusDriver& driver) : driver_(driver) { ++driver.node_holders_; }
  HeldNodes(const HeldNodes&) = delete;
  HeldNodes& operator=(const HeldNodes&) = delete;
  ~HeldNodes() {
    if (--driver_.node_holders_ != 0) return;
    for (NodeFile* tree : driver_.Trees()) tree->TrimCache();
  }

 private:
  HFSPlusDriver& driver_;
};

}  // namespace hfsplus
