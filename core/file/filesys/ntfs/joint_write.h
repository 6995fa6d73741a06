#pragma once

#include <vector>

#include "core/file/filesys/ntfs/attribute.h"
#include "core/file/filesys/ntfs/write_order.h"

namespace ntfs {

// Writes to several places in the cache, of which none may fail alone: all that can fail is done
// before the first byte changes.
class JointWrite {
 public:
  // Adds bytes within a value that lies in clusters.
  void Add(Attribute& value, uint64_t offset, Bytes bytes, WriteOrder order);
  // Adds bytes at a place that nothing leads to yet, whatever is there.
  void AddNew(Attribute& value, uint64_t offset, Bytes bytes);
  void Add(FileSystemDriver::BufferRef piece, Bytes bytes, WriteOrder order, uint32_t offset = 0);
  void Write() noexcept;

 private:
  struct Target {
    FileSystemDriver::BufferRef piece;
    uint32_t offset;
    std::vector<uint8_t> bytes;
    WriteOrder order;
  };

  void Add(Attribute& value, uint64_t offset, Bytes bytes, WriteOrder order, bool is_new);

  std::vector<Target> targets_;
};

}  // namespace ntfs
