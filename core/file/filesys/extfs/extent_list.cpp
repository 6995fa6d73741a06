/*
 * Gathers runs of blocks, vets them against each other and the allocator, and hands them to the
 * driver to be freed later.
 */
#include "core/file/filesys/extfs/extent_list.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/extfs/write_order.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/extent_list"};

}  // namespace

void ExtentList::Append(uint64_t block, uint64_t count) {
  driver_.CheckFileBlocks(block, count);
  // Comparing with what is left avoids a sum that could overflow.
  Require(count <= most_ - total_, kHere.At());
  total_ += count;
  if (!runs_.empty() && runs_.back().block + runs_.back().count == block) {
    runs_.back().count += count;
  } else {
    runs_.push_back({block, count});
  }
}

void ExtentList::Check() {
  std::sort(runs_.begin(), runs_.end(),
            [](const BlockRun& a, const BlockRun& b) { return a.block < b.block; });
  // Sorted runs need comparing only with their neighbours: 8 blocks from 100 overlap a run from
  // 107, as 7 < 8.
  const auto doubled = std::adjacent_find(
      runs_.begin(), runs_.end(),
      [](const BlockRun& a, const BlockRun& b) { return b.block - a.block < a.count; });
  Require(doubled == runs_.end(), kHere.At());
  for (const BlockRun& run : runs_) {
    driver_.GetBlockAllocator().CheckInUse(run.block, run.count);
    Require(!driver_.IsFreedLater(kFreedBlocks, run.block, run.count), kHere.At());
  }
}

// Call Check first, since nothing is vetted here.
void ExtentList::FreeLater() const {
  driver_.Complete([&] {
    for (const BlockRun& run : runs_) driver_.FreeLater(kFreedBlocks, run.block, run.count);
  });
}

}  // namespace extfs
