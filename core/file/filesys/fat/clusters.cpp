#include "core/file/filesys/fat/allocation_table.h"

// Which clusters are free, and how many.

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
      free_clusters_ = info.free_clusters + uint32_t(unsaved_freed_);
    }
  }
  // A sum that can't be shows that the sector didn't tell the truth.
  if (!free_clusters_ || *free_clusters_ > layout_.cluster_count) {
    free_clusters_ = table_->CountFree();
  }
  return *free_clusters_;
}

void FATDriver::CountFreed(int32_t clusters) {
  unsaved_freed_ += clusters;
  if (free_clusters_) *free_clusters_ += uint32_t(clusters);
}

void FATDriver::FlushMetadata() {
  if (unsaved_freed_ == 0 || !layout_.fs_info_sector) return;
  BufferRef sector = GetBuffer(layout_.fs_info_sector, 1);
  if (IsValid(sector.At<fat::FSInfo>(0))) {
    const uint32_t free = GetAvailableClusters();
    sector.Change<fat::FSInfo>(0).free_clusters = free;
  }
  unsaved_freed_ = 0;
}

// Until the disk has forgotten a directory, its clusters hold nothing else: other bytes would be
// taken for entries after a power cut.
void FATDriver::ForgetFreedDirectories() {
  if (!directory_freed_) return;
  FlushBuffers();
  FlushDisk();
  directory_freed_ = false;
}

void FATDriver::FreeDirectory(uint32_t first_cluster) {
  directory_freed_ = true;
  FreeClusterChain(first_cluster);
}

uint32_t FATDriver::AllocateCluster() {
  ForgetFreedDirectories();
  if (free_run_.start == free_run_.end && !table_->FindFreeRun(free_run_)) {
    throw FileDiskFull(kHere.At());
  }
  table_->SetEntry(free_run_.start, FATHandler::kEndOfChain);
  CountFreed(-1);
  return free_run_.start++;
}

void FATDriver::FreeClusterChain(uint32_t first_cluster) {
  // An entry is cleared as soon as it's read, so a chain that runs in a circle ends there.
  for (ClusterRun run{.next = first_cluster}; table_->NextRun(run);) {
    for (uint32_t cluster = run.start; cluster < run.end; ++cluster) {
      DiscardBuffer(layout_.FirstSector(cluster));
      table_->SetEntry(cluster, FATHandler::kFree);
    }
    CountFreed(int32_t(run.Length()));
  }
}

uint32_t FATDriver::TakeFreeRun(uint32_t cluster_count) {
  ForgetFreedDirectories();
  // Runs that the table gives in pieces are joined. Around the table once, and to the end of what
  // the search began in.
  FreeRun found = free_run_;
  uint64_t searched = 0;
  while (found.end - found.start < cluster_count) {
    FreeRun next = found;
    next.cursor = found.end;
    if (searched > layout_.cluster_count || !table_->FindFreeRun(next)) {
      throw FileDiskFull(kHere.At());
    }
    searched +=
        next.end > found.end ? next.end - found.end : layout_.EndCluster() - found.end + next.end;
    if (next.start == found.end) next.start = found.start;
    found = next;
  }
  free_run_ = {.start = found.start + cluster_count, .end = found.end, .cursor = found.cursor};
  CountFreed(-int32_t(cluster_count));
  return found.start;
}
