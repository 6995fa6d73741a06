#include "core/file/filesys/xfs/iterator.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/xfs/file.h"
#include "core/file/identifier.h"

namespace {

using namespace xfs;

constexpr Common::SourceFile kHere{"core/file/filesys/xfs/iterator"};

}  // namespace

void XFSDriver::StatIterator::SetCurrent(std::u16string name, uint64_t inode, uint8_t type) {
  Require(inode != 0, kHere.At());
  name_ = std::move(name);
  target_.clear();
  inode_number_ = inode;
  type_ = type;
}

void XFSDriver::StatIterator::SetCurrent(std::string_view name, uint64_t inode, uint8_t type) {
  Require(!name.empty() && name.find_first_of(std::string_view("/\0", 2)) == name.npos, kHere.At());
  std::u16string text;
  Common::Utf8ToUtf16(text, name.data(), uint32_t(name.size()));
  SetCurrent(std::move(text), inode, type);
}

const XFSDriver::InodeRef& XFSDriver::StatIterator::LoadInode() {
  if (!inode_ || inode_->Number() != inode_number_) inode_ = new Inode(driver_, inode_number_);
  return inode_;
}

FilePtr XFSDriver::StatIterator::OpenFile() {
  if (LoadInode()->FileType() != kPlainFile) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return driver_.OpenFile(inode_);
}

std::unique_ptr<file_identifier> XFSDriver::StatIterator::GetIdentifier() {
  const boost::endian::little_uint64_t number(inode_number_);
  return std::make_unique<the_identifier>(name_.c_str(), &number, sizeof(number));
}

uint32_t XFSDriver::StatIterator::FileType() {
  constexpr FileTypeCode kTypes[] = {kPlainFile, kDirectory, kCharacterDevice, kBlockDevice,
                                     kFifo,      kSocket,    kSymbolicLink};
  const bool loaded = inode_ && inode_->Number() == inode_number_;
  if (!loaded && type_ >= 1 && type_ <= std::size(kTypes)) return kTypes[type_ - 1];
  return LoadInode()->FileType();
}

int64_t XFSDriver::StatIterator::CreationTime() {
  return driver_.IsVersion5() ? LoadInode()->CreationTime() : 0;
}

// Where the data begin, or the first node of the tree that leads to them.
uint64_t XFSDriver::StatIterator::StartSector() {
  const Inode::Fork& fork = LoadInode()->Data();
  if (fork.format == ForkFormat::kExtents && fork.extents != 0) {
    return driver_.BlockToSector(reinterpret_cast<const ExtentRecord*>(fork.data)->Block(), 1);
  }
  if (fork.format != ForkFormat::kTree) return 0;
  const uint32_t room = (fork.size - uint32_t(sizeof(TreeRoot))) / 16;
  const uint8_t* children = fork.data + sizeof(TreeRoot) + room * sizeof(big_uint64_t);
  return driver_.BlockToSector(*reinterpret_cast<const big_uint64_t*>(children), 1);
}

const char16_t* XFSDriver::StatIterator::SymbolicLinkTarget() {
  if (!target_.empty()) return target_.c_str();
  if (LoadInode()->FileType() != kSymbolicLink) return nullptr;
  Require(Record().size <= kLongestTarget, kHere.At());
  const uint32_t size = uint32_t(Record().size);
  const Inode::Fork& fork = inode_->Data();
  const std::string stored = fork.format == ForkFormat::kLocal
                                 ? std::string(reinterpret_cast<const char*>(fork.data), size)
                                 : ReadRemoteTarget(size);
  Common::Utf8ToUtf16(target_, stored.data(), size);
  return target_.c_str();
}

// On version 5 each run of adjacent blocks begins with a header, whatever its length.
std::string XFSDriver::StatIterator::ReadRemoteTarget(uint32_t size) {
  const ExtentLocator locator(driver_, inode_, inode_->Data());
  const uint32_t block_size = driver_.BytesPerBlock();
  const uint32_t header_size = driver_.IsVersion5() ? sizeof(RemoteHeader) : 0;
  const uint32_t payload = block_size - header_size;
  const uint64_t block_count = (size + payload - 1) / payload;
  std::string target;
  for (uint64_t next = 0; target.size() < size;) {
    ExtentLocator::Piece piece;
    Require(locator.Find(next, block_count, piece) && piece.file_block == next, kHere.At());
    next = piece.End();

    const uint64_t disk_block = driver_.BlockToSector(piece.block, piece.count);
    std::string run;
    for (uint64_t i = 0; i < piece.count; ++i) {
      const BufferRef block = driver_.ReadBlock(piece.block + i);
      run.append(reinterpret_cast<const char*>(block.Data()), block_size);
    }
    const size_t length = std::min(run.size() - header_size, size - target.size());
    if (header_size) {
      const auto& header = *reinterpret_cast<const RemoteHeader*>(run.data());
      Require(header.magic == kLinkMagic && header.offset == target.size() &&
                  header.length == length &&
                  driver_.IsIdentified(run.data(), uint32_t(run.size()), disk_block,
                                       inode_->Number(), kRemoteIdentity),
              kHere.At());
    }
    target.append(run, header_size, length);
  }
  return target;
}

XFSDriver::LocalIterator::LocalIterator(XFSDriver& driver, const InodeRef& directory)
    : StatIterator(driver), directory_(directory) {
  const auto& header = *reinterpret_cast<const ShortDirectory*>(directory->Data().data);
  const size_t size = directory->Record().size;  // the inode saw to it that the fork has so much
  Require(size >= sizeof(header), kHere.At());
  entries_left_ = header.count;
  number_size_ = header.long_numbers ? 8 : 4;
  const size_t header_size = sizeof(header) + number_size_;
  Require(size >= header_size, kHere.At());
  rest_ = {directory->Data().data + header_size, size - header_size};
}

bool XFSDriver::LocalIterator::Next() {
  if (entries_left_ == 0) return false;
  constexpr size_t kBeforeName = 3;
  const bool has_type = driver_.HasFileTypes();
  Require(rest_.size() > kBeforeName, kHere.At());
  const uint8_t name_length = rest_[0];
  const size_t behind_name = kBeforeName + name_length;
  const size_t length = behind_name + has_type + number_size_;
  Require(length <= rest_.size(), kHere.At());

  uint64_t inode = 0;
  for (const uint8_t byte : rest_.subspan(behind_name + has_type, number_size_)) {
    inode = inode << 8 | byte;
  }
  const auto* name = reinterpret_cast<const char*>(&rest_[kBeforeName]);
  SetCurrent(std::string_view(name, name_length), inode, has_type ? rest_[behind_name] : 0);
  rest_ = rest_.subspan(length);
  --entries_left_;
  return true;
}

XFSDriver::BlockIterator::BlockIterator(XFSDriver& driver, const InodeRef& directory)
    : StatIterator(driver),
      locator_(driver, directory, directory->Data()),
      block_(driver.BytesPerBlock() * driver.BlocksPerDirectoryBlock()) {}

bool XFSDriver::BlockIterator::Next() {
  const bool has_type = driver_.HasFileTypes();
  while (position_ < end_ || ReadNextBlock()) {
    const uint32_t left = end_ - position_;
    const uint8_t* data = &block_[position_];
    Require(left >= 8, kHere.At());
    const auto& span = *reinterpret_cast<const FreeSpan*>(data);
    if (span.mark == kFreeSpan) {
      Require(span.length != 0 && span.length % 8 == 0 && span.length <= left, kHere.At());
      position_ += span.length;
      continue;
    }

    Require(left >= 16, kHere.At());
    const auto& entry = *reinterpret_cast<const DirectoryEntry*>(data);
    const uint32_t behind_name = sizeof(entry) + entry.name_length;
    const uint32_t length = (behind_name + has_type + 2 + 7) / 8 * 8;  // with a tag of 2 bytes
    Require(length <= left, kHere.At());
    position_ += length;
    const std::string_view name(reinterpret_cast<const char*>(&entry + 1), entry.name_length);
    if (name == "." || name == "..") continue;
    SetCurrent(name, entry.inode, has_type ? data[behind_name] : 0);
    return true;
  }
  return false;
}

// Skips the holes that a directory has where blocks became empty.
bool XFSDriver::BlockIterator::ReadNextBlock() {
  const uint32_t count = driver_.BlocksPerDirectoryBlock();
  const uint32_t block_size = driver_.BytesPerBlock();
  const uint64_t end = kDirectoryDataEnd / block_size;
  ExtentLocator::Piece piece;
  if (next_block_ >= end || !locator_.Find(next_block_, end, piece)) {
    // The first block is never given back.
    Require(next_block_ != 0 || locator_.Owner().Data().extents == 0, kHere.At());
    next_block_ = end;
    return false;
  }
  Require(piece.file_block % count == 0, kHere.At());
  next_block_ = piece.file_block + count;

  const uint64_t disk_block = driver_.BlockToSector(piece.block, 1);
  for (uint32_t i = 0; i < count; ++i) {
    const uint64_t wanted = next_block_ - count + i;
    if (wanted >= piece.End()) {
      Require(locator_.Find(wanted, next_block_, piece) && piece.file_block == wanted, kHere.At());
    }
    const BufferRef block = driver_.ReadBlock(piece.block + (wanted - piece.file_block));
    memcpy(&block_[i * block_size], block.Data(), block_size);
  }
  CheckHeader(disk_block);
  return true;
}

void XFSDriver::BlockIterator::CheckHeader(uint64_t disk_block) {
  const bool version5 = driver_.IsVersion5();
  const uint32_t size = uint32_t(block_.size());
  const uint32_t magic = *reinterpret_cast<const big_uint32_t*>(block_.data());
  const bool is_single = magic == (version5 ? kSingleBlock5 : kSingleBlock4);
  Require(is_single || magic == (version5 ? kDataBlock5 : kDataBlock4), kHere.At());
  Require(!version5 || driver_.IsIdentified(block_.data(), size, disk_block,
                                            locator_.Owner().Number(), kDirectoryIdentity),
          kHere.At());
  position_ = version5 ? kDirectoryHeader5 : kDirectoryHeader4;
  end_ = size;
  if (!is_single) return;
  ExtentLocator::Piece other;
  Require(next_block_ == driver_.BlocksPerDirectoryBlock() &&
              !locator_.Find(next_block_, kDirectoryDataEnd / driver_.BytesPerBlock(), other),
          kHere.At());
  end_ -= sizeof(DirectoryTail);
  const auto& tail = *reinterpret_cast<const DirectoryTail*>(&block_[end_]);
  const uint64_t hashes = uint64_t(tail.count) * 8;
  Require(hashes <= end_ - position_, kHere.At());
  end_ -= uint32_t(hashes);
}
