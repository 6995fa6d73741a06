#pragma once

#include <set>

#include "core/file/filesys/ntfs/record.h"

namespace ntfs {

// Where a change puts what it renews: at a free place, so that a power cut costs nothing that was
// there. On a full disk there may be none; then a file's part of the change stays where it lies.
//
// NTFSDriver::MakeChange finds out which files that concerns, and it alone makes a placement.
// Whoever changes attributes or indexes needs one, so that no change can leave out the tries that a
// full disk asks for.
class Placement {
 public:
  bool IsInPlace(const BaseFileRecord& file) const { return in_place_.contains(file.Number()); }
  // Names the file that a change of several comes to next, so that it's known which finds no room.
  void GoOnWith(const BaseFileRecord& file) { file_ = file.Number(); }

 private:
  friend class NTFSDriver;
  Placement() = default;

  uint64_t file_ = 0;
  std::set<uint64_t> in_place_;
};

}  // namespace ntfs
