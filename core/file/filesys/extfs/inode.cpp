#include "core/file/filesys/extfs/inode.h"

#include <algorithm>
#include <cstring>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/inode"};

constexpr uint32_t kSmallRecord = 128;
constexpr uint32_t kMostLinks = 65535;  // stands for more than a directory can count
constexpr size_t kMostIdleInodes = 32;

// The extra field has two bits that continue the seconds, and nanoseconds above them.
int64_t ExtTimeToMs(int32_t seconds, uint32_t extra) {
  return (seconds + (int64_t(extra & 3) << 32)) * 1000 + (extra >> 2) / 1'000'000;
}

}  // namespace

ExtfsInode::ExtfsInode(ExtfsDriver& driver, uint64_t index)
    : driver_(driver), index_(uint32_t(index)), path_(driver) {
  uint32_t offset;
  const auto table = driver.GetInodeData(index, offset);
  const uint32_t size = driver.InodeSize();
  uint32_t used = kSmallRecord;
  if (size > kSmallRecord) {
    used += table.At<little_uint16_t>(offset + kSmallRecord);
    if (used > size) used = kSmallRecord;
  }
  const uint8_t* record = table.Data() + offset;
  memcpy(&record_, record, std::min<size_t>(used, sizeof(record_)));
  if (driver.HasMetadataChecksums()) {
    checksum_seed_ = driver.InodeChecksumSeed(index_, record_.generation);
    constexpr size_t kWhole = offsetof(InodeRecord, checksum_high) + sizeof(record_.checksum_high);
    VerifyChecksum(record, size, used >= kWhole);
  }
  if (record_.links == 0) throw Common::Error(kHere.At(), Common::kOpenFailed);
}

// The sum covers the whole record, with its own fields as zeros. Without room for the high half the
// bytes there mean something else, and only the low half is kept.
void ExtfsInode::VerifyChecksum(const uint8_t* record, uint32_t size, bool whole_checksum) const {
  std::vector<uint8_t> copy(record, record + size);
  memset(&copy[offsetof(InodeRecord, checksum)], 0, sizeof(record_.checksum));
  if (whole_checksum) {
    memset(&copy[offsetof(InodeRecord, checksum_high)], 0, sizeof(record_.checksum_high));
  }
  const uint32_t sum = Crc32c(checksum_seed_, copy.data(), size);
  Require(record_.checksum == uint16_t(sum), kHere.At());
  Require(!whole_checksum || record_.checksum_high == sum >> 16, kHere.At());
}

FileTypeCode ExtfsInode::GetFileType() const {
  const FileTypeCode type = PosixFileType(record_.mode);
  Require(type != kPlainFile || (record_.mode & 0xF000) == 0x8000, kHere.At());
  return type;
}

uint64_t ExtfsInode::GetSize() const {
  if (GetFileType() != kPlainFile) return record_.size;
  return uint64_t(record_.size_high) << 32 | record_.size;
}

uint64_t ExtfsInode::GetBlockCount() const {
  const bool huge_files = driver_.Super().read_only & kHugeFiles;
  uint64_t count = record_.sectors;
  if (huge_files) count += uint64_t(record_.sectors_high) << 32;
  if (record_.flags & kCountsBlocks) {
    Require(huge_files, kHere.At());
  } else {
    const uint32_t per_block = driver_.BytesPerBlock() / 512;
    Require(count % per_block == 0, kHere.At());
    count /= per_block;
  }
  Require(count < driver_.BlocksCount(), kHere.At());
  return count;
}

// A block of extended attributes is counted too.
bool ExtfsInode::HasDataBlocks() const {
  const bool has_attributes =
      record_.attribute_block != 0 || (driver_.Is64Bit() && record_.attribute_block_high != 0);
  return GetBlockCount() > has_attributes;
}

uint64_t ExtfsInode::GetSizeOnDisk() const {
  return GetBlockCount() * driver_.BytesPerBlock();
}

uint64_t ExtfsInode::GetStartSector() const {
  if (!HasDataBlocks()) return 0;
  return driver_.GetLocationProcessor(record_.flags).GetFirstBlock(*this) *
         driver_.DiskBlocksPerBlock();
}

uint32_t ExtfsInode::GetLinkCount() const {
  if (record_.links != 1 || GetFileType() != kDirectory) return record_.links;
  Require(driver_.Super().read_only & kManyLinks, kHere.At());
  return kMostLinks;
}

// Numbers that fit into a byte each stand in the first word, others in the second.
uint32_t ExtfsInode::GetDeviceMajor() const {
  const FileTypeCode type = GetFileType();
  if (type != kCharacterDevice && type != kBlockDevice) return 0;
  const uint32_t small = record_.block_area[0];
  return small ? small >> 8 & 0xFF : record_.block_area[1] >> 8 & 0xFFF;
}

uint32_t ExtfsInode::GetDeviceMinor() const {
  const FileTypeCode type = GetFileType();
  if (type != kCharacterDevice && type != kBlockDevice) return 0;
  const uint32_t small = record_.block_area[0];
  const uint32_t large = record_.block_area[1];
  return small ? small & 0xFF : (large >> 12 & 0xFFF00) | (large & 0xFF);
}

// A target always leaves room for a terminator where it lies.
std::string ExtfsInode::GetSymbolicLinkTarget() {
  const uint32_t size = record_.size;
  const uint32_t room =
      HasDataBlocks() ? driver_.BytesPerBlock() : uint32_t(sizeof(record_.block_area));
  Require(size != 0 && size <= room, kHere.At());
  const uint32_t length = std::min(size, room - 1);
  if (!HasDataBlocks()) return {reinterpret_cast<const char*>(record_.block_area), length};
  const auto block = GetBlock(0);
  return {reinterpret_cast<const char*>(block.Data()), length};
}

int64_t ExtfsInode::GetModificationTime() const {
  return ExtTimeToMs(record_.modification_time, record_.modification_time_extra);
}

int64_t ExtfsInode::GetChangeTime() const {
  return ExtTimeToMs(record_.change_time, record_.change_time_extra);
}

int64_t ExtfsInode::GetAccessTime() const {
  return ExtTimeToMs(record_.access_time, record_.access_time_extra);
}

int64_t ExtfsInode::GetCreationTime() const {
  return ExtTimeToMs(record_.creation_time, record_.creation_time_extra);
}

BlockRun ExtfsInode::Lookup(uint64_t block) {
  return driver_.GetLocationProcessor(record_.flags).Lookup(*this, block);
}

FileSystemBufferHolder::BufferRef ExtfsInode::GetBlock(uint64_t block) {
  return driver_.GetBlockBuffer(Lookup(block).block);
}

InodeRef ExtfsInodeCache::Open(uint64_t index) {
  auto known = inodes_.find(index);
  if (known == inodes_.end()) {
    Trim();
    known = inodes_.emplace(index, std::make_unique<ExtfsInode>(driver_, index)).first;
  }
  known->second->MoveToFront(recent_);
  return known->second.get();
}

void ExtfsInodeCache::Trim() {
  auto next = recent_.end();
  while (inodes_.size() >= kMostIdleInodes && next != recent_.begin()) {
    const ExtfsInode& inode = *--next;
    if (inode.References()) continue;
    ++next;
    inodes_.erase(inode.Index());
  }
}

}  // namespace extfs
