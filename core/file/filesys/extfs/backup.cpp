/*
 * Turns one inode into a series of backup pieces. NextID announces the kind, greatest size and
 * alignment of the coming piece, and Read then fills the caller's buffer, which must hold that
 * many bytes, and moves on to the next. The order is fixed, but extended attributes and data are
 * left out where the inode has none. Data can take many calls of Read: ReadData keeps its place in
 * the file between them and moves on only at the file's end.
 */
#include "core/file/filesys/extfs/backup.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/extfs/attributes.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/framework/backup_records.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/backup"};

using boost::endian::little_uint64_t;

// The upper bound announced for pieces whose true length is known only once they are read.
constexpr uint32_t kPieceSize = 256 << 10;

// Stands before the data of a file without holes, or of each piece between them.
struct StreamHeader : WinStreamHeader {
  little_uint64_t offset;  // for a piece only
};
// ReadData copies the header out as raw bytes, so it must have no padding: 20 bytes of the common
// header and 8 of the offset.
static_assert(sizeof(StreamHeader) == 28);

}  // namespace

ExtfsBackupObject::ExtfsBackupObject(ExtfsDriver& driver, const InodeRef& inode, uint32_t options)
    : driver_(driver), inode_(inode), options_(options) {
  // Announces the first piece, so that its size is known before the first Read.
  NextID();
}

void ExtfsBackupObject::NextID() {
  const auto announce = [&](BackupPieceKind next, uint32_t bytes, uint32_t boundary = 1) {
    kind = next;
    size = bytes;
    alignment = boundary;
  };
  // The switch goes by the piece just finished, and a piece that doesn't apply falls through to
  // the next. kNoMorePieces leads to the first piece as well as ending the series; Read raises an
  // error for that kind, so a finished object doesn't start over.
  switch (kind) {
    case kNoMorePieces:
      return announce(kAttributesPiece, sizeof(uint32_t));
    case kAttributesPiece:
      return announce(kPosixPiece, kPieceSize);
    case kPosixPiece:
      if (HasExtendedAttributes(*inode_)) return announce(kExtendedAttributesPiece, kPieceSize);
      [[fallthrough]];
    case kExtendedAttributesPiece:
      if (inode_->GetFileType() == kPlainFile && inode_->GetSize() && !(options_ & kWithoutData)) {
        // The header comes on top of the data, so up to 262144 + 28 = 262172 bytes can arrive at
        // once.
        return announce(kWinStreamsPiece, kPieceSize + sizeof(StreamHeader), driver_.BlockSize());
      }
      [[fallthrough]];
    case kWinStreamsPiece:
      return announce(kFileTimesPiece, sizeof(FileTimes));
    case kFileTimesPiece:
      return announce(kInodeFlagsPiece, sizeof(uint32_t));
    default:
      return announce(kNoMorePieces, 0);
  }
}

uint32_t ExtfsBackupObject::Read(void* buffer, uint32_t) {
  auto* bytes = static_cast<uint8_t*>(buffer);
  // ReadData calls NextID itself, since one call needn't finish the data.
  if (kind == kWinStreamsPiece) return ReadData(bytes);
  std::vector<uint8_t> piece;
  switch (kind) {
    case kAttributesPiece:
      Append(piece, little_uint32_t(inode_->GetFileType() == kDirectory ? kSavedDirectory : 0));
      break;
    case kPosixPiece:
      piece = DescribePosix();
      break;
    case kExtendedAttributesPiece:
      // The limit equals the announced size, so a longer list raises an error instead of
      // overrunning the buffer.
      piece = ListAttributes(driver_, *inode_, kPieceSize);
      break;
    case kFileTimesPiece:
      Append(piece, FileTimes{little_uint64_t(uint64_t(inode_->GetModificationTime())),
                              little_uint64_t(uint64_t(inode_->GetCreationTime()))});
      break;
    case kInodeFlagsPiece:
      Append(piece, inode_->Record().flags);
      break;
    default:
      throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  // Comes after the piece is built, so an error on the way leaves the same piece announced.
  NextID();
  std::copy(piece.begin(), piece.end(), bytes);
  return uint32_t(piece.size());
}

std::vector<uint8_t> ExtfsBackupObject::DescribePosix() {
  const FileTypeCode type = inode_->GetFileType();
  // Starts with an empty header that is filled in last, when the length is known.
  std::vector<uint8_t> record(sizeof(PosixRecord));
  if (type == kCharacterDevice || type == kBlockDevice) {
    Append(record, little_uint32_t(inode_->GetDeviceMajor()));
    Append(record, little_uint32_t(inode_->GetDeviceMinor()));
  } else if (type == kSymbolicLink) {
    std::u16string target;
    Common::Utf8ToUtf16(target, inode_->GetSymbolicLinkTarget().c_str());
    // The count is in UTF-16 units without the terminator: "a/b" is stored as 3, three units and a
    // 0, together 10 bytes.
    Append(record, little_uint16_t(uint16_t(target.size())));
    for (const char16_t unit : target) Append(record, little_uint16_t(unit));
    Append(record, little_uint16_t(0));
  }
  // Taken only after the last Append, which can move the vector's memory.
  auto& header = *reinterpret_cast<PosixRecord*>(record.data());
  header.length = uint32_t(record.size());
  header.type = type;
  header.owner = inode_->GetOwnerId();
  header.group = inode_->GetGroupId();
  // Drops the bits of the file type, which has its own field: mode 0x81A4 becomes 0x1A4, or 0644
  // in octal.
  header.permissions = inode_->Record().mode & 0xFFF;
  return record;
}

// Finds the end of the holes that begin with this block, or of the blocks without a hole.
uint64_t ExtfsBackupObject::FindRun(uint64_t block, uint64_t end, bool holes) {
  while (block < end) {
    const FileRun run = inode_->Lookup(block);
    if ((run.block == kHole) != holes) break;
    block += run.count;
  }
  // The last run can reach beyond the end asked for.
  return std::min(block, end);
}

// Holes at the end become an empty piece there, which keeps the file's length.
uint32_t ExtfsBackupObject::ReadData(uint8_t* buffer) {
  const uint64_t file_size = inode_->GetSize();
  const uint64_t block_size = driver_.BytesPerBlock();
  // Rounds up: 10000 bytes in blocks of 4096 make 3 blocks.
  const uint64_t end = (file_size + block_size - 1) / block_size;
  uint32_t header_size = 0;
  // The two are equal at the start and after each finished run. Otherwise a long run goes on, and
  // its further pieces have no header.
  if (next_block_ == run_end_) {
    next_block_ = FindRun(next_block_, end, true);
    run_end_ = FindRun(next_block_, end, false);
    StreamHeader header{};
    // One run over the whole file needs no offset, so just the common part of the header is
    // written.
    if (next_block_ == 0 && run_end_ == end) {
      header_size = sizeof(WinStreamHeader);
      header.id = kPlainData;
      header.size = file_size;
    } else {
      header_size = sizeof(header);
      header.id = kSparseBlock;
      header.attributes = kSparseStream;
      // Say a file of 10000 bytes has data only in the first of its 3 blocks. Its first piece has
      // offset 0 and size 4096 + 8, as the size includes the offset field. For the second, both
      // block numbers are 3, so the offset is cut from 12288 to 10000 and the size is 8, with no
      // data behind it.
      header.offset = std::min(file_size, next_block_ * block_size);
      header.size =
          std::min(file_size, run_end_ * block_size) - header.offset + sizeof(header.offset);
    }
    memcpy(buffer, &header, header_size);
  }

  uint32_t done = header_size;
  // With blocks of 4096 bytes, one call reads at most 64 of them.
  const uint64_t piece_end = std::min(run_end_, next_block_ + kPieceSize / block_size);
  while (next_block_ < piece_end) {
    const FileRun run = inode_->Lookup(next_block_);
    Require(run.block != kHole, kHere.At());
    const uint64_t count = std::min(run.count, piece_end - next_block_);
    // The last block is cut at the file's size: of 10000 bytes, the third block gives 1808.
    const uint64_t length = std::min(count * block_size, file_size - next_block_ * block_size);
    driver_.ReadBlockBytes(buffer + done, run.block, 0, length);
    next_block_ += count;
    done += uint32_t(length);
  }
  if (next_block_ == end) NextID();
  return done;
}

}  // namespace extfs
