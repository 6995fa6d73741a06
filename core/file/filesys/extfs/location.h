#pragma once

#include <vector>

#include "core/file/filesys/extfs/extent_list.h"
#include "core/file/filesys/extfs/format.h"
#include "core/file/filesys/framework/driver_objects.h"

// Where the blocks of a file lie. An inode says it in one of two ways, and each has a processor
// that all inodes of a volume share.
namespace extfs {

class ExtfsDriver;
class ExtfsInode;

// Blocks of a file that follow each other on the disk too, or that all read as zeros.
struct FileRun {
  uint64_t block;  // on the volume, or kHole
  uint64_t count;
  // Where a hole's blocks lie when the file has some there that were never written.
  uint64_t unwritten = kHole;
};

// The blocks of one inode's map that were read last, one a level. A walk through the file needs
// them again and again.
class PathCache {
 public:
  explicit PathCache(ExtfsDriver& driver) : driver_(driver) {}

  // Raises "The file is corrupted." for more levels than any map has.
  FileSystemBufferHolder::BufferRef GetIndirect(uint64_t block, uint32_t level);
  // Called before blocks of the map are freed.
  void Clear() { slots_.clear(); }

 private:
  struct Slot {
    uint64_t block;
    FileSystemBufferHolder::BufferRef buffer;
  };

  ExtfsDriver& driver_;
  std::vector<Slot> slots_;
};

// What MapBlocks puts into a map.
enum MappedBlocks {
  kFilledBlocks,
  kEmptyBlocks,  // they read as zeros until they are written
  kOwnBlocks,    // the hole's own, where they lie: they are written from now on
};

// What changes a map either succeeds or leaves it leading to the same data. It marks the inode as
// changed, and counts the blocks that the map itself takes.
class InodeLocationProcessor {
 public:
  explicit InodeLocationProcessor(ExtfsDriver& driver) : driver_(driver) {}
  virtual ~InodeLocationProcessor() = default;

  virtual uint64_t GetMaxBlocks() const = 0;  // that a file can have
  // Returns a place to sort files by, of an inode with data: the map itself may lie there.
  virtual uint64_t GetFirstBlock(const InodeRecord& inode) const = 0;
  // Finds the run that begins with this block of the file. Raises kSeekFailed past the last block
  // that a map can hold.
  virtual FileRun Lookup(ExtfsInode& inode, uint64_t block) = 0;

  virtual void InitBlockMap(InodeRecord& inode) const = 0;
  // Tells how many blocks can enter the map in one step from this one on.
  virtual uint64_t MostAtOnce(uint64_t block) const = 0;
  // Puts the run in place of a hole, or of a part of it, and counts its blocks if they are new.
  virtual void MapBlocks(ExtfsInode& inode, uint64_t block, const BlockRun& run,
                         MappedBlocks kind) = 0;
  // Takes the file's blocks from `first` to before `end` out of the map, and those that the map
  // doesn't need without them. Raises before it changes anything. All of a file are taken out of
  // the inode's object alone, and its map stays on the disk.
  virtual void Free(ExtfsInode& inode, uint64_t first, uint64_t end, ExtentList& released) = 0;

 protected:
  ExtfsDriver& driver_;
};

// The map of ext2 and ext3: 12 blocks, then trees of one, two and three levels.
class LegacyLocationProcessor : public InodeLocationProcessor {
 public:
  using InodeLocationProcessor::InodeLocationProcessor;
  uint64_t GetMaxBlocks() const override;
  uint64_t GetFirstBlock(const InodeRecord& inode) const override;
  FileRun Lookup(ExtfsInode& inode, uint64_t block) override;
  void InitBlockMap(InodeRecord& inode) const override;
  uint64_t MostAtOnce(uint64_t block) const override;
  void MapBlocks(ExtfsInode& inode, uint64_t block, const BlockRun& run,
                 MappedBlocks kind) override;
  void Free(ExtfsInode& inode, uint64_t first, uint64_t end, ExtentList& released) override;

 private:
  uint32_t PerBlock() const;  // entries
};

// The map of ext4: a tree of extents.
class ExtentsLocationProcessor : public InodeLocationProcessor {
 public:
  using InodeLocationProcessor::InodeLocationProcessor;
  uint64_t GetMaxBlocks() const override { return UINT32_MAX; }
  uint64_t GetFirstBlock(const InodeRecord& inode) const override;
  FileRun Lookup(ExtfsInode& inode, uint64_t block) override;
  void InitBlockMap(InodeRecord& inode) const override;
  uint64_t MostAtOnce(uint64_t) const override { return kLongestExtent - 1; }
  void MapBlocks(ExtfsInode& inode, uint64_t block, const BlockRun& run,
                 MappedBlocks kind) override;
  void Free(ExtfsInode& inode, uint64_t first, uint64_t end, ExtentList& released) override;
};

}  // namespace extfs
