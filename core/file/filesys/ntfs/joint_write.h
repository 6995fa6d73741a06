#pragma once

#include <vector>

#include "core/file/filesys/ntfs/attribute.h"

namespace ntfs {

// Writes to several places in the cache, of which none may fail alone: all that can fail is done
// before the first byte changes. The bytes must stay until then.
class JointWrite {
 public:
  // Within a value that lies in clusters.
  void Add(Attribute& value, uint64_t offset, Bytes bytes);
  void Add(FileSystemDriver::BufferRef cluster, uint32_t offset, Bytes bytes);
  void Write() noexcept;

 private:
  struct Target {
    FileSystemDriver::BufferRef cluster;
    uint32_t offset;
    Bytes bytes;
  };

  std::vector<Target> targets_;
};

}  // namespace ntfs
