#pragma once

#include <cstdint>
#include <vector>

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/ntfs/checks.h"

namespace ntfs {

// Clusters of a value that lie in one piece on the volume, or are a hole.
struct Run {
  uint64_t lcn;  // where they begin on the volume, or kHole
  uint64_t vcn;  // and in the value
  uint64_t length;

  bool IsHole() const { return lcn == kHole; }
  uint64_t End() const { return vcn + length; }
};

// Where the clusters of a value lie, from its first one on without gaps.
class RunList {
 public:
  const std::vector<Run>& Runs() const { return runs_; }
  uint64_t End() const { return runs_.empty() ? 0 : runs_.back().End(); }
  const Run& Find(uint64_t vcn) const;  // must be below the end

  // Adds what mapping pairs tell. They must end at the VCN given, and lie on a volume of so many
  // clusters, else "The file is corrupted.".
  void Decode(Bytes pairs, uint64_t end, uint64_t clusters);
  // Adds a run, which is joined with the last one if it continues that.
  void Append(uint64_t lcn, uint64_t length);
  // Drops what lies behind this VCN, and returns it.
  std::vector<Run> Cut(uint64_t end);

  // Returns the mapping pairs from `vcn` on, as many as fit into `room` bytes. `vcn` becomes the
  // end of what they tell.
  std::vector<uint8_t> Encode(uint64_t& vcn, size_t room) const;

 private:
  std::vector<Run> runs_;
};

}  // namespace ntfs
