/*
 * Holds what reading a volume needs whatever its generation: checking the boot sector, deriving
 * the geometry, finding the newest checkpoint, and reading clusters and file data. ReadBootSector
 * comes first, and its result feeds SetGeometry. That must run before GetClusters and
 * FindCheckpoint, because the cluster count starts at 0 and GetClusters refuses what lies beyond
 * it. ReadUnits checks file data against its checksums unit by unit.
 */
#include "core/file/filesys/refs/volume.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/file/filesys/refs/directory.h"

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/volume"};

constexpr uint32_t kLeastSize = 0x20000000;  // 512 MiB
constexpr uint32_t kSizeStep = 0x4000000;
constexpr uint32_t kLargestUnit = 16384;

uint16_t BootChecksum(Bytes sector) {
  uint16_t sum = 0;
  for (size_t i = offsetof(BootSector, name); i < sector.size(); ++i) {
    // The field can't be part of its own sum. For positions before it the unsigned difference
    // wraps to a huge number, so one comparison covers both sides.
    if (i - offsetof(BootSector, checksum) < sizeof(BootSector::checksum)) continue;
    sum = uint16_t(std::rotr(sum, 1) + sector[i]);
  }
  return sum;
}

template <class Page>
bool IsSound(const FileSystemBufferHolder::BufferRef& run, uint64_t cluster) {
  // The page must also name the cluster it was read from, so an intact page that belongs elsewhere
  // is refused.
  const auto& page = run.At<Page>(0);
  return memcmp(&page, Page::kSignature, strlen(Page::kSignature)) == 0 &&
         page.cluster == cluster &&
         HasOwnChecksum({run.Data(), size_t(run.Size())}, page.own_checksum, Page::kFieldsEnd,
                        cluster, sizeof(typename Page::Reference));
}

}  // namespace

std::unique_ptr<FileSystemDriver::DirectoryObject> ReFSVolume::OpenDirById(uint64_t id) {
  return std::make_unique<ReFSDirectory>(*this, id);
}

void ReFSVolume::GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) {
  *total = cluster_count_ * cluster_size_;
  *free = *available = 0;  // what's used stands in tables that reading doesn't need
}

void ReFSVolume::GetVolumeLabel(char16_t* buffer, uint32_t units) {
  // Copies what fits and ends it with a zero: with room for 3 units, "Data" becomes "Da". Without
  // room nothing is written.
  if (units) buffer[label_.copy(buffer, units - 1)] = 0;
}

int ReFSVolume::CompareNames(const file_identifier& a, const file_identifier& b) {
  const char16_t* first = a.Name();
  const char16_t* second = b.Name();
  for (; *first && *second; ++first, ++second) {
    if (const int order = upcase_[*first] - upcase_[*second]) return order;
  }
  // When one name begins with the other, the shorter comes first: "AB" against "ABC" gives -1.
  return bool(*first) - bool(*second);
}

void ReFSVolume::PrepareToWrite() {
  throw Common::Error(kHere.At(), Common::kReadOnly);
}

FileSystemBufferHolder::BufferRef ReFSVolume::GetClusters(uint64_t first, uint64_t count) {
  // Compares with what is left behind `first`, since first + count could overflow.
  Require(first < cluster_count_ && count <= cluster_count_ - first, kHere.At());
  return GetBuffer(first * blocks_per_cluster_, count * blocks_per_cluster_);
}

// Whole units go straight to the caller, while parts come from a cached unit, because a checksum
// covers all of it. With units of 16384 bytes, 30000 bytes at offset 20000 are read as 12768 from
// the cache, one whole unit, and 848 from the cache.
void ReFSVolume::ReadUnits(uint8_t* to, uint64_t position, uint64_t offset, uint64_t count,
                           const UnitChecksums& checksums, uint32_t* done) {
  const uint32_t unit_size = BytesPerUnit();
  const auto verify = [&](const auto& data) {
    if (checksums.kind != kNoChecksums) VerifyChecksum(checksums.Of(offset / unit_size), data);
  };
  const auto advance = [&](uint64_t moved) {
    to += moved;
    position += moved;
    offset += moved;
    count -= moved;
    *done += uint32_t(moved);
  };
  while (count) {
    const uint64_t in_unit = offset % unit_size;
    if (in_unit == 0 && count >= unit_size) {
      const uint64_t units = count / unit_size;
      ReadNoCache(to, position / BlockSize(), units * blocks_per_unit_, blocks_per_unit_, 0);
      for (uint64_t i = 0; i < units; ++i) {
        // Checked before advancing, while `offset` still selects this unit's checksum and `done`
        // doesn't include it. After a failure `to` can hold bytes beyond `done` that must not be
        // used.
        verify(Bytes(to, unit_size));
        advance(unit_size);
      }
    } else {
      const BufferRef unit = GetBuffer((position - in_unit) / BlockSize(), blocks_per_unit_);
      verify(unit);
      const uint64_t moved = std::min(count, unit_size - in_unit);
      memcpy(to, unit.Data() + in_unit, moved);
      advance(moved);
    }
  }
}

BootSector ReFSVolume::ReadBootSector(const uint8_t* first_block, uint8_t major_version) {
  const BufferPtr copy = CopyFirstBlock(first_block);
  const Bytes sector(copy->data, BlockSize());
  const BootSector boot = At<BootSector>(sector);
  if (memcmp(boot.name, "ReFS", sizeof(boot.name)) != 0 || boot.zero != 0 ||
      memcmp(boot.identifier, "FSRS", sizeof(boot.identifier)) != 0 ||
      boot.major_version != major_version) {
    throw NotThisFileSystem(kHere.At());
  }
  // From here on a mismatch means damage, not another file system. The limit on the block size
  // also keeps SetGeometry from arriving at units of 0 blocks.
  Require(boot.bytes_per_sector == BlockSize() && BlockSize() <= kLargestUnit, kHere.At());
  // With sectors of 512 bytes, that's at least 1048576 of them, in multiples of 131072.
  Require(boot.sector_count >= kLeastSize / BlockSize() &&
              boot.sector_count % (kSizeStep / BlockSize()) == 0 &&
              boot.sector_count <= VolumeSize(),
          kHere.At());
  // The length is checked before the checksum, which reads that many bytes of the sector.
  Require(boot.length >= sizeof(BootSector) && boot.length <= BlockSize() &&
              boot.checksum == BootChecksum(sector.first(boot.length)),
          kHere.At());
  return boot;
}

// The cluster size must be at least a block, or the division by blocks_per_cluster_ fails. With
// blocks of 512 bytes, clusters of 4 KiB are one unit each, and those of 64 KiB hold four units of
// 16 KiB.
void ReFSVolume::SetGeometry(const BootSector& boot, uint32_t cluster_size) {
  cluster_size_ = cluster_size;
  blocks_per_cluster_ = cluster_size / BlockSize();
  cluster_count_ = boot.sector_count / blocks_per_cluster_;
  blocks_per_unit_ = std::min(kLargestUnit / BlockSize(), blocks_per_cluster_);
}

template <class SuperBlock, class Checkpoint>
FileSystemBufferHolder::BufferRef ReFSVolume::FindCheckpoint() {
  // The first of two copies of the superblock stands at the end of what others may refer to.
  const uint64_t end = cluster_count_ - 3;
  // The second copy, one cluster further, is read when the first isn't sound.
  BufferRef super_run = GetClusters(end, 1);
  if (!IsSound<SuperBlock>(super_run, end)) {
    super_run = GetClusters(end + 1, 1);
    Require(IsSound<SuperBlock>(super_run, end + 1), kHere.At());
  }
  const auto& super = super_run.At<SuperBlock>(0);
  const uint64_t count = super.checkpoint_count;
  Require(super.checkpoints >= SuperBlock::kFieldsEnd && count >= 2, kHere.At());
  // Makes sure the whole list lies inside the run before `cluster` reads from it.
  super_run.CheckRange(super.checkpoints, count * sizeof(little_uint64_t));
  const auto cluster = [&](uint64_t i) -> uint64_t {
    return super_run.At<little_uint64_t>(super.checkpoints + i * sizeof(little_uint64_t));
  };
  for (uint64_t i = 0; i < count; ++i) Require(cluster(i) != 0 && cluster(i) < end, kHere.At());

  BufferRef newest;
  for (uint64_t i = 0; i < count; ++i) {
    const BufferRef run = GetClusters(cluster(i), 1);
    // An unsound checkpoint is passed over, so one sound copy is enough. Of two with the same
    // sequence the later in the list wins.
    if (IsSound<Checkpoint>(run, cluster(i)) &&
        (!newest || run.At<Checkpoint>(0).sequence >= newest.template At<Checkpoint>(0).sequence)) {
      newest = run;
    }
  }
  Require(bool(newest), kHere.At());
  return newest;
}

// The template's body is in this source, so these instantiations are what lets drivers elsewhere
// link to it; another pair of types needs a line here.
template FileSystemBufferHolder::BufferRef ReFSVolume::FindCheckpoint<SuperBlock, Checkpoint>();
template FileSystemBufferHolder::BufferRef ReFSVolume::FindCheckpoint<SuperBlockV1, CheckpointV1>();

}  // namespace refs
