/*
 * Reads an inode's record and turns its split, optional or overloaded fields into plain values.
 * Nearly everything depends on two tests: GetFileType(), as some fields mean different things for
 * different types, and HasRoom(), which uses UsedSize() to tell whether a field lies in the part
 * of the record that is in use. Values that contradict the volume's features or size raise an
 * error instead of being returned.
 */
#include "core/file/filesys/extfs/inode_fields.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/inode_fields"};

constexpr uint32_t kSmallRecord = 128;
constexpr uint32_t kManyLinksShown = 65535;  // for more than a directory can count

}  // namespace

// The buffer holds a whole InodeRecord even if the volume's inodes are smaller, so Record() never
// reaches past its end. The surplus stays out of use through UsedSize().
InodeFields::InodeFields(ExtfsDriver& driver)
    : driver_(driver), bytes_(std::max<size_t>(driver.InodeSize(), sizeof(InodeRecord))) {}

uint32_t InodeFields::UsedSize() const {
  const uint32_t size = driver_.InodeSize();
  if (size == kSmallRecord) return size;
  const uint32_t used = kSmallRecord + Record().extra_size;
  // With records of 256 bytes, an extra_size of 32 gives 160. One of 200 would give 328, so it is
  // disregarded and only the first 128 bytes count.
  return used <= size ? used : kSmallRecord;
}

std::span<const uint8_t> InodeFields::GetInlineAttributes() const {
  // Cutting to the inode's size first drops the buffer's surplus. A record of 128 bytes yields an
  // empty span, and one of 256 with 160 in use yields 96 bytes.
  return std::span(bytes_).first(driver_.InodeSize()).subspan(UsedSize());
}

FileTypeCode InodeFields::GetFileType() const {
  const FileTypeCode type = PosixFileType(Record().mode);
  // Plain is accepted only if the mode says exactly that, so no other type bits can pass for a
  // plain file.
  Require(type != kPlainFile || (Record().mode & 0xF000) == 0x8000, kHere.At());
  return type;
}

uint64_t InodeFields::GetSize() const {
  if (GetFileType() != kPlainFile) return Record().size;
  return uint64_t(Record().size_high) << 32 | Record().size;
}

uint64_t InodeFields::GetBlockCount() const {
  const bool huge_files = driver_.Super().read_only & kHugeFiles;
  uint64_t count = Record().sectors;
  if (huge_files) count += uint64_t(Record().sectors_high) << 32;
  if (Record().flags & kCountsBlocks) {
    Require(huge_files, kHere.At());
  } else {
    const uint32_t per_block = driver_.BytesPerBlock() / 512;
    // With blocks of 4096 bytes, 80 sectors are 10 blocks, while 81 are refused.
    Require(count % per_block == 0, kHere.At());
    count /= per_block;
  }
  Require(count < driver_.BlocksCount(), kHere.At());
  return count;
}

bool InodeFields::HasDataBlocks() const {
  // An attribute block is part of the count, so with one there must be at least 2 blocks before
  // any belongs to data or map.
  return GetBlockCount() > (GetAttributeBlock() != 0);
}

uint64_t InodeFields::GetAttributeBlock() const {
  return driver_.Join(Record().attribute_block, Record().attribute_block_high);
}

uint64_t InodeFields::GetSizeOnDisk() const {
  return GetBlockCount() * driver_.BytesPerBlock();
}

uint64_t InodeFields::GetStartSector() const {
  if (!HasDataBlocks()) return 0;
  return driver_.GetLocationProcessor(Record().flags).GetFirstBlock(Record()) *
         driver_.DiskBlocksPerBlock();
}

uint32_t InodeFields::GetLinkCount() const {
  // A directory normally has at least 2 links, so 1 stands for a number that was no longer
  // counted.
  if (Record().links != 1 || GetFileType() != kDirectory) return Record().links;
  Require(driver_.Super().read_only & kManyLinks, kHere.At());
  return kManyLinksShown;
}

uint32_t InodeFields::GetProjectId() const {
  return HasRoom(Record().project) ? uint32_t(Record().project) : 0;
}

// Numbers that fit into a byte each stand in the first word, others in the second.
uint32_t InodeFields::GetDeviceMajor() const {
  const FileTypeCode type = GetFileType();
  if (type != kCharacterDevice && type != kBlockDevice) return 0;
  const uint32_t small = Record().block_area[0];
  // A first word of 0x0801 gives major 8. If it is zero, 0x12310345 in the second gives major
  // 0x103, and GetDeviceMinor() gets 0x12345 from it.
  return small ? small >> 8 & 0xFF : Record().block_area[1] >> 8 & 0xFFF;
}

uint32_t InodeFields::GetDeviceMinor() const {
  const FileTypeCode type = GetFileType();
  if (type != kCharacterDevice && type != kBlockDevice) return 0;
  const uint32_t small = Record().block_area[0];
  const uint32_t large = Record().block_area[1];
  return small ? small & 0xFF : (large >> 12 & 0xFFF00) | (large & 0xFF);
}

// The extra field has two bits that continue the seconds, and nanoseconds above them.
int64_t InodeFields::GetTime(const little_int32_t& seconds, const little_uint32_t& extra) const {
  if (!HasRoom(extra)) return int64_t(seconds) * 1000;
  // Stored seconds of -2147483648 with low bits of 1 give 2147483648. Nanoseconds are cut to whole
  // milliseconds.
  return (seconds + (int64_t(extra & 3) << 32)) * 1000 + (extra >> 2) / 1'000'000;
}

int64_t InodeFields::GetModificationTime() const {
  return GetTime(Record().modification_time, Record().modification_time_extra);
}

int64_t InodeFields::GetChangeTime() const {
  return GetTime(Record().change_time, Record().change_time_extra);
}

int64_t InodeFields::GetAccessTime() const {
  return GetTime(Record().access_time, Record().access_time_extra);
}

int64_t InodeFields::GetCreationTime() const {
  if (!HasRoom(Record().creation_time_extra)) return 0;
  return GetTime(Record().creation_time, Record().creation_time_extra);
}

}  // namespace extfs
