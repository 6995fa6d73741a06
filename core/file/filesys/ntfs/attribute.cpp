/*
 * Reads the value of an attribute, whether it sits in the file record or in clusters, and maps
 * offsets in it to places on the volume. TakeHeader sets sizes and flags, while the runs stay
 * undecoded until FindRun needs them, so even a read changes the object's state. Read sends plain
 * clustered values through the block cache and leaves the rest to ReadData, which chooses between
 * the copy in memory, compression units and uncached runs. Whatever lies behind the initialized
 * size reads as zeros. Offsets count bytes in the value; a run's vcn and lcn count clusters in the
 * value and on the volume.
 */
#include "core/file/filesys/ntfs/attribute.h"

#include <algorithm>
#include <cstring>

#include "core/file/filesys/ntfs/attribute_record.h"
#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/encryption.h"
#include "core/file/filesys/ntfs/lznt1.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/attribute"};

constexpr uint64_t kMaxUnitSize = 1 << 20;

// Chooses the unit in which the cache holds the value. Index blocks, and the records in the
// unnamed data of the master file table and its mirror, get a size derived from their own; all
// else goes by clusters.
uint32_t FindPieceSize(const BaseFileRecord& record, uint32_t type, const std::u16string& name) {
  const NTFSDriver& driver = record.Driver();
  if (type == kIndexAllocation) return driver.PieceSize(driver.IndexBlockSize());
  const bool has_records = record.Number() == kMftRecord || record.Number() == kMirrorRecord;
  return has_records && type == kData && name.empty() ? driver.PieceSize(driver.RecordSize())
                                                      : driver.ClusterSize();
}

}  // namespace

Attribute::Attribute(BaseFileRecord& record, uint32_t type, const std::u16string& name,
                     const AttributeHeader& header)
    : record_(record),
      driver_(record.Driver()),
      type_(type),
      name_(name),
      piece_size_(FindPieceSize(record, type, name)) {
  TakeHeader(header);
}

void Attribute::TakeHeader(const AttributeHeader& header) {
  flags_ = header.flags;
  resident_ = header.nonresident == 0;
  if (resident_) {
    const auto& resident = static_cast<const ResidentHeader&>(header);
    const auto* value = reinterpret_cast<const uint8_t*>(&resident) + resident.value_offset;
    value_.assign(value, value + resident.value_length);
    return;
  }
  const auto& nonresident = static_cast<const NonresidentHeader&>(header);
  allocated_ = held_ = nonresident.allocated;
  // The extra field exists only if the mapping pairs start behind it. Without it, held_ stays
  // equal to the allocated size.
  if (flags_ & (kCompressed | kSparse) && nonresident.pairs_offset >= sizeof(PackedHeader)) {
    held_ = static_cast<const PackedHeader&>(nonresident).held;
  }
  size_ = nonresident.size;
  // The held size is compared, not the allocated one, because a sparse value may span more than
  // the whole volume.
  Require(size_ >> 63 == 0 && held_ / driver_.BlockSize() <= driver_.VolumeSize(), kHere.At());
  // Clamped so that initialized_ <= size_ holds for all the subtractions further down.
  initialized_ = std::min<uint64_t>(nonresident.initialized, size_);
  if (IsCompressed()) {
    const uint32_t unit = nonresident.compression_unit;
    // The exponent is tested first, since too large a shift is undefined. Clusters of 4096 bytes
    // with exponent 4 make units of 65536 bytes.
    Require(unit < 32 && uint64_t(driver_.ClusterSize()) << unit <= kMaxUnitSize, kHere.At());
    unit_size_ = uint64_t(driver_.ClusterSize()) << unit;
  }
}

// Reads further parts until one tells of the cluster. Those of the master file table lie in itself:
// each must be found by means of the ones before it.
const Run& Attribute::FindRun(uint64_t vcn) {
  while (vcn >= runs_.End()) Require(ReadPart(), kHere.At());
  return runs_.Find(vcn);
}

// Reads the next part of the value's runs. Returns whether there was one.
bool Attribute::ReadPart() {
  // Raises an error if this is entered again before it ends, as could happen when finding a part
  // needs the very runs that are being read.
  const StepUnderWay reading(reading_part_, kHere.At());
  const AttributeHeader* header = record_.GetPart(type_, name_, parts_read_);
  if (!header) return false;
  const auto& part = static_cast<const NonresidentHeader&>(*header);
  // Parts must join without a gap, the first one starting at 0. The nonresident test comes first
  // because a resident header has no lowest_vcn.
  Require(header->nonresident && part.lowest_vcn == runs_.End(), kHere.At());
  // A value without clusters has -1 as its highest_vcn, which makes this 0.
  const uint64_t end = part.highest_vcn + 1;
  Require(end <= INT64_MAX / driver_.ClusterSize(), kHere.At());  // so that bytes fit into 64 bits
  runs_.Decode(MappingPairsOf(part), end, driver_.ClusterCount());
  // Counted only after Decode succeeds, so a part that fails isn't taken as read.
  ++parts_read_;
  return true;
}

uint32_t Attribute::ClusterSize() const {
  return driver_.ClusterSize();
}

void Attribute::ReadAllRuns() {
  while (!resident_ && ReadPart()) {
  }
}

// Takes over a header that has changed. The runs and the count of parts must be reset together,
// because ReadPart expects the next part to begin where the runs end.
void Attribute::Refresh(const AttributeHeader& header) {
  TakeHeader(header);
  if (!resident_) value_.clear();
  runs_ = {};
  parts_read_ = 0;
}

uint64_t Attribute::GetPosition(uint64_t offset) {
  const Run& run = FindRun(offset / driver_.ClusterSize());
  Require(!run.IsHole(), kHere.At());
  // A run whose lcn is below its vcn works too, as the sum is right modulo 2^64. With vcn 10, lcn
  // 4 and clusters of 4096 bytes, offset 45056 gives (4 - 10) * 4096 + 45056 = 20480, the start of
  // cluster 5.
  return (run.lcn - run.vcn) * driver_.ClusterSize() + offset;
}

uint64_t Attribute::FindBlock(uint64_t offset) {
  // Rounds down on the volume, not within the value, just as ReadPieces does, so that both name
  // the same cached piece.
  return GetPosition(offset) / piece_size_ * piece_size_ / driver_.BlockSize();
}

FileSystemDriver::BufferRef Attribute::GetPiece(uint64_t offset, bool no_read) {
  return driver_.GetPiece(FindBlock(offset), piece_size_, no_read);
}

bool Attribute::IsNew(uint64_t offset) {
  const auto piece = driver_.FindBuffer(FindBlock(offset));
  return piece && piece.Awaits(FileSystemDriver::kWriteFirst);
}

uint32_t Attribute::Read(uint64_t offset, uint32_t count, void* buffer) {
  uint32_t done = 0;
  if (resident_ || IsCompressed() || flags_ & kEncrypted) {
    ReadData(buffer, offset, count, &done);
  } else if (offset < size_) {
    count = uint32_t(std::min<uint64_t>(count, size_ - offset));
    ReadRuns(static_cast<uint8_t*>(buffer), offset, count, &done, true, initialized_);
  }
  return done;
}

std::vector<uint8_t> Attribute::ReadAll(uint32_t most) {
  // The size comes from the disk, so it is held against the caller's limit before memory is
  // allocated for it.
  Require(Size() <= most, kHere.At());
  std::vector<uint8_t> value(Size());
  Read(0, uint32_t(value.size()), value.data());
  return value;
}

// Reads past the cache for clustered values. The count in `done` grows with each stretch, so after
// an error the caller still knows how much had arrived.
void Attribute::ReadData(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  if (!resident_ && flags_ & kEncrypted) {
    // The keys may be called encrypted too, or lie in a record that can't be read without them.
    const StepUnderWay refusing(reading_part_, kHere.At());
    RefuseEncrypted(record_);
  }
  // Must come before the subtraction below, which would wrap for an offset past the end.
  if (offset >= Size()) return;
  count = uint32_t(std::min<uint64_t>(count, Size() - offset));
  auto* to = static_cast<uint8_t*>(buffer);
  if (resident_) {
    memcpy(to, &value_[offset], count);
    *done += count;
  } else if (IsCompressed()) {
    ReadUnits(to, offset, count, done);
  } else {
    ReadRuns(to, offset, count, done, false, initialized_);
  }
}

void Attribute::ReadSectors(void* buffer, uint64_t offset, uint32_t count) {
  // Serves just the plain encrypted layout, handing out the stored bytes without decrypting them.
  if (resident_ || !(flags_ & kEncrypted) || flags_ & (kCompressed | kSparse)) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  const uint64_t block_size = driver_.BlockSize();
  // Rounded up so that the last encrypted block comes whole: 1000 initialized bytes in blocks of
  // 512 give 1024.
  const uint64_t filled = (initialized_ + block_size - 1) / block_size * block_size;
  uint32_t done = 0;
  ReadRuns(static_cast<uint8_t*>(buffer), offset, count, &done, false, filled);
}

// Reads along the runs. Behind `filled` all counts as zeros, whatever the disk holds.
void Attribute::ReadRuns(uint8_t* to, uint64_t offset, uint64_t count, uint32_t* done, bool cached,
                         uint64_t filled) {
  const uint64_t cluster_size = driver_.ClusterSize();
  while (count) {
    uint64_t moved = count;
    if (offset >= filled) {
      memset(to, 0, moved);
      *done += uint32_t(moved);
    } else {
      const Run& run = FindRun(offset / cluster_size);
      // Stops at the end of the request, of the filled part or of the run, whichever is nearest.
      // With clusters of 4096 bytes, a run ending at vcn 5, offset 10000, count 20000 and filled
      // 18000, this moves 8000 bytes; the next round zeros the other 12000.
      moved = std::min({count, filled - offset, run.End() * cluster_size - offset});
      // Means nothing for a hole, and isn't used for one.
      const uint64_t position = (run.lcn - run.vcn) * cluster_size + offset;
      if (run.IsHole()) {
        memset(to, 0, moved);
        *done += uint32_t(moved);
      } else if (cached) {
        ReadPieces(to, position, moved);
        *done += uint32_t(moved);
      } else {
        driver_.ReadBytes(to, position, moved, piece_size_ / driver_.BlockSize(), 0, done);
      }
    }
    to += moved;
    offset += moved;
    count -= moved;
  }
}

// Copies from pieces aligned on the volume. With pieces of 4096 bytes, 10000 bytes from position
// 5000 are copied as 3192, 4096 and 2712.
void Attribute::ReadPieces(uint8_t* to, uint64_t position, uint64_t count) {
  while (count) {
    const uint64_t skipped = position % piece_size_;
    const uint64_t moved = std::min(count, piece_size_ - skipped);
    const auto piece =
        driver_.GetPiece((position - skipped) / driver_.BlockSize(), piece_size_, false);
    memcpy(to, piece.Data() + skipped, moved);
    to += moved;
    position += moved;
    count -= moved;
  }
}

void Attribute::GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) {
  const uint32_t block_size = driver_.BlockSize();
  // Refuses values whose blocks on the disk differ from what a reader gets. This includes an
  // initialized size that ends inside a block before the value does, since the rest of that block
  // must read as zeros.
  if (resident_ || IsCompressed() || flags_ & kEncrypted ||
      (initialized_ < size_ && initialized_ % block_size)) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  if (offset >= size_ || offset % block_size) {
    throw Common::Error(kHere.At(), Common::kEndOfFile);
  }
  if (offset >= initialized_) {
    *first_block = kHole;
    *block_count = (size_ - offset + block_size - 1) / block_size;
    return;
  }
  const uint64_t sectors = driver_.SectorsPerCluster();
  const Run& run = FindRun(offset / driver_.ClusterSize());
  // Blocks between the run's start and the offset. With 8 blocks of 512 bytes to a cluster and a
  // run of 3 clusters at vcn 2, offset 10240 is 20 - 16 = 4 blocks in, which leaves 20.
  const uint64_t skipped = offset / block_size - run.vcn * sectors;
  *first_block = run.IsHole() ? kHole : run.lcn * sectors + skipped;
  *block_count = std::min(run.length * sectors - skipped,
                          (initialized_ - offset + block_size - 1) / block_size);
}

uint64_t Attribute::GetFirstSector() {
  // Without clusters FindRun(0) would raise an error; 0 stands for no sector.
  if (resident_ || allocated_ == 0) return 0;
  FindRun(0);
  const auto& runs = runs_.Runs();
  const auto first = std::ranges::find_if_not(runs, &Run::IsHole);
  return first == runs.end() ? 0 : first->lcn * driver_.SectorsPerCluster();
}

std::map<uint64_t, uint64_t> Attribute::GetAllocationMap(uint64_t offset, uint64_t length) {
  std::map<uint64_t, uint64_t> ranges;
  if (offset > Size()) return ranges;
  // Clipping the length first keeps the sum from overflowing when the caller passes a huge one.
  const uint64_t end = offset + std::min(length, Size() - offset);
  if (resident_ || !(flags_ & (kCompressed | kSparse))) return {{offset, end - offset}};
  const uint64_t cluster_size = driver_.ClusterSize();
  const uint64_t grain = IsCompressed() ? unit_size_ : cluster_size;
  while (offset < end) {
    const uint64_t start = offset - offset % grain;
    const Run& run = FindRun(start / cluster_size);
    // Compressed units hold something as soon as one of their clusters does.
    const uint64_t run_end = run.End() * cluster_size;
    // Goes on to the last unit boundary within the run, but at least to the end of this unit. With
    // units of 16 clusters and a stored run ending at vcn 21, the first step ends at cluster 16
    // and the second at 32, so the partly filled unit counts as stored.
    const uint64_t next = std::min(end, std::max(start + grain, run_end - run_end % grain));
    if (!run.IsHole()) {
      const auto last = ranges.empty() ? ranges.end() : std::prev(ranges.end());
      // Joins ranges that touch, so runs that lie apart on the volume still appear as one range.
      if (last != ranges.end() && last->first + last->second == offset) {
        last->second += next - offset;
      } else {
        ranges[offset] = next - offset;
      }
    }
    offset = next;
  }
  return ranges;
}

// Returns how many clusters from `vcn` on are stored before a hole comes, at most `most`.
uint64_t Attribute::CountStored(uint64_t vcn, uint64_t most) {
  uint64_t stored = 0;
  while (stored < most) {
    const Run& run = FindRun(vcn + stored);
    if (run.IsHole()) break;
    // Jumps to the end of the run, which may be past `most`; hence the limit on return.
    stored = run.End() - vcn;
  }
  return std::min(stored, most);
}

// Reads compressed data by units. One with all its clusters is stored as it is, one with none is a
// hole, and the others are compressed.
void Attribute::ReadUnits(uint8_t* to, uint64_t offset, uint32_t count, uint32_t* done) {
  const uint64_t cluster_size = driver_.ClusterSize();
  for (uint32_t moved; count; to += moved, offset += moved, count -= moved) {
    const uint64_t skipped = offset % unit_size_;
    const uint64_t start = offset - skipped;
    moved = uint32_t(std::min<uint64_t>(count, unit_size_ - skipped));
    if (start >= initialized_) {
      memset(to, 0, moved);
      *done += moved;
      continue;
    }
    // Counts from the unit's start to the end of the last unit touched, so that neighbouring plain
    // units can be read in one go. With units of 65536 bytes, 70000 bytes at 1000 into a unit make
    // 131072.
    const uint64_t wanted = (skipped + count + unit_size_ - 1) / unit_size_ * unit_size_;
    const uint64_t stored = CountStored(start / cluster_size, wanted / cluster_size);
    // Rounds down to whole units. If 37 clusters are stored in a row and a unit has 16, two units
    // are plain and the other 5 clusters belong to a compressed third, which a later round
    // handles.
    if (const uint64_t plain = stored * cluster_size / unit_size_ * unit_size_) {
      moved = uint32_t(std::min<uint64_t>(count, plain - skipped));
      ReadRuns(to, offset, moved, done, false, initialized_);
      continue;
    }
    // The value's last unit may be shorter than the others.
    const uint64_t size = std::min(unit_size_, size_ - start);
    if (stored == 0) {
      memset(to, 0, moved);
    } else if (moved == size) {
      // Since the request was clipped to the value's size, `moved` can equal the unit's size only
      // when nothing is skipped. The unit then goes straight into the caller's buffer.
      ReadCompressedUnit(start, stored, {to, moved});
    } else {
      // The last unit is kept, so reading 65536 bytes in steps of 4096 decompresses them once and
      // not sixteen times.
      if (kept_unit_.empty() || kept_start_ != start) {
        kept_unit_.clear();
        std::vector<uint8_t> unit(size);
        ReadCompressedUnit(start, stored, unit);
        // Kept only after decompression succeeds; a failure leaves no half-filled unit behind.
        kept_unit_ = std::move(unit);
        kept_start_ = start;
      }
      memcpy(to, &kept_unit_[skipped], moved);
    }
    *done += moved;
  }
}

// Gathers the stored clusters, which may lie in several runs, into one buffer, because the
// decompressor takes its input in one piece. `start` must be below the initialized size, which
// ReadUnits has checked.
void Attribute::ReadCompressedUnit(uint64_t start, uint64_t stored, std::span<uint8_t> target) {
  const uint64_t cluster_size = driver_.ClusterSize();
  const auto buffer = FileSystemBufferHolder::NewBuffer(stored * cluster_size, driver_.BlockSize());
  for (uint64_t read = 0; read < stored;) {
    const Run& run = FindRun(start / cluster_size + read);
    const uint64_t skipped = start / cluster_size + read - run.vcn;
    const uint64_t count = std::min(stored - read, run.length - skipped);
    const uint64_t sectors = driver_.SectorsPerCluster();
    driver_.ReadNoCache(buffer->data + read * cluster_size, (run.lcn + skipped) * sectors,
                        count * sectors, sectors, 0);
    read += count;
  }
  // What lies behind the initialized size is nobody's data.
  const uint64_t valid = std::min<uint64_t>(target.size(), initialized_ - start);
  DecompressLZNT1({buffer->data, size_t(stored * cluster_size)}, target.first(valid));
  std::ranges::fill(target.subspan(valid), 0);
}

}  // namespace ntfs
