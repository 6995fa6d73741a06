#include "core/file/filesys/extfs/inode.h"

#include <algorithm>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/extfs/write_order.h"
#include "core/file/filesys/framework/errors.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/inode"};

constexpr size_t kMostIdleInodes = 32;

}  // namespace

ExtfsInode::ExtfsInode(ExtfsDriver& driver, uint64_t index)
    : InodeFields(driver), index_(uint32_t(index)), path_(driver) {
  uint32_t offset;
  const auto table = driver.GetInodeData(index, offset);
  std::copy_n(table.Data() + offset, driver.InodeSize(), bytes_.data());
  if (driver.HasMetadataChecksums()) {
    checksum_seed_ = driver.InodeChecksumSeed(index_, Record().generation);
    std::vector<uint8_t> summed = bytes_;
    SetChecksum(summed);
    Require(summed == bytes_, kHere.At());
  }
  if (Record().links == 0) throw Common::Error(kHere.At(), Common::kOpenFailed);
  const uint16_t old_names = CountOldNames();
  Require(Record().links > old_names, kHere.At());
  reinterpret_cast<InodeRecord&>(bytes_[0]).links -= old_names;
}

// A directory's links aren't its names.
uint16_t ExtfsInode::CountOldNames() const {
  return GetFileType() == kDirectory ? 0 : driver_.Inodes().CountOldNames(index_);
}

// The sum covers the whole record, with its own fields as zeros. Without room for the high half the
// bytes there mean something else, and only the low half is kept.
void ExtfsInode::SetChecksum(std::vector<uint8_t>& bytes) const {
  auto& record = reinterpret_cast<InodeRecord&>(bytes[0]);
  const bool has_high = HasRoom(Record().checksum_high);
  record.checksum = 0;
  if (has_high) record.checksum_high = 0;
  const uint32_t sum = Crc32c(checksum_seed_, bytes.data(), driver_.InodeSize());
  record.checksum = uint16_t(sum);
  if (has_high) record.checksum_high = uint16_t(sum >> 16);
}

void ExtfsInode::WriteBack() {
  if (!changed_) return;
  uint32_t offset;
  auto table = driver_.GetInodeData(index_, offset);
  std::vector<uint8_t> stored = bytes_;
  reinterpret_cast<InodeRecord&>(stored[0]).links += CountOldNames();
  if (driver_.HasMetadataChecksums()) SetChecksum(stored);
  const WriteOrder order = Record().links ? kWriteInodes : kWriteDeletedInodes;
  std::copy_n(stored.data(), driver_.InodeSize(), table.Change(order) + offset);
  changed_ = false;
}

void ExtfsInode::Release() {
  if (--references_ == 0 && Record().links == 0) driver_.Inodes().Drop(*this);
}

InodeLocationProcessor& ExtfsInode::Map() const {
  return driver_.GetLocationProcessor(Record().flags);
}

FileSystemBufferHolder::BufferRef ExtfsInode::GetBlock(uint64_t block) {
  return driver_.GetBlockBuffer(Lookup(block).block);
}

// A target always leaves room for a terminator where it lies.
std::string ExtfsInode::GetSymbolicLinkTarget() {
  const uint32_t size = Record().size;
  const uint32_t room =
      HasDataBlocks() ? driver_.BytesPerBlock() : uint32_t(sizeof(InodeRecord::block_area));
  Require(size != 0 && size <= room, kHere.At());
  const uint32_t length = std::min(size, room - 1);
  if (!HasDataBlocks()) return {reinterpret_cast<const char*>(Record().block_area), length};
  const auto block = GetBlock(0);
  return {reinterpret_cast<const char*>(block.Data()), length};
}

InodeRef ExtfsInodeCache::Open(uint64_t index) {
  auto known = inodes_.find(index);
  if (known == inodes_.end()) {
    // A damaged directory can name it still.
    if (driver_.IsFreedLater(kFreedInodes, index)) {
      throw Common::Error(kHere.At(), Common::kOpenFailed);
    }
    Trim();
    known = inodes_.emplace(index, std::make_unique<ExtfsInode>(driver_, index)).first;
  }
  known->second->MoveToFront(recent_);
  return known->second.get();
}

InodeRef ExtfsInodeCache::Create(uint64_t index, const InodeFields& parent, const NewInode& what) {
  Require(!inodes_.contains(index), kHere.At());  // the bitmap called the number free
  Trim();
  auto inode = std::make_unique<ExtfsInode>(driver_, index, parent, what);
  inode->MoveToFront(recent_);
  return (inodes_[index] = std::move(inode)).get();
}

void ExtfsInodeCache::WriteBackAll() {
  Common::FirstFailure failure;
  for (const auto& [index, inode] : inodes_) failure.Try([&] { inode->WriteBack(); });
  failure.Raise();
}

uint16_t ExtfsInodeCache::CountOldNames(uint32_t index) const {
  const auto known = old_names_.find(index);
  return known == old_names_.end() ? 0 : known->second;
}

void ExtfsInodeCache::AddOldName(uint32_t index) {
  constexpr uint16_t kMost = 500;  // a record with all links has room for so many
  uint16_t& count = old_names_[index];
  count = std::min<uint16_t>(count + 1, kMost);
}

// Each inode is done by itself: where one can't be read, the table goes on counting its old names.
void ExtfsInodeCache::ForgetOldNames() {
  while (!old_names_.empty()) {
    const uint32_t index = old_names_.begin()->first;
    Open(index)->Change();
    old_names_.erase(index);
  }
}

void ExtfsInodeCache::Trim() {
  auto next = recent_.end();
  while (inodes_.size() >= kMostIdleInodes && next != recent_.begin()) {
    ExtfsInode& inode = *--next;
    if (inode.References()) continue;
    try {
      inode.WriteBack();
    } catch (...) {
      continue;  // the next flush tries again, and tells
    }
    ++next;
    inodes_.erase(inode.Index());
  }
}

}  // namespace extfs
