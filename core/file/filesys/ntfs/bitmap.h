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

  // Finds the lowest free bits, perhaps fewer than wanted, in extents of whole pieces. They stay
  // free until somebody takes them: who keeps note of them before can give them back if that fails.
  std::vector<Extent> Find(uint64_t count, uint64_t piece = 1);
  // Mark bits as in use, or as free. Both return how many weren't so before. When they raise, some
  // of the bits may have changed.
  uint64_t Take(uint64_t first, uint64_t count = 1);
  uint64_t Free(uint64_t first, uint64_t count = 1);

 private:
  std::vector<uint8_t> ReadWindow(uint64_t first, uint64_t end);
  uint64_t Change(uint64_t first, uint64_t count, bool in_use);

  AttributeRef value_;
  uint64_t count_;
  const uint64_t first_;
  uint64_t hint_;  // none below it is free
  bool changing_ = false;
};

}  // namespace ntfs
