/*
 * Hands out clusters, takes them back and keeps count of the free ones. Allocation works from
 * free_run_, a stretch of free clusters found in the table, and asks for another when it's used up
 * or too short. Freeing goes in two steps: clusters and parts of names are first noted with
 * FreeLater, and Free carries it out afterwards. Both directions report to CountFreed, from which
 * the volume's info sector is brought up to date.
 */
#include <algorithm>
#include <cstring>

#include "core/file/filesys/fat/allocation_table.h"
#include "core/file/filesys/fat/write_order.h"

// How the driver takes and frees clusters, and knows how many are free.

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/clusters"};

bool IsValid(const fat::FSInfo& info) {
  return info.lead_signature == info.kLeadSignature && info.signature == info.kSignature;
}

}  // namespace

uint32_t FATDriver::GetAvailableClusters() {
  if (!free_clusters_ && layout_.fs_info_sector) {
    const auto info = GetBuffer(layout_.fs_info_sector, 1).At<fat::FSInfo>(0);
    if (IsValid(info) && info.free_clusters < layout_.cluster_count) {
      // The sector doesn't know of changes since it was last written, so they are added. The sum
      // may wrap: 100 with -3 gives 97, but 1 with -3 gives a huge number, which the check below
      // catches.
      free_clusters_ = info.free_clusters + uint32_t(unsaved_freed_);
    }
  }
  // A sum greater than the volume shows that the sector didn't tell the truth.
  if (!free_clusters_ || *free_clusters_ > layout_.cluster_count) {
    // The table already shows the unsaved changes, so they aren't added here.
    free_clusters_ = table_->CountFree();
  }
  return *free_clusters_;
}

void FATDriver::CountFreed(int32_t clusters) {
  unsaved_freed_ += clusters;
  // While the total is unknown, the difference alone is kept for GetAvailableClusters to add.
  if (free_clusters_) *free_clusters_ += uint32_t(clusters);
}

void FATDriver::FlushMetadata() {
  if (unsaved_freed_ == 0 || !layout_.fs_info_sector) return;
  BufferRef sector = GetBuffer(layout_.fs_info_sector, 1);
  if (IsValid(sector.At<fat::FSInfo>(0))) {
    // Asked before unsaved_freed_ is reset, as the answer may still depend on it.
    const uint32_t free = GetAvailableClusters();
    sector.Change<fat::FSInfo>(0).free_clusters = free;
  }
  unsaved_freed_ = 0;
}

uint32_t FATDriver::AllocateCluster() {
  if (free_run_.start == free_run_.end && !table_->FindFreeRun(free_run_)) {
    throw fat::FileDiskFull(kHere.At());
  }
  table_->Take(free_run_.start);
  CountFreed(-1);
  // Moves on after Take has succeeded, so a failed write leaves the cluster in the free run.
  return free_run_.start++;
}

uint32_t FATDriver::AllocateRun(uint32_t cluster_count) {
  // The search goes around the table once, and to the end of the run in which it began. Runs that
  // the table gives in pieces are joined.
  FreeRun found = free_run_;
  uint64_t searched = 0;
  // With free clusters 100 to before 110 at hand and 20 wanted, the search goes on at 110. If it
  // finds 110 to before 130, both are joined to 100 to before 130.
  while (found.end - found.start < cluster_count) {
    FreeRun next = found;
    next.cursor = found.end;
    if (searched > layout_.cluster_count || !table_->FindFreeRun(next)) {
      throw fat::FileDiskFull(kHere.At());
    }
    // When the search has wrapped, the way to the table's end and the way from its start are
    // added: from 900 to an end at 1000 and on to 50 makes 150.
    searched +=
        next.end > found.end ? next.end - found.end : layout_.EndCluster() - found.end + next.end;
    if (next.start == found.end) next.start = found.start;
    found = next;
  }
  // The entries are all in memory before the first one changes, so a read error can't leave half a
  // chain.
  const auto held = table_->Hold(found.start, cluster_count);
  const uint32_t last = found.start + cluster_count - 1;
  for (uint32_t cluster = found.start; cluster < last; ++cluster) {
    table_->SetEntry(cluster, cluster + 1);
  }
  table_->SetEntry(last, FATHandler::kEndOfChain);
  // What the run has left over serves the next allocation.
  free_run_ = {.start = last + 1, .end = found.end, .cursor = found.cursor};
  CountFreed(-int32_t(cluster_count));
  return found.start;
}

FATDriver::BufferRef FATDriver::GetEmptyCluster(uint32_t cluster) {
  BufferRef contents =
      GetBuffer(layout_.FirstSector(cluster), layout_.sectors_per_cluster, /*no_read=*/true);
  // The whole cluster is overwritten, so its old contents needn't be read.
  memset(contents.Change(kWriteFirst), 0, contents.Size());
  return contents;
}

// Gives the runs up to the point where a circle shows, so some clusters can be listed twice. Other
// errors are passed on.
std::vector<ClusterRun> FATDriver::ReadChain(uint32_t first_cluster) {
  std::vector<ClusterRun> runs;
  ClusterChain chain(*table_, first_cluster);
  try {
    while (chain.Next()) runs.push_back(chain.Run());
  } catch (const Common::Error& error) {
    // A chain that runs in a circle is complete by then.
    if (error.Code() != Common::kFileCorrupted.code) throw;
  }
  return runs;
}

void FATDriver::FreeClusters(const std::vector<ClusterRun>& runs) {
  for (const ClusterRun& run : runs) {
    for (uint32_t cluster = run.start; cluster < run.end; ++cluster) {
      // Cached contents of a cluster that's given up needn't reach the disk any more.
      DiscardBuffer(layout_.FirstSector(cluster));
      try {
        FreeLater(fat::kFreedClusters, cluster);
      } catch (const Common::Error& error) {
        // On a damaged volume the chain may lead to what is freed already.
        if (error.Code() != Common::kFileCorrupted.code) throw;
        return;
      }
    }
  }
}

bool FATDriver::HasEntryLeft(const std::vector<ClusterRun>& runs) {
  for (const ClusterRun& run : runs) {
    for (uint32_t cluster = run.start; cluster < run.end; ++cluster) {
      // Looks in the cache alone, since what waits to be written must be there.
      const BufferRef cached = FindBuffer(layout_.FirstSector(cluster));
      if (cached && cached.Awaits(kWriteLosers)) return true;
    }
  }
  return false;
}

void FATDriver::FreeNameParts(const BufferRef& cluster, uint64_t first, uint64_t count) {
  const uint64_t per_cluster = ClusterSize() / sizeof(fat::ShortEntry);
  FreeLater(fat::kFreedNameParts,
            (layout_.ClusterAt(cluster.FirstBlock()) - 2) * per_cluster + first, count);
}

void FATDriver::Free(uint32_t kind, uint64_t first, uint64_t count) {
  if (kind == fat::kFreedClusters) {
    // Held for the whole loop, so that a read error comes before the first entry is freed.
    const auto held = table_->Hold(uint32_t(first), uint32_t(count));
    for (auto cluster = uint32_t(first); cluster < first + count; ++cluster) {
      DiscardBuffer(layout_.FirstSector(cluster));
      table_->SetEntry(cluster, FATHandler::kFree);
    }
    CountFreed(int32_t(count));
    return;
  }
  const uint64_t per_cluster = ClusterSize() / sizeof(fat::ShortEntry);
  const uint64_t first_cluster = first / per_cluster;
  std::vector<BufferRef> clusters;  // all are read before the first change
  for (uint64_t i = first_cluster; i <= (first + count - 1) / per_cluster; ++i) {
    clusters.push_back(GetCluster(uint32_t(i) + 2));
  }
  for (uint64_t part = first; part < first + count; ++part) {
    BufferRef& cluster = clusters[part / per_cluster - first_cluster];
    // Overwrites the first byte of the entry, which marks it as deleted and leaves the rest in
    // place.
    cluster.Change<fat::ShortEntry>(part % per_cluster * sizeof(fat::ShortEntry)).name[0] =
        fat::ShortEntry::kDeleted;
  }
  ++name_parts_freed_;
}
