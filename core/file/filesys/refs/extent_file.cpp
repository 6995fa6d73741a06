/*
 * Serves file data of a 3.x volume, whether it lies in extents or inside the attribute itself. For
 * extents, a byte offset becomes a cluster, the extent at or after it is looked up, and the answer
 * is a hole, a place on the disk or a piece of a slab. The last extent, its slab and the last
 * chunk are kept between calls, so reading in order is cheap but one object's calls depend on each
 * other. Inline data is copied straight from the attribute.
 */
#include "core/file/filesys/refs/extent_file.h"

#include <algorithm>
#include <cstring>

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/extent_file"};

// With 64 KiB clusters this is 2^63 bytes, which leaves room to add an extent's 32-bit count
// before turning the end into bytes.
constexpr uint64_t kMostClusters = uint64_t(1) << 47;  // so that bytes fit into 64 bits

UnitChecksums GetChecksums(Bytes extent) {
  const Bytes values = extent.subspan(sizeof(ExtentRecord));
  // The flags are compared as a whole, so an unknown bit beside a known kind is refused too.
  switch (At<ExtentRecord>(extent).flags) {
    case kPlainExtent:
      return {};
    case kCrc32cExtent:
      return {kCrc32c, values};
    case kCrc64Extent:
      return {kCrc64, values};
    default:
      throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
}

}  // namespace

ReFSExtentFile::ReFSExtentFile(ReFSDriver& driver, const TreeCursor& cursor, Bytes value,
                               uint32_t moved_by)
    : ReFSMappedFile(driver, cursor, value), driver_(driver), extents_(cursor.Inside(value)) {
  ReadSizes(moved_by);
}

void ReFSExtentFile::FindExtent(uint64_t cluster) {
  // The range may begin before the extent. If 4 was asked for and the next extent has clusters 10
  // to 19, then 4 to 19 are answered without a search, but 2 isn't, since another extent may lie
  // before 4.
  if (first_answered_ <= cluster && cluster < end_) return;
  // Reading in order costs no search.
  const bool is_next = !extent_.empty() && cluster == end_;
  // If anything below raises, the empty extent and range force a new search next time.
  extent_ = {};
  end_ = 0;
  const Bytes found = is_next ? extents_.Next() : extents_.Find(cluster);
  first_answered_ = cluster;
  if (found.empty()) {
    // No extent follows, so everything from this cluster on is a hole.
    start_ = end_ = UINT64_MAX;
    return;
  }

  const auto& extent = At<ExtentRecord>(found);
  const uint64_t start = extent.file_cluster;
  const uint32_t count = extent.cluster_count;
  // The extent may begin after the cluster, which then lies in a hole, but it must end beyond it.
  Require(start < kMostClusters && count != 0 && cluster < start + count, kHere.At());
  disk_cluster_ = 0;
  slab_.reset();
  if (extent.flags & kAllocated) {
    disk_cluster_ = driver_.RemapBlockNumber(extent.first_cluster, count);
    // The container doesn't lie in one piece, so its slab has to translate the clusters.
    if (disk_cluster_ == ReFSDriver::kUnmapped) {
      slab_ = driver_.GetSlab(driver_.ContainerOf(extent.first_cluster));
      slab_cluster_ = slab_->RemapExtent(extent.first_cluster, count);
    }
  }
  extent_ = found;
  start_ = start;
  end_ = start + count;
  first_answered_ = std::min(start, cluster);
}

ReFSMappedFile::Stretch ReFSExtentFile::FindStretch(uint64_t offset) {
  const uint64_t cluster_size = driver_.BytesPerCluster();
  const uint64_t cluster = offset / cluster_size;
  FindExtent(cluster);
  if (cluster < start_) {
    // The hole runs up to the next extent, or without end after the last one.
    return {.start = offset, .end = extent_.empty() ? UINT64_MAX : start_ * cluster_size};
  }
  const auto& extent = At<ExtentRecord>(extent_);
  if (!(extent.flags & kAllocated)) {
    // Whether it holds data is unknown when it has a place on the disk.
    if (extent.first_cluster != 0) throw Common::Error(kHere.At(), Common::kNotSupported);
    return {.start = offset, .end = end_ * cluster_size};
  }

  Stretch stretch{.start = start_ * cluster_size, .end = end_ * cluster_size};
  if (slab_) {
    // This may cover less than the extent, as a chunk or a run can end sooner.
    stretch = FindInSlab(cluster);
  } else {
    stretch.kind = Stretch::kOnDisk;
    stretch.position = disk_cluster_ * cluster_size;
  }
  // Checksums are counted from the extent's start, even when the stretch begins later.
  stretch.extent_start = start_ * cluster_size;
  stretch.checksums = GetChecksums(extent_);
  return stretch;
}

ReFSMappedFile::Stretch ReFSExtentFile::FindInSlab(uint64_t cluster) {
  const uint64_t cluster_size = driver_.BytesPerCluster();
  const uint64_t data_cluster = slab_cluster_ + (cluster - start_);
  Stretch stretch{.start = cluster * cluster_size, .end = 0};
  uint64_t count;
  if (slab_->IsCompressed()) {
    uint64_t in_chunk;
    // The stretch points into this buffer, so it's kept in a member and lasts until the next chunk
    // replaces it.
    chunk_ = slab_->GetBuffer(data_cluster, in_chunk);
    stretch.kind = Stretch::kInMemory;
    stretch.data = chunk_.Data() + in_chunk * cluster_size;
    count = chunk_.BlockCount() - in_chunk;
  } else {
    const CompressedSlab::Run run = slab_->FindCluster(data_cluster);
    stretch.kind = Stretch::kOnDisk;
    stretch.position = run.first_cluster * cluster_size;
    count = run.count;
  }
  // If cluster 13 is number 11 in a chunk of 16, 5 are left and the stretch ends before cluster
  // 18, or at the extent's end if that comes first.
  stretch.end = std::min(end_, cluster + count) * cluster_size;
  return stretch;
}

// Two headers are nested, each with an offset counted from its own start, and neither offset may
// point back into its header. The result is a view into the value, not a copy.
ReFSInlineFile::ReFSInlineFile(ReFSVolume& volume, const TreeCursor& cursor, Bytes value)
    : ReFSFile(volume, cursor, value) {
  const auto& resident = At<ResidentValue>(value);
  Require(resident.data >= sizeof(ResidentValue), kHere.At());
  const Bytes part = Part(value, resident.data, resident.length);
  const auto& header = At<InlineData>(part);
  Require(header.data >= sizeof(InlineData), kHere.At());
  data_ = Part(part, header.data, header.size);
}

void ReFSInlineFile::GetPhysLocation(uint64_t, uint64_t*, uint64_t*) {
  // Inline data shares its clusters with metadata and has no location of its own to give.
  throw Common::Error(kHere.At(), Common::kNotSupported);
}

void ReFSInlineFile::Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  // From the end on nothing is copied and `done` stays as the caller set it. Before that the count
  // is cut: 20 bytes from offset 90 of 100 give 10.
  if (offset >= data_.size()) return;
  *done = uint32_t(std::min<uint64_t>(count, data_.size() - offset));
  memcpy(buffer, data_.data() + offset, *done);
}

}  // namespace refs
