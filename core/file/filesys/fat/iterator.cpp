/*
 * Walks the visible entries of a directory and turns the raw fields of the current one into names,
 * sizes, times and positions. The constructor and Next go through MoveTo, which renews the cached
 * texts together with the place; the other methods read the entry afresh.
 */
#include "core/file/filesys/fat/iterator.h"

#include "core/file/filesys/fat/allocation_table.h"
#include "core/file/filesys/fat/names.h"
#include "core/file/filesys/fat/times.h"

FATDriver::FATIterator::FATIterator(FATDirectory& directory, size_t place)
    : directory_(&directory) {
  MoveTo(place);
}

void FATDriver::FATIterator::MoveTo(size_t place) {
  place_ = place;
  has_long_name_ = directory_->ReadName(place, name_) != 0;
  if (has_long_name_) short_name_ = fat::ShortNameToString(Entry());
}

// When no visible entry follows, the place and the texts stay as they were, so the cursor still
// stands on the last entry.
bool FATDriver::FATIterator::Next() {
  const size_t next = directory_->FindVisible(place_ + 1);
  if (next == FATDirectory::kNone) return false;
  MoveTo(next);
  return true;
}

std::unique_ptr<file_identifier> FATDriver::FATIterator::GetIdentifier() {
  const char16_t* const name = FileType() == kDirectory ? FileName() : nullptr;
  return std::make_unique<the_identifier>(name, Entry().name.data(), Entry().name.size());
}

const char16_t* FATDriver::FATIterator::ShortName() {
  return has_long_name_ ? short_name_.c_str() : nullptr;
}

uint64_t FATDriver::FATIterator::SizeOnDisk() {
  const uint64_t cluster_size = directory_->Driver().ClusterSize();
  // Rounds up to whole clusters: with clusters of 4096 bytes, 5000 bytes take 8192, and an empty
  // file takes 0.
  if (FileType() != kDirectory) return (Size() + cluster_size - 1) / cluster_size * cluster_size;
  // FAT keeps no size in a directory's own entry, so the length is added up from its chain, run by
  // run.
  uint64_t clusters = 0;
  ClusterChain chain(directory_->Driver().Table(),
                     directory_->Driver().Layout().FirstCluster(Entry()));
  while (chain.Next()) clusters += chain.Run().Length();
  return clusters * cluster_size;
}

uint32_t FATDriver::FATIterator::FileType() {
  return Entry().attributes & fat::kDirectoryAttribute ? kDirectory : kPlainFile;
}

int64_t FATDriver::FATIterator::ModificationTime() {
  return fat::FromFATDateTime({Entry().write_date, Entry().write_time});
}

int64_t FATDriver::FATIterator::CreationTime() {
  return fat::FromFATDateTime(
      {Entry().creation_date, Entry().creation_time, Entry().creation_10ms});
}

int64_t FATDriver::FATIterator::AccessTime() {
  return fat::FromFATDateTime({Entry().access_date, 0});
}

uint64_t FATDriver::FATIterator::StartSector() {
  const fat::VolumeLayout& layout = directory_->Driver().Layout();
  const uint32_t cluster = layout.FirstCluster(Entry());
  // Without data the first cluster is 0, and FirstSector would wrap around on it.
  return layout.IsCluster(cluster) ? layout.FirstSector(cluster) : 0;
}
