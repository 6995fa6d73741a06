#pragma once

#include "core/file/filesys/refs/file.h"
#include "core/file/filesys/refs/volume.h"

namespace refs {

// A mounted ReFS volume of the first generation.
class ReFSv1Driver : public ReFSVolume {
 public:
  ReFSv1Driver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t partition_size,
               uint32_t cache_key, const uint8_t* first_block = nullptr);

  uint64_t GetRootId() override { return 0; }

  TreeNode LoadNode(Bytes reference, uint64_t table) override;
  TreeNode FindTreeRoot(uint64_t table) override;
  EntryDetails Describe(uint64_t directory, const Record& entry) override;
  std::optional<TreeCursor> GetFileBTree(const TreeCursor& cursor, const Record& entry) override;
  FilePtr OpenData(TreeCursor& tree) override;
  bool IsLinkAttribute(Bytes key) override;
  bool RefusesMissingStarts() override { return true; }

  // The superblocks begin here. All that others refer to lies before them.
  uint64_t EndOfClusters() const { return ClusterCount() - 3; }

 private:
  void ReadUpcaseTable(TreeCursor& volume_table);

  std::optional<TreeCursor> object_table_;
};

class ReFSv1File : public ReFSMappedFile {
 public:
  ReFSv1File(ReFSv1Driver& driver, const TreeCursor& cursor, Bytes value);

 protected:
  Stretch FindStretch(uint64_t offset) override;

 private:
  void FindExtent(uint64_t cluster);

  ReFSv1Driver& driver_;
  TreeCursor extents_;
  Bytes extent_;  // the last that was looked for, or none
  uint64_t start_ = 0;
  uint64_t end_ = 0;
};

}  // namespace refs
