#pragma once

#include "core/file/filesys/refs/slab.h"
#include "core/file/filesys/refs/volume.h"

namespace refs {

// A mounted ReFS volume of a 3.x format.
//
// Its clusters are known by virtual numbers, since its containers, 64 MiB each, can move: the
// number tells the container and the cluster inside it. Numbers that haven't gone through the
// container map mean no place on the disk.
class ReFSDriver : public ReFSVolume {
 public:
  ReFSDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t partition_size,
             uint32_t cache_key, const uint8_t* first_block = nullptr);

  uint64_t GetRootId() override { return PackInode(0, kRootDirectory); }

  TreeNode LoadNode(Bytes reference, uint64_t table) override;
  TreeNode FindTreeRoot(uint64_t table) override;
  EntryDetails Describe(uint64_t directory, const Record& entry) override;
  std::optional<TreeCursor> GetFileBTree(const TreeCursor& cursor, const Record& entry) override;
  FilePtr OpenData(TreeCursor& tree) override;
  bool IsLinkAttribute(Bytes) override { return true; }
  bool RefusesMissingStarts() override { return false; }

  // --- For the driver's own parts

  static constexpr uint64_t kUnmapped = UINT64_MAX;

  uint32_t ClustersPerContainer() const { return kContainerSize / BytesPerCluster(); }
  // The container of a virtual cluster. Each container has twice the numbers that it needs.
  uint64_t ContainerOf(uint64_t cluster) const { return cluster / ClustersPerContainer() / 2; }
  uint64_t InContainer(uint64_t cluster) const {
    return cluster % (2 * uint64_t(ClustersPerContainer()));
  }
  // Where `count` virtual clusters lie, which must be of one container. kUnmapped when that doesn't
  // lie in one piece: its slab knows where.
  uint64_t RemapBlockNumber(uint64_t cluster, uint64_t count) const;

  SlabRef GetSlab(uint64_t container) { return slabs_.GetSlab(container); }
  DecompressedBufferHolder& Chunks() { return *chunks_; }
  // Records about containers. The next question ends them.
  std::optional<Record> FindContainer(uint64_t container);
  std::optional<Record> GetSlabIndexEntry(const SlabKey& key);

 private:
  struct Container {
    uint64_t id;
    uint64_t first_cluster;
  };

  // Where the roots of the volume's own tables are told, as offsets into the checkpoint.
  static Bytes FindRoots(const BufferRef& checkpoint);
  void ReadContainers();
  void ReadLabel();
  void ReadUpcaseTable();

  std::vector<Container> containers_;  // sorted
  // Kept open, and shared: what one search found ends with the next.
  std::optional<TreeCursor> container_table_;
  std::optional<TreeCursor> slab_index_;
  std::optional<TreeCursor> object_table_;
  std::optional<Record> slab_record_;  // the last that was asked for

  std::optional<DecompressedBufferHolder> chunks_;
  SlabCache slabs_{*this};
};

}  // namespace refs
