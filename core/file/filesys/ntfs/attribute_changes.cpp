#include <algorithm>
#include <cstring>

#include "core/file/filesys/ntfs/attribute.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/file_layout.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/attribute_changes"};

}  // namespace

uint32_t Attribute::LargestResident() const {
  const auto start = uint32_t((sizeof(ResidentHeader) + 2 * name_.size() + 7) / 8 * 8);
  return driver_.LargestAttribute() - start;
}

const AttributeDefinition& Attribute::Definition() const {
  const AttributeDefinition* const definition = driver_.FindDefinition(type_);
  if (!definition) throw Common::Error(kHere.At(), Common::kNotSupported);
  return *definition;
}

// Refuses a value in the file's record that would outgrow what the volume allows for its type.
// Values in clusters are beyond that.
void Attribute::CheckGrowth(uint64_t size) const {
  if (resident_ && size > value_.size() && size > Definition().largest_size) {
    throw Common::Error(kHere.At(), Common::kDiskFull);
  }
}

// Encrypted values can't be changed at all. Compressed and sparse ones can only be emptied, and
// become plain when they're written again.
void Attribute::RefuseChange(const Common::Failure& failure) const {
  if (flags_ & kEncrypted) throw Common::Error(kHere.At(), Common::kNotSupported);
  const bool has_clusters = !resident_ && allocated_;
  if (has_clusters && flags_ & (kCompressed | kSparse)) throw Common::Error(kHere.At(), failure);
}

void Attribute::Write(uint64_t offset, Bytes bytes, FileSystemDriver::WriteOrder order) {
  if (bytes.empty()) return;
  const uint64_t end = offset + bytes.size();
  CheckGrowth(end);
  if (resident_ && end <= LargestResident()) {
    std::vector<uint8_t> value = value_;
    value.resize(std::max<size_t>(value.size(), end));
    std::ranges::copy(bytes, value.begin() + offset);
    return StoreValue(value);
  }
  if (resident_) LeaveRecord();
  RefuseChange(Common::kWriteFailed);
  if (end > allocated_) AddClusters(end, false);
  FillUpTo(offset);
  std::vector<FileSystemDriver::BufferRef> pieces;
  const uint64_t start = offset - offset % piece_size_;
  for (uint64_t next = start; next < end; next += piece_size_) {
    pieces.push_back(GetPiece(next, next >= initialized_));
  }
  for (uint64_t next = start; FileSystemDriver::BufferRef & piece : pieces) {
    const uint64_t filled = std::clamp(initialized_, next, next + piece_size_) - next;
    const uint64_t skipped = offset - next;
    const size_t count = std::min<size_t>(bytes.size(), piece_size_ - skipped);
    uint8_t* const data = piece.Change(order);
    memset(data + filled, 0, piece_size_ - filled);
    std::ranges::copy(bytes.first(count), data + skipped);
    bytes = bytes.subspan(count);
    offset += count;
    next += piece_size_;
  }
  if (end > initialized_) StoreSizes(std::max(size_, end), end);
}

void Attribute::WriteData(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  if (count == 0) return;
  RefuseChange(Common::kWriteFailed);
  uint64_t end;
  if (__builtin_add_overflow(offset, count, &end) || end >> 63) {
    throw Common::Error(kHere.At(), Common::kWriteFailed);
  }
  CheckGrowth(end);
  const auto* from = static_cast<const uint8_t*>(buffer);
  if (resident_ && end <= LargestResident()) {
    Write(offset, {from, count});
    *done += count;
    return;
  }
  if (offset > Size()) SetSize(offset);
  if (resident_) LeaveRecord();
  if (end > allocated_) AddClusters(end, true);
  end = std::min(end, allocated_);
  FillUpTo(offset);

  const uint64_t cluster_size = driver_.ClusterSize();
  const uint64_t start = offset;
  const uint32_t before = *done;
  const auto store_sizes = [&] {
    const uint64_t written = start + (*done - before);
    if (written > initialized_) StoreSizes(std::max(size_, written), written);
  };
  try {
    while (offset < end) {
      const Run& run = FindRun(offset / cluster_size);
      if (run.IsHole()) throw Common::Error(kHere.At(), Common::kWriteFailed);
      const uint64_t run_start = run.vcn * cluster_size;
      const uint64_t run_end = run.End() * cluster_size;
      const uint64_t on_disk = run.lcn * cluster_size;
      const uint64_t filled = std::clamp(initialized_, run_start, run_end) - run_start;
      const uint64_t moved = std::min(end, run_end) - offset;
      driver_.WriteBytes(from + (offset - start), on_disk + offset - run_start, moved,
                         driver_.SectorsPerCluster(), 0, on_disk + filled, done);
      offset += moved;
    }
  } catch (...) {
    store_sizes();
    throw;
  }
  store_sizes();
}

void Attribute::SetSize(uint64_t size) {
  if (size == Size()) return;
  if (size) RefuseChange(Common::kReadOnly);
  if (size >> 63) throw Common::Error(kHere.At(), Common::kDiskFull);
  if (flags_ & kEncrypted) throw Common::Error(kHere.At(), Common::kNotSupported);
  CheckGrowth(size);
  if (resident_) {
    size = std::max<uint64_t>(size, Definition().least_size);
    if (size <= LargestResident()) {
      std::vector<uint8_t> value = value_;
      value.resize(size);
      return StoreValue(value);
    }
    LeaveRecord();
  }
  if (size > size_) {
    if (size > allocated_) AddClusters(size, false);
    return StoreSizes(size, initialized_);
  }
  driver_.MakeChange(record_, [&](Placement& placement) {
    FileLayout layout(placement, record_);
    ReadAllRuns();
    RunList runs = runs_;
    layout.FreeLater(runs.Cut(driver_.ClustersOf(size)));
    StoreRuns(layout, std::move(runs), size);
  });
  kept_unit_.clear();
}

void Attribute::StoreValue(Bytes value) {
  driver_.MakeChange(record_, [&](Placement& placement) {
    FileLayout layout(placement, record_);
    layout.Replace(type_, name_, 0, {MakeResident(type_, name_, flags_, value)});
    layout.Store();
  });
}

void Attribute::LeaveRecord() {
  if (!driver_.MayLeaveRecord(type_)) throw Common::Error(kHere.At(), Common::kDiskFull);
  driver_.MakeChange(record_, [&](Placement& placement) {
    FileLayout layout(placement, record_);
    layout.MoveToClusters(type_, name_);
    layout.Store();
  });
}

// Makes room for a value of this size, or with `partly` for as much of it as the volume can hold.
void Attribute::AddClusters(uint64_t size, bool partly) {
  driver_.MakeChange(record_, [&](Placement& placement) {
    FileLayout layout(placement, record_);
    ReadAllRuns();
    RunList runs = runs_;
    Require(runs.End() < driver_.ClustersOf(size), kHere.At());  // as the file's record says
    const uint64_t missing = driver_.ClustersOf(size) - runs.End();
    const uint32_t block_size = type_ == kIndexAllocation ? driver_.IndexBlockSize() : 1;
    for (const Run& run : layout.TakeClusters(missing, partly ? 1 : missing, block_size)) {
      runs.Append(run.lcn, run.length);
    }
    StoreRuns(layout, std::move(runs), size_);
  });
}

// Stores a change of the runs. Parts that tell of none of the changed ones stay as they are. The
// others become those of a plain value: what is compressed or sparse changes only when it's empty
// before or after.
void Attribute::StoreRuns(FileLayout& layout, RunList runs, uint64_t size) {
  uint64_t changed = std::min(runs.End(), runs_.End());
  if (changed) --changed;
  size_t kept = 0;
  uint64_t vcn = 0;
  while (const AttributeHeader* next = record_.GetPart(type_, name_, kept + 1)) {
    if (LowestVcnOf(*next) > changed) break;
    vcn = LowestVcnOf(*next);
    ++kept;
  }
  const uint32_t room = driver_.LargestAttribute() - NonresidentStart(name_);
  std::vector<AttributeRecord> records;
  do {
    const uint64_t lowest = vcn;
    const std::vector<uint8_t> pairs = runs.Encode(vcn, room);
    records.push_back(MakeNonresident(type_, name_, 0, lowest, vcn, pairs));
  } while (vcn < runs.End());
  layout.Replace(type_, name_, kept, std::move(records));
  NonresidentHeader& first = NonresidentOf(layout.First(type_, name_));
  first.allocated = runs.End() * driver_.ClusterSize();
  first.size = size;
  first.initialized = std::min(initialized_, size);
  // The table finds its own records by these runs.
  RunList old = std::exchange(runs_, std::move(runs));
  try {
    layout.Store();
  } catch (...) {
    runs_ = std::move(old);
    throw;
  }
}

void Attribute::StoreSizes(uint64_t size, uint64_t initialized) {
  record_.ChangeFirstPart(type_, name_, [&](NonresidentHeader& header) {
    header.size = size;
    header.initialized = initialized;
  });
  size_ = size;
  initialized_ = initialized;
}

// Writes zeros from the initialized size up to the piece in which a write at this offset begins.
void Attribute::FillUpTo(uint64_t offset) {
  const uint64_t end = offset / piece_size_ * piece_size_;
  if (initialized_ >= end) return;
  uint64_t next = initialized_;
  if (const uint64_t used = next % piece_size_) {
    memset(GetPiece(next).Change(FileSystemDriver::kWriteFirst) + used, 0, piece_size_ - used);
    next += piece_size_ - used;
  }
  const uint64_t cluster_size = driver_.ClusterSize();
  while (next < end) {
    const Run& run = FindRun(next / cluster_size);
    const uint64_t count = std::min(run.End() * cluster_size, end) - next;
    if (!run.IsHole()) {
      const uint64_t start = (run.lcn - run.vcn) * cluster_size + next;
      driver_.WriteZeros(start / driver_.BlockSize(), count / driver_.BlockSize());
    }
    next += count;
  }
  StoreSizes(std::max(size_, end), end);
}

}  // namespace ntfs
