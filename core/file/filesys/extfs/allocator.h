#pragma once

#include <utility>
#include <vector>

#include "core/file/filesys/extfs/extent_list.h"
#include "core/file/filesys/extfs/format.h"
#include "core/file/filesys/framework/buffer_holder.h"

namespace extfs {

class ExtfsDriver;

// Finds free blocks or inodes in the bitmaps of the groups, and keeps the groups' figures. Each
// search goes on where the last one ended, so that files written one after the other lie so too.
class ExtfsObjectAllocator {
 public:
  virtual ~ExtfsObjectAllocator() = default;

  // Raises "The file is corrupted." when one of these objects is free.
  void CheckInUse(uint64_t first, uint64_t count) { GetUsedRuns(first, count); }
  // Makes all of these objects free or, when it raises, none. Raises the same for one that is free.
  virtual void Free(uint64_t first, uint64_t count);
  // Brings the checksum of the group's bitmap into its descriptor, before both are written.
  void UpdateChecksum(uint32_t group);

 protected:
  using BufferRef = FileSystemBufferHolder::BufferRef;

  // The fields in which a group's descriptor tells of the objects.
  struct Fields {
    little_uint32_t GroupDescriptor::*bitmap;
    little_uint32_t GroupDescriptor::*bitmap_high;
    little_uint16_t GroupDescriptor::*free_count;
    little_uint16_t GroupDescriptor::*free_count_high;
    little_uint16_t GroupDescriptor::*checksum;
    little_uint16_t GroupDescriptor::*checksum_high;
    uint16_t no_bitmap;  // the flag of a group that never had one
  };

  // Looks after the objects from `first`, where group 0 begins, to before `end`. Those before
  // `start` aren't given away.
  ExtfsObjectAllocator(ExtfsDriver& driver, const Fields& fields, uint32_t per_group,
                       uint64_t first, uint64_t start, uint64_t end);

  // Takes up to `wanted` free objects that follow each other. Raises kDiskFull when none is free.
  BlockRun Take(uint64_t wanted);

  // Makes the bitmap of a group that never had one.
  virtual std::vector<uint8_t> MakeBitmap(uint32_t group) = 0;
  uint32_t GroupSize(uint32_t group) const;  // in objects; the last group's is smaller

  ExtfsDriver& driver_;

 private:
  // Bits that follow each other in the bitmap of one group.
  struct UsedRun {
    uint32_t group;
    uint32_t first;
    uint32_t end;
    BufferRef bitmap;
  };

  std::vector<UsedRun> GetUsedRuns(uint64_t first, uint64_t count);
  uint32_t GetFreeCount(uint32_t group) const;
  void SetFreeCount(uint32_t group, uint32_t count);
  uint64_t GetBitmapBlock(uint32_t group) const;
  BufferRef GetBitmap(uint32_t group);
  // Marks the group's objects from `from` to before `to`, and counts them.
  void SetBits(uint32_t group, BufferRef& bitmap, uint32_t from, uint32_t to, bool used);
  uint32_t Checksum(const BufferRef& bitmap) const;

  const Fields fields_;
  const uint32_t per_group_;
  const uint64_t first_;
  const uint64_t start_;
  const uint64_t end_;
  uint64_t cursor_;
};

class ExtfsBlockAllocator : public ExtfsObjectAllocator {
 public:
  explicit ExtfsBlockAllocator(ExtfsDriver& driver);
  BlockRun Allocate(uint64_t wanted) { return Take(wanted); }
  void Free(uint64_t block, uint64_t count) override;  // and forgets what is cached

 private:
  std::vector<uint8_t> MakeBitmap(uint32_t group) override;
};

class ExtfsInodeAllocator : public ExtfsObjectAllocator {
 public:
  explicit ExtfsInodeAllocator(ExtfsDriver& driver);
  uint32_t Allocate() { return uint32_t(Take(1).block); }
  // Called before a new inode comes into its group's table.
  void UseTable(uint32_t index);
  // Counts so many directories more in the inode's group.
  void CountDirectory(uint32_t index, int32_t more);

 private:
  std::vector<uint8_t> MakeBitmap(uint32_t group) override;
};

// Blocks that were taken for a change that isn't complete. They become free again unless Keep is
// called.
class AllocatedBlocks {
 public:
  AllocatedBlocks(ExtfsDriver& driver, uint64_t wanted);
  AllocatedBlocks(AllocatedBlocks&& other) noexcept
      : driver_(other.driver_), run_(other.run_), kept_(std::exchange(other.kept_, true)) {}
  ~AllocatedBlocks();

  const BlockRun& Run() const { return run_; }
  void Keep() { kept_ = true; }

 private:
  ExtfsDriver& driver_;
  const BlockRun run_;
  bool kept_ = false;
};

}  // namespace extfs
