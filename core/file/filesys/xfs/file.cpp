#include "core/file/filesys/xfs/file.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/file/filesys/xfs/backup.h"
#include "core/file/ioctl_values.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/xfs/file"};

constexpr uint64_t kHole = UINT64_MAX;

}  // namespace

XFSDriver::File::File(XFSDriver& driver, const InodeRef& inode)
    : driver_(driver), inode_(inode), locator_(driver, inode, inode->Data()) {
  if (inode->Record().flags & xfs::kRealTime) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
}

XFSDriver::File::~File() {
  driver_.ForgetFile(inode_->Number());
}

void XFSDriver::File::Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  const uint64_t size = Size();
  if (offset >= size || count == 0) return;
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t end = offset + std::min<uint64_t>(count, size - offset);
  const uint64_t end_block = (end - 1) / block_size + 1;
  auto* to = static_cast<uint8_t*>(buffer);
  for (uint64_t position = offset; position < end; position = offset + *done) {
    ExtentLocator::Piece piece;
    const bool found = locator_.Find(position / block_size, end_block, piece);
    const uint64_t start = found ? std::max(position, piece.file_block * block_size) : end;
    memset(to + *done, 0, start - position);
    *done += uint32_t(start - position);
    if (!found) return;
    const uint64_t first_byte =
        driver_.BlockToSector(piece.block, piece.count) * driver_.BlockSize();
    driver_.ReadBytes(to + *done, first_byte + (start - piece.file_block * block_size),
                      std::min(end, piece.End() * block_size) - start, driver_.DiskBlocksPerBlock(),
                      0, done);
  }
}

void XFSDriver::File::GetPhysLocation(uint64_t offset, uint64_t* first_block,
                                      uint64_t* block_count) {
  const uint64_t size = Size();
  if (offset >= size || offset % driver_.BlockSize() != 0) {
    throw Common::Error(kHere.At(), Common::kEndOfFile);
  }
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t skipped = offset % block_size / driver_.BlockSize();
  const uint64_t first = offset / block_size;
  const uint64_t end = (size - 1) / block_size + 1;
  ExtentLocator::Piece piece;
  const bool found = locator_.Find(first, end, piece);
  uint64_t count;
  if (found && piece.file_block == first) {
    *first_block = driver_.BlockToSector(piece.block, piece.count) + skipped;
    count = piece.count;
  } else {
    *first_block = kHole;
    count = (found ? piece.file_block : end) - first;
  }
  *block_count = count * driver_.DiskBlocksPerBlock() - skipped;
}

std::unique_ptr<uint8_t[]> XFSDriver::File::GetAllocationMap(uint64_t offset, uint64_t length) {
  struct Range {
    uint64_t offset;
    uint64_t length;
  };
  std::vector<Range> ranges;
  const uint64_t size = Size();
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t end = offset < size ? offset + std::min(length, size - offset) : 0;
  ExtentLocator::Piece piece;
  for (uint64_t position = offset; position < end; position = piece.End() * block_size) {
    if (!locator_.Find(position / block_size, (end - 1) / block_size + 1, piece)) break;
    const uint64_t start = std::max(position, piece.file_block * block_size);
    const uint64_t bytes = std::min(end, piece.End() * block_size) - start;
    if (!ranges.empty() && ranges.back().offset + ranges.back().length == start) {
      ranges.back().length += bytes;
    } else {
      ranges.push_back({start, bytes});
    }
  }

  const uint32_t count = uint32_t(ranges.size());
  auto map = std::make_unique<uint8_t[]>(sizeof(uint64_t) + count * sizeof(Range));
  memcpy(map.get(), &count, sizeof(count));
  if (count) memcpy(map.get() + sizeof(uint64_t), ranges.data(), count * sizeof(Range));
  return map;
}

void XFSDriver::File::IOCTL(ioctl_request* request) {
  if (request->code != RequestCode("GUFL")) return FileObject::IOCTL(request);
  static_cast<ValueRequest&>(*request).value = inode_->LinuxFlags();
}

std::unique_ptr<FileSystemDriver::BackupObject> XFSDriver::File::Backup(uint32_t options) {
  if (options & kWithoutData) return std::make_unique<Backupper>(driver_, inode_);
  return std::make_unique<FileBackupper>(driver_, inode_);
}
