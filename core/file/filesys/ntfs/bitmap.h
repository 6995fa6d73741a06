#pragma once

#include <vector>

#include "core/file/filesys/ntfs/attribute.h"

namespace ntfs {

// What is in use on a volume or in a file, a bit for each: clusters, records, index blocks.
class Bitmap {
 public:
  struct Extent {
    uint64_t first;
    uint64_t count;
  };

  // `count` bits count, however many the value has. None below `first` is ever handed out.
  Bitmap(AttributeRef value, uint64_t count, uint64_t first = 0);

  void SetCount(uint64_t count) { count_ = count; }

  // Takes the lowest free ones, perhaps fewer than wanted.
  std::vector<Extent> Allocate(uint64_t count);
  // Returns how many of them were in use.
  uint64_t Free(uint64_t first, uint64_t count);
  void Set(uint64_t bit);

 private:
  AttributeRef value_;
  uint64_t count_;
  const uint64_t first_;
  uint64_t hint_;  // none below it is free
};

}  // namespace ntfs
