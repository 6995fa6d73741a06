#include "core/file/filesys/fat/file.h"

#include <algorithm>
#include <cstring>

#include "core/common/clock.h"
#include "core/common/file_errors.h"
#include "core/file/filesys/fat/times.h"
#include "core/file/filesys/framework/errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/file"};

constexpr uint64_t kLargestSize = uint64_t(1) << 32;  // a file ends a block before it

}  // namespace

FATDriver::FATFile::FATFile(FATDirectory& directory, size_t place)
    : driver_(directory.Driver()),
      directory_(&directory),
      place_(place),
      size_(directory.EntryAt(place).size),
      first_cluster_(driver_.Layout().FirstCluster(directory.EntryAt(place))),
      run_{.next = first_cluster_} {
  const fat::ShortEntry& entry = directory.EntryAt(place);
  if (entry.name[0] == entry.kDeleted ||
      entry.attributes & (fat::kDirectoryAttribute | fat::kLabelAttribute)) {
    throw Common::Error(kHere.At(), Common::kOpenFailed);
  }
}

// Makes the run hold the wanted cluster of the file, and what lies behind it in one piece up to the
// last one at least. Returns false, with the file's last run, when the chain ends before.
bool FATDriver::FATFile::FollowChain(uint32_t wanted, uint32_t last) {
  if (wanted < run_place_) {
    run_ = {.next = first_cluster_};
    run_place_ = 0;
  }
  while (RunEnd() <= wanted || (RunEnd() <= last && run_.next == run_.end)) {
    ClusterRun next = run_;
    if (!driver_.Table().NextRun(next)) break;
    if (next.start == run_.end) {
      next.start = run_.start;
    } else {
      run_place_ = RunEnd();
    }
    run_ = next;
  }
  return wanted < RunEnd();
}

void FATDriver::FATFile::SeekToCluster(uint32_t wanted, uint32_t last) {
  if (!FollowChain(wanted, last)) throw Common::Error(kHere.At(), Common::kFileCorrupted);
}

void FATDriver::FATFile::GetPhysLocation(uint64_t offset, uint64_t* first_block,
                                         uint64_t* block_count) {
  if (offset >= size_ || offset % driver_.BlockSize()) {
    throw Common::Error(kHere.At(), Common::kEndOfFile);
  }
  const uint32_t cluster_size = driver_.ClusterSize();
  const auto wanted = uint32_t(offset / cluster_size);
  SeekToCluster(wanted, (size_ - 1) / cluster_size);
  const fat::VolumeLayout& layout = driver_.Layout();
  *first_block = layout.FirstSector(run_.start + (wanted - run_place_)) +
                 offset % cluster_size / driver_.BlockSize();
  *block_count = layout.FirstSector(run_.end) - *first_block;
}

void FATDriver::FATFile::Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  if (offset >= size_) return;
  const uint64_t end = offset + std::min<uint64_t>(count, size_ - offset);
  const uint64_t cluster_size = driver_.ClusterSize();
  const fat::VolumeLayout& layout = driver_.Layout();
  while (offset < end) {
    SeekToCluster(uint32_t(offset / cluster_size), uint32_t((end - 1) / cluster_size));
    const uint64_t in_run = offset - run_place_ * cluster_size;
    const uint64_t size = std::min(end - offset, run_.Length() * cluster_size - in_run);
    driver_.ReadBytes(static_cast<char*>(buffer) + *done,
                      layout.FirstSector(run_.start) * driver_.BlockSize() + in_run, size,
                      layout.sectors_per_cluster, layout.first_data_sector, done);
    offset += size;
  }
}

uint32_t FATDriver::FATFile::ClustersOf(uint64_t size) const {
  const uint32_t cluster_size = driver_.ClusterSize();
  return uint32_t((size + cluster_size - 1) / cluster_size);
}

void FATDriver::FATFile::SetFirstCluster(uint32_t cluster) {
  directory_->SetFirstCluster(place_, cluster);
  first_cluster_ = cluster;
  run_ = {.next = cluster};
  run_place_ = 0;
}

// Does the same as SeekToCluster for writing: where the chain is too short, it goes on in new
// clusters. Raises fat::FileDiskFull when it can't reach the wanted one.
void FATDriver::FATFile::TakeClusters(uint32_t wanted, uint32_t last) {
  if (!FollowChain(wanted, last) && RunEnd() < ClustersOf(size_)) {
    throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  while (RunEnd() <= last && !driver_.Layout().IsCluster(run_.next)) {
    if (RunEnd() && driver_.HasOldLink(run_.end - 1)) driver_.FlushBuffers();
    uint32_t cluster;
    try {
      cluster = driver_.AllocateCluster();
    } catch (const fat::FileDiskFull&) {
      if (wanted < RunEnd()) return;
      throw;
    }
    changed_ = chain_rests_ = true;
    if (RunEnd() == 0) {
      SetFirstCluster(cluster);
    } else {
      try {
        driver_.Table().Link(run_.end - 1, cluster, grown_after_ == driver_.WriteBacks());
      } catch (...) {
        driver_.FreeClusters({{.start = cluster, .end = cluster + 1}});
        throw;
      }
    }
    grown_after_ = driver_.WriteBacks();
    if (cluster == run_.end) {
      ++run_.end;
    } else if (wanted < RunEnd()) {
      run_.next = cluster;
    } else {
      run_place_ = RunEnd();
      run_ = {.start = cluster, .end = cluster + 1, .next = FATHandler::kEndOfChain};
    }
  }
}

// Frees what the chain has behind its first clusters. Unless none is left, the entry must have the
// new size already.
void FATDriver::FATFile::CutChain(uint32_t clusters) {
  if (clusters == 0) {
    if (first_cluster_ == 0) return;
    const std::vector<ClusterRun> freed = driver_.ReadChain(first_cluster_);
    return driver_.Complete([&] {
      directory_->ChangeEntry(place_).size = 0;
      SetFirstCluster(0);
      driver_.FreeClusters(freed);
    });
  }
  if (!FollowChain(clusters - 1, clusters - 1)) return;  // the chain is damaged and ends before
  const uint32_t last = run_.start + (clusters - 1 - run_place_);
  const std::vector<ClusterRun> freed =
      driver_.ReadChain(last + 1 < run_.end ? last + 1 : run_.next);
  if (freed.empty()) return;
  const std::vector<BufferRef> held = driver_.Table().Hold(last, 1);
  driver_.Complete([&] {
    driver_.EndChain(last, freed.front().start);
    run_.end = last + 1;
    run_.next = FATHandler::kEndOfChain;
    driver_.FreeClusters(freed);
  });
}

void FATDriver::FATFile::Write(const void* buffer, uint64_t offset, uint32_t count,
                               uint32_t* done) {
  if (count == 0) return;
  if (offset > size_) Truncate(offset);
  const uint64_t largest = std::max<uint64_t>(kLargestSize - driver_.BlockSize(), size_);
  const uint64_t end = std::min(offset + count, largest);
  const uint64_t cluster_size = driver_.ClusterSize();
  const fat::VolumeLayout& layout = driver_.Layout();
  while (offset < end) {
    try {
      TakeClusters(uint32_t(offset / cluster_size), uint32_t((end - 1) / cluster_size));
    } catch (const fat::FileDiskFull&) {
      if (*done) return;
      throw;
    }
    const uint64_t run_start = run_place_ * cluster_size;
    const uint64_t size = std::min(end, run_start + run_.Length() * cluster_size) - offset;
    const uint64_t on_disk = layout.FirstSector(run_.start) * driver_.BlockSize();
    const uint64_t filled = size_ > run_start ? size_ - run_start : 0;
    const uint32_t before = *done;
    Common::FirstFailure failure;
    failure.Try([&] {
      driver_.WriteBytes(static_cast<const char*>(buffer) + before, on_disk + offset - run_start,
                         size, layout.sectors_per_cluster, layout.first_data_sector,
                         on_disk + filled, done);
    });
    offset += *done - before;
    size_ = std::max(size_, uint32_t(offset));
    changed_ = true;
    failure.Raise();
  }
}

void FATDriver::FATFile::Truncate(uint64_t size) {
  if (size == size_) return;
  if (size == 0) {
    // The clusters go now, so that what is written next doesn't replace the old contents on the
    // disk before it's complete.
    CutChain(0);
  } else if (size < size_) {
    chain_rests_ = true;
  } else {
    if (size > kLargestSize - driver_.BlockSize()) {
      throw Common::Error(kHere.At(), Common::kWriteFailed);
    }
    try {
      AppendZeros(size);
    } catch (...) {
      Flush();  // frees the new clusters
      throw;
    }
  }
  size_ = uint32_t(size);
  changed_ = true;
}

// Fills the file from the present size on to the end of the new last cluster.
void FATDriver::FATFile::AppendZeros(uint64_t size) {
  const uint32_t cluster_size = driver_.ClusterSize();
  const fat::VolumeLayout& layout = driver_.Layout();
  uint32_t cluster = size_ / cluster_size;
  const uint32_t end = ClustersOf(size);
  if (const uint32_t used = size_ % cluster_size) {
    SeekToCluster(cluster, cluster);
    BufferRef last = driver_.GetCluster(run_.start + (cluster - run_place_));
    memset(last.Change(kWriteFirst) + used, 0, cluster_size - used);
    ++cluster;
  }
  while (cluster < end) {
    TakeClusters(cluster, end - 1);
    const uint32_t first = run_.start + (cluster - run_place_);
    const uint32_t count = std::min(end - cluster, run_.end - first);
    driver_.WriteZeros(layout.FirstSector(first), uint64_t(count) * layout.sectors_per_cluster);
    cluster += count;
  }
}

void FATDriver::FATFile::SetTime(int64_t modification, int64_t creation, int64_t access) {
  Flush();  // sets them to the present time
  fat::ShortEntry& entry = directory_->ChangeEntry(place_);
  const fat::Time written = fat::ToFATDateTime(modification);
  const fat::Time created = fat::ToFATDateTime(creation);
  entry.write_date = written.date;
  entry.write_time = written.time;
  entry.creation_date = created.date;
  entry.creation_time = created.time;
  entry.creation_10ms = created.count_10ms;
  entry.access_date = fat::ToFATDateTime(access).date;
}

void FATDriver::FATFile::Flush() {
  if (!changed_) return;
  fat::ShortEntry& entry = directory_->ChangeEntry(place_);
  const fat::Time now = fat::ToFATDateTime(GetCurrentTimeMs());
  entry.size = size_;
  entry.write_date = entry.access_date = now.date;
  entry.write_time = now.time;
  if (chain_rests_) CutChain(ClustersOf(size_));
  chain_rests_ = changed_ = false;
}

void FATDriver::FATFile::IOCTL(ioctl_request* request) {
  if (request->code != RequestCode("DFRG")) return FileObject::IOCTL(request);
  Defragment(static_cast<DefragmentRequest&>(*request).size);
}

// Copies the first bytes to a free place. The file stays as it was until that is complete.
void FATDriver::FATFile::Defragment(uint64_t size) {
  if (int64_t(size) <= 0 || size_ == 0) return;
  const uint32_t clusters = ClustersOf(std::min<uint64_t>(size, size_));
  SeekToCluster(0, clusters - 1);
  if (run_place_ == 0 && run_.Length() >= clusters) return;

  const fat::VolumeLayout& layout = driver_.Layout();
  const uint32_t target = driver_.AllocateRun(clusters);
  std::vector<ClusterRun> freed;
  try {
    constexpr uint32_t kCopyBytes = 1 << 20;
    const uint32_t at_once = std::max(1u, kCopyBytes / driver_.ClusterSize());
    const BufferPtr copy = NewBuffer(uint64_t(std::min(at_once, clusters)) * driver_.ClusterSize(),
                                     driver_.BlockSize());
    for (uint32_t done = 0, count; done < clusters; done += count) {
      SeekToCluster(done, clusters - 1);
      const uint32_t from = run_.start + (done - run_place_);
      count = std::min({clusters - done, run_.end - from, at_once});
      const uint64_t sectors = uint64_t(count) * layout.sectors_per_cluster;
      driver_.ReadNoCache(copy->data, layout.FirstSector(from), sectors, layout.sectors_per_cluster,
                          layout.first_data_sector);
      driver_.WriteNoCache(copy->data, layout.FirstSector(target + done), sectors);
      freed.push_back({.start = from, .end = from + count});
    }
    // The new clusters lead on to the rest of the file. The old ones do so too until they are
    // freed.
    const uint32_t rest = freed.back().end < run_.end ? freed.back().end : run_.next;
    if (layout.IsCluster(rest)) driver_.Table().SetEntry(target + clusters - 1, rest);
    driver_.Complete([&] {
      SetFirstCluster(target);
      driver_.FreeClusters(freed);
    });
  } catch (...) {
    // Once the file begins there, they are its own.
    if (first_cluster_ != target) {
      driver_.FreeClusters({{.start = target, .end = target + clusters}});
    }
    throw;
  }
}
