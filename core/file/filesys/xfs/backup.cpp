/*
 * Saves an inode as a row of pieces, one for each call of Read. `kind`, `size` and `alignment`
 * describe the piece that comes next, and each Read fills the buffer and then sets them anew
 * through Expect, so the object is a state machine driven by its caller. The order is attributes,
 * POSIX data, extended attributes if there are some, times, and flags if they aren't zero.
 * FileBackupper puts the file's contents between the first two, as headers that alternate with
 * runs of blocks.
 */
#include "core/file/filesys/xfs/backup.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "core/common/file_errors.h"

namespace {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

constexpr Common::SourceFile kHere{"core/file/filesys/xfs/backup"};

constexpr uint32_t kPieceSize = 256 << 10;

void AppendHeader(std::string& text, uint32_t id, uint32_t attributes, uint64_t size) {
  Append(text, WinStreamHeader{little_uint32_t(id), little_uint32_t(attributes),
                               little_uint64_t(size), little_uint32_t(0)});
}

// Opens a run, whose bytes follow in later pieces. The size counts the 8 bytes of the offset too:
// a run of 4096 bytes is announced as 4104.
void AppendRun(std::string& text, uint64_t offset, uint64_t length) {
  AppendHeader(text, kSparseBlock, kSparseStream, sizeof(offset) + length);
  Append(text, little_uint64_t(offset));
}

}  // namespace

XFSDriver::Backupper::Backupper(XFSDriver& driver, const InodeRef& inode)
    : inode_(inode), entry_(driver, inode), attributes_(XAttrBackupper::Create(driver, inode)) {
  Expect(kAttributesPiece, sizeof(uint32_t));
}

void XFSDriver::Backupper::Expect(BackupPieceKind next, uint32_t bytes, uint32_t boundary) {
  kind = next;
  size = bytes;
  alignment = boundary;
}

// The next piece is a PosixRecord, with room for the longest target.
void XFSDriver::Backupper::ExpectPosix() {
  const uint64_t units = inode_->FileType() == kSymbolicLink ? uint64_t(inode_->Record().size) : 0;
  Require(units <= StatIterator::kLongestTarget, kHere.At());
  // 28 is the fixed part of 20 bytes and two device numbers of 4. A link needs only 4 besides its
  // target, for length and closing zero, so the room is enough: a target of 10 units gets 48 bytes
  // and uses 44.
  Expect(kPosixPiece, uint32_t(28 + units * sizeof(char16_t)));
}

uint32_t XFSDriver::Backupper::Read(void* buffer, uint32_t) {
  std::string piece;
  switch (kind) {
    case kAttributesPiece:
      Append(piece, little_uint32_t(inode_->FileType() == kDirectory ? kSavedDirectory : 0));
      ExpectPosix();
      break;
    case kPosixPiece:
      piece = DescribePosix();
      // Fetches the first attribute ahead, because its existence decides which piece comes next.
      // ReadExtendedAttributes relies on finding it in `next_attribute_`.
      if (attributes_ && attributes_->Next(next_attribute_)) {
        Expect(kExtendedAttributesPiece, kPieceSize);
      } else {
        ExpectTimes();
      }
      break;
    case kExtendedAttributesPiece:
      return ReadExtendedAttributes(static_cast<char*>(buffer));
    case kFileTimesPiece:
      Append(piece, FileTimes{little_uint64_t(uint64_t(entry_.ModificationTime())),
                              little_uint64_t(uint64_t(entry_.CreationTime()))});
      if (inode_->LinuxFlags()) {
        Expect(kInodeFlagsPiece, sizeof(uint32_t));
      } else {
        Expect(kNoMorePieces, 0);
      }
      break;
    case kInodeFlagsPiece:
      Append(piece, little_uint32_t(inode_->LinuxFlags()));
      Expect(kNoMorePieces, 0);
      break;
  }
  // With no more pieces no case applies, so nothing is copied and the caller gets 0.
  memcpy(buffer, piece.data(), piece.size());
  return uint32_t(piece.size());
}

std::string XFSDriver::Backupper::DescribePosix() {
  const uint32_t type = entry_.FileType();
  std::string record;
  Append(record,
         PosixRecord{little_uint32_t(0), little_uint32_t(type), little_uint32_t(entry_.OwnerID()),
                     little_uint32_t(entry_.GroupID()), little_uint32_t(entry_.UnixPermissions())});
  if (type == kCharacterDevice || type == kBlockDevice) {
    Append(record, little_uint32_t(entry_.DeviceMajor()));
    Append(record, little_uint32_t(entry_.DeviceMinor()));
  } else if (type == kSymbolicLink) {
    const std::u16string_view target = entry_.SymbolicLinkTarget();
    // The length leaves out the zero unit that follows the target.
    Append(record, little_uint16_t(uint16_t(target.size())));
    for (const char16_t unit : target) Append(record, little_uint16_t(unit));
    Append(record, little_uint16_t(0));
  }
  // The length is known only now. The pointer is taken afresh because appending may have moved the
  // text.
  reinterpret_cast<PosixRecord*>(record.data())->length = uint32_t(record.size());
  return record;
}

// Packs whole records into the piece. One that doesn't fit stays in `next_attribute_`, and as
// `kind` is unchanged, the next Read starts with it.
uint32_t XFSDriver::Backupper::ReadExtendedAttributes(char* buffer) {
  // A record must fit into an empty piece; otherwise the loop would return 0 bytes and never get
  // on.
  static_assert(XAttrBackupper::kLongestRecord <= kPieceSize);
  uint32_t done = 0;
  while (next_attribute_.size() <= kPieceSize - done) {
    done += uint32_t(next_attribute_.copy(buffer + done, next_attribute_.size()));
    if (attributes_->Next(next_attribute_)) continue;
    ExpectTimes();
    break;
  }
  return done;
}

XFSDriver::FileBackupper::FileBackupper(XFSDriver& driver, const InodeRef& inode)
    : Backupper(driver, inode),
      driver_(driver),
      locator_(driver, inode, inode->Data()),
      end_((inode->Record().size + driver.BytesPerBlock() - 1) / driver.BytesPerBlock()) {}

uint32_t XFSDriver::FileBackupper::Read(void* buffer, uint32_t argument) {
  if (kind != kWinStreamsPiece) {
    // Noted beforehand, as the base class moves `kind` on. ExpectRun then replaces the POSIX piece
    // that it announced, which is announced again behind the contents.
    const bool contents_follow = kind == kAttributesPiece;
    const uint32_t done = Backupper::Read(buffer, argument);
    if (contents_follow) ExpectRun();
    return done;
  }
  // Blocks left in the run mean that its header is already out.
  if (position_ < run_end_) return ReadRun(static_cast<uint8_t*>(buffer));
  const std::string header = BeginRun();
  memcpy(buffer, header.data(), header.size());
  return uint32_t(header.size());
}

// The next piece is a header, at most the opening of a sparse stream and its first run.
void XFSDriver::FileBackupper::ExpectRun() {
  Expect(kWinStreamsPiece, 2 * sizeof(WinStreamHeader) + sizeof(uint64_t));
}

// Holes at the end become an empty run there, which keeps the file's length.
std::string XFSDriver::FileBackupper::BeginRun() {
  const uint64_t file_size = inode_->Record().size;
  const uint64_t block_size = driver_.BytesPerBlock();
  ExtentLocator::Piece piece;
  // Finds the next blocks in use, which skips a hole. The loop below then joins pieces that touch
  // in the file, even if they lie apart on the disk.
  const bool found = position_ < end_ && locator_.Find(position_, end_, piece);
  position_ = run_end_ = found ? piece.file_block : end_;
  while (run_end_ < end_ && locator_.Find(run_end_, end_, piece) && piece.file_block == run_end_) {
    run_end_ = piece.End();
  }

  std::string header;
  // Without holes, the file is one plain stream; an empty file comes here too, with a size of 0.
  if (!begun_ && position_ == 0 && run_end_ == end_) {
    AppendHeader(header, kPlainData, 0, file_size);
  } else {
    if (!begun_) AppendHeader(header, kPlainData, kSparseStream, 0);
    // Take 10000 bytes in blocks of 4096 with a hole at block 1. The first run has offset 0 and
    // length 4096, the second offset 8192 and length 10000 - 8192 = 1808.
    const uint64_t offset = std::min(file_size, position_ * block_size);
    AppendRun(header, offset, std::min(file_size, run_end_ * block_size) - offset);
  }
  begun_ = true;
  if (position_ < run_end_) {
    Expect(kWinStreamsPiece,
           uint32_t(std::min((run_end_ - position_) * block_size, uint64_t(kPieceSize))),
           driver_.BlockSize());
  } else {
    ExpectPosix();
  }
  return header;
}

// Whole blocks come straight from the disk; what lies behind the file's end is cut off.
uint32_t XFSDriver::FileBackupper::ReadRun(uint8_t* buffer) {
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint32_t per_block = driver_.DiskBlocksPerBlock();
  const uint64_t start = position_;
  // `size` is a multiple of the block size, as BeginRun or the last ReadRun set it.
  const uint64_t piece_end = start + size / block_size;
  while (position_ < piece_end) {
    ExtentLocator::Piece piece;
    Require(locator_.Find(position_, piece_end, piece) && piece.file_block == position_,
            kHere.At());
    driver_.ReadNoCache(buffer + (position_ - start) * block_size,
                        driver_.BlockToSector(piece.block, piece.count), piece.count * per_block,
                        per_block, 0);
    position_ = piece.End();
  }
  // The buffer holds whole blocks, but only the file's bytes count: for the last block of 10000
  // bytes, 10000 - 8192 = 1808.
  const uint64_t done =
      std::min<uint64_t>(inode_->Record().size, position_ * block_size) - start * block_size;

  // Tested before the run's end, since both may coincide. ExpectRun would then add an empty run
  // behind a complete file.
  if (position_ == end_) {
    ExpectPosix();
  } else if (position_ == run_end_) {
    ExpectRun();
  } else {
    // Only the size changes; kind and alignment still hold from BeginRun.
    size = uint32_t(std::min((run_end_ - position_) * block_size, uint64_t(kPieceSize)));
  }
  return uint32_t(done);
}
