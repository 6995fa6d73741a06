#pragma once

#include <vector>

#include "core/file/filesys/framework/buffer_holder.h"

// Where the blocks of a file lie. An inode says it in one of two ways, and each has a processor
// that all inodes of a volume share.
namespace extfs {

class ExtfsDriver;
class ExtfsInode;

inline constexpr uint64_t kHole = UINT64_MAX;

// Blocks of a file that follow each other on the disk too, or that all read as zeros.
struct BlockRun {
  uint64_t block;  // on the volume, or kHole
  uint64_t count;
};

// The blocks of one inode's map that were read last, one a level. A walk through the file needs
// them again and again.
class PathCache {
 public:
  explicit PathCache(ExtfsDriver& driver) : driver_(driver) {}

  // Raises "The file is corrupted." for more levels than any map has.
  FileSystemBufferHolder::BufferRef GetIndirect(uint64_t block, uint32_t level);

 private:
  struct Slot {
    uint64_t block;
    FileSystemBufferHolder::BufferRef buffer;
  };

  ExtfsDriver& driver_;
  std::vector<Slot> slots_;
};

class InodeLocationProcessor {
 public:
  explicit InodeLocationProcessor(ExtfsDriver& driver) : driver_(driver) {}
  virtual ~InodeLocationProcessor() = default;

  // Of an inode with data: a place to sort files by, since the map itself may lie there.
  virtual uint64_t GetFirstBlock(const ExtfsInode& inode) = 0;
  // The run that begins with the file's block given. Past the last one that a map can hold,
  // kSeekFailed is raised.
  virtual BlockRun Lookup(ExtfsInode& inode, uint64_t block) = 0;

 protected:
  ExtfsDriver& driver_;
};

// The map of ext2 and ext3: 12 blocks, then trees of one, two and three levels.
class LegacyLocationProcessor : public InodeLocationProcessor {
 public:
  using InodeLocationProcessor::InodeLocationProcessor;
  uint64_t GetFirstBlock(const ExtfsInode& inode) override;
  BlockRun Lookup(ExtfsInode& inode, uint64_t block) override;
};

// The map of ext4: a tree of extents.
class ExtentsLocationProcessor : public InodeLocationProcessor {
 public:
  using InodeLocationProcessor::InodeLocationProcessor;
  uint64_t GetFirstBlock(const ExtfsInode& inode) override;
  BlockRun Lookup(ExtfsInode& inode, uint64_t block) override;
};

}  // namespace extfs
