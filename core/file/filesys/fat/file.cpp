#include "core/file/filesys/fat/file.h"

#include <algorithm>

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/file"};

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

// Afterwards the run holds the wanted cluster of the file, and what lies behind it in one piece up
// to the last one at least.
void FATDriver::FATFile::SeekToCluster(uint32_t wanted, uint32_t last) {
  if (wanted < run_place_) {
    run_ = {.next = first_cluster_};
    run_place_ = 0;
  }
  while (RunEnd() <= wanted || (RunEnd() <= last && run_.next == run_.end)) {
    ClusterRun next = run_;
    if (!driver_.Table().NextRun(next)) {
      if (wanted < RunEnd()) return;
      throw Common::Error(kHere.At(), Common::kFileCorrupted);
    }
    if (next.start == run_.end) {
      next.start = run_.start;
    } else {
      run_place_ = RunEnd();
    }
    run_ = next;
  }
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
