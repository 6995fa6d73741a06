#pragma once

#include <vector>

#include "core/file/filesys/refs/driver.h"
#include "core/file/filesys/refs/file.h"

// Files of 3.x volumes.
namespace refs {

class ReFSExtentFile : public ReFSMappedFile {
 public:
  // In one form of the value, what it tells lies `moved_by` bytes later.
  ReFSExtentFile(ReFSDriver& driver, const TreeCursor& cursor, Bytes value, uint32_t moved_by);

 protected:
  Stretch FindStretch(uint64_t offset) override;

 private:
  void FindExtent(uint64_t cluster);
  Stretch FindInSlab(uint64_t cluster);

  ReFSDriver& driver_;
  ExtentTreeCursor extents_;

  // The last extent that was looked for. It answers for the clusters from first_answered_ to its
  // end; those before its start are a hole, and so is all the rest when there's none.
  Bytes extent_;
  uint64_t first_answered_ = 0;
  uint64_t start_ = 0;
  uint64_t end_ = 0;
  uint64_t disk_cluster_ = 0;  // or ReFSDriver::kUnmapped
  // For a cluster that is unmapped: where its slab has it.
  SlabRef slab_;
  uint64_t slab_cluster_ = 0;
  FileSystemBufferHolder::BufferRef chunk_;
};

// A file whose data stand in the value itself.
class ReFSInlineFile : public ReFSFile {
 public:
  ReFSInlineFile(ReFSVolume& volume, const TreeCursor& cursor, Bytes value);

  uint64_t Size() override { return data_.size(); }
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  uint64_t GetStartSector() override { return 0; }

 private:
  Bytes data_;
};

}  // namespace refs
