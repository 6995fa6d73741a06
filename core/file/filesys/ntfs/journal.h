#pragma once

#include <vector>

#include "core/file/filesys/ntfs/attribute.h"

namespace ntfs {

struct RestartArea;

// The volume's journal, $LogFile. It isn't replayed here: whoever changes the volume first asks
// whether something is left to be replayed.
class Journal {
 public:
  explicit Journal(AttributeRef data);

  // Tells whether nothing is left to be replayed, so that the volume may be changed.
  bool IsDone() const;
  // Makes sure that nobody replays anything from before the change that follows.
  void Reset();

 private:
  struct Page {
    uint64_t position;
    std::vector<uint8_t> bytes;
  };

  void ReadPage(uint64_t position);
  const Page& Newest() const;

  const AttributeRef data_;
  bool empty_ = true;     // never used
  bool checked_ = false;  // begins with the mark of a disk check
  std::vector<Page> pages_;
};

}  // namespace ntfs
