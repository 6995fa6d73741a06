#include "core/file/filesys/extfs/backup.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/extfs/attributes.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/backup"};

using boost::endian::little_uint64_t;

// The kinds of streams, in their order.
enum StreamKind : uint32_t {
  kEnd = 0,
  kAttributes = 1,
  kPosix = 6,
  kExtendedAttributes = 7,
  kData = 2,
  kTimes = 5,
  kFlags = 8,
};

constexpr uint32_t kWithoutData = 0x4;  // an option
constexpr uint32_t kPieceSize = 256 << 10;

// Stands before the data of a file without holes, or of each piece between them.
struct StreamHeader {
  little_uint32_t id;
  little_uint32_t attributes;
  little_uint64_t size;  // of what follows the header
  little_uint32_t name_size;
  little_uint64_t offset;  // for a piece only
};
static_assert(sizeof(StreamHeader) == 28);

constexpr uint32_t kWholeHeaderSize = offsetof(StreamHeader, offset);
constexpr uint32_t kWholeData = 1;
constexpr uint32_t kSparseBlock = 9;
constexpr uint32_t kSparse = 8;

struct PosixRecord {
  little_uint32_t length;  // of all that belongs to it
  little_uint32_t type;
  little_uint32_t owner;
  little_uint32_t group;
  little_uint32_t permissions;
};
static_assert(sizeof(PosixRecord) == 20);

}  // namespace

ExtfsBackupObject::ExtfsBackupObject(ExtfsDriver& driver, const InodeRef& inode, uint32_t options)
    : driver_(driver), inode_(inode), options_(options) {
  NextID();
}

void ExtfsBackupObject::NextID() {
  const auto announce = [&](StreamKind next, uint32_t bytes, uint32_t boundary = 1) {
    kind = next;
    size = bytes;
    alignment = boundary;
  };
  switch (kind) {
    case kEnd:
      return announce(kAttributes, sizeof(uint32_t));
    case kAttributes:
      return announce(kPosix, kPieceSize);
    case kPosix:
      if (HasExtendedAttributes(*inode_)) return announce(kExtendedAttributes, kPieceSize);
      [[fallthrough]];
    case kExtendedAttributes:
      if (inode_->GetFileType() == kPlainFile && inode_->GetSize() && !(options_ & kWithoutData)) {
        return announce(kData, kPieceSize + sizeof(StreamHeader), driver_.BlockSize());
      }
      [[fallthrough]];
    case kData:
      return announce(kTimes, 2 * sizeof(uint64_t));
    case kTimes:
      return announce(kFlags, sizeof(uint32_t));
    default:
      return announce(kEnd, 0);
  }
}

uint32_t ExtfsBackupObject::Read(void* buffer, uint32_t) {
  auto* bytes = static_cast<uint8_t*>(buffer);
  if (kind == kData) return ReadData(bytes);
  std::vector<uint8_t> piece;
  switch (kind) {
    case kAttributes:
      Append(piece, little_uint32_t(inode_->GetFileType() == kDirectory ? 0x10 : 0));
      break;
    case kPosix:
      piece = DescribePosix();
      break;
    case kExtendedAttributes:
      piece = ListAttributes(driver_, *inode_, kPieceSize);
      break;
    case kTimes:
      Append(piece, little_uint64_t(uint64_t(inode_->GetModificationTime())));
      Append(piece, little_uint64_t(uint64_t(inode_->GetCreationTime())));
      break;
    case kFlags:
      Append(piece, inode_->Record().flags);
      break;
    default:
      throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  NextID();
  std::copy(piece.begin(), piece.end(), bytes);
  return uint32_t(piece.size());
}

std::vector<uint8_t> ExtfsBackupObject::DescribePosix() {
  const FileTypeCode type = inode_->GetFileType();
  std::vector<uint8_t> record(sizeof(PosixRecord));
  if (type == kCharacterDevice || type == kBlockDevice) {
    Append(record, little_uint32_t(inode_->GetDeviceMajor()));
    Append(record, little_uint32_t(inode_->GetDeviceMinor()));
  } else if (type == kSymbolicLink) {
    std::u16string target;
    Common::Utf8ToUtf16(target, inode_->GetSymbolicLinkTarget().c_str());
    Append(record, little_uint16_t(uint16_t(target.size())));
    for (const char16_t unit : target) Append(record, little_uint16_t(unit));
    Append(record, little_uint16_t(0));
  }
  auto& header = *reinterpret_cast<PosixRecord*>(record.data());
  header.length = uint32_t(record.size());
  header.type = type;
  header.owner = inode_->GetOwnerId();
  header.group = inode_->GetGroupId();
  header.permissions = inode_->Record().mode & 0xFFF;
  return record;
}

// Where the holes, or the blocks without one, that begin here end.
uint64_t ExtfsBackupObject::FindRun(uint64_t block, uint64_t end, bool holes) {
  while (block < end) {
    const FileRun run = inode_->Lookup(block);
    if ((run.block == kHole) != holes) break;
    block += run.count;
  }
  return std::min(block, end);
}

// Holes at the end become an empty piece there, which keeps the file's length.
uint32_t ExtfsBackupObject::ReadData(uint8_t* buffer) {
  const uint64_t file_size = inode_->GetSize();
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t end = (file_size + block_size - 1) / block_size;
  uint32_t header_size = 0;
  if (next_block_ == run_end_) {
    next_block_ = FindRun(next_block_, end, true);
    run_end_ = FindRun(next_block_, end, false);
    StreamHeader header{};
    if (next_block_ == 0 && run_end_ == end) {
      header_size = kWholeHeaderSize;
      header.id = kWholeData;
      header.size = file_size;
    } else {
      header_size = sizeof(header);
      header.id = kSparseBlock;
      header.attributes = kSparse;
      header.offset = std::min(file_size, next_block_ * block_size);
      header.size =
          std::min(file_size, run_end_ * block_size) - header.offset + sizeof(header.offset);
    }
    memcpy(buffer, &header, header_size);
  }

  uint32_t done = header_size;
  const uint64_t piece_end = std::min(run_end_, next_block_ + kPieceSize / block_size);
  while (next_block_ < piece_end) {
    const FileRun run = inode_->Lookup(next_block_);
    Require(run.block != kHole, kHere.At());
    const uint64_t count = std::min(run.count, piece_end - next_block_);
    const uint64_t length = std::min(count * block_size, file_size - next_block_ * block_size);
    driver_.ReadBlocks(buffer + done, run.block, 0, length);
    next_block_ += count;
    done += uint32_t(length);
  }
  if (next_block_ == end) NextID();
  return done;
}

}  // namespace extfs
