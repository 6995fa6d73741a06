/*
 * Serves reads, writes and location queries on an open file by walking it run by run: each loop
 * looks up the run at its position, handles as much of it as the request covers, and moves on. A
 * run whose block is kHole reads as zeros, though blocks may already be allocated for it, which
 * `unwritten` then names. In Read and Write, `*done` is both cursor and progress count, so it
 * tells how far the work got when an exception ends it. Writing sets a flag that Flush turns into
 * new times, unless SetTime comes in between.
 */
#include "core/file/filesys/extfs/file.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/common/file_errors.h"
#include "core/file/filesys/extfs/backup.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/file"};

}  // namespace

ExtfsFile::~ExtfsFile() {
  driver_.ForgetFileObject(inode_->Index());
}

void ExtfsFile::Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t size = Size();
  // An offset at or past the end gives 0 bytes and no error, and `size - offset` can't wrap.
  const uint64_t wanted = offset < size ? std::min<uint64_t>(count, size - offset) : 0;
  while (*done < wanted) {
    const uint64_t position = offset + *done;
    const uint64_t in_block = position % block_size;
    const FileRun run = inode_->Lookup(position / block_size);
    const uint64_t length = std::min(wanted - *done, run.count * block_size - in_block);
    uint8_t* to = static_cast<uint8_t*>(buffer) + *done;
    if (run.block == kHole) {
      memset(to, 0, length);
    } else {
      driver_.ReadBlockBytes(to, run.block, in_block, length);
    }
    *done += uint32_t(length);
  }
}

void ExtfsFile::Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  if (count == 0) return;
  // A sum that wraps counts as the largest size, since the small wrapped one could pass the check.
  inode_->CheckSize(offset + count < offset ? UINT64_MAX : offset + count);
  const uint64_t old_size = Size();
  if (offset > old_size) inode_->Truncate(offset);
  try {
    WriteBlocks(buffer, offset, count, done);
  } catch (...) {
    // Once some bytes are stored, the size that WriteBlocks reached stays.
    if (*done == 0) inode_->SetSize(old_size);
    throw;
  }
}

// Blocks that take the place of a hole enter the map when they are filled, and until then nothing
// shows what they held before.
void ExtfsFile::WriteBlocks(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  const uint64_t block_size = driver_.BytesPerBlock();
  while (*done < count) {
    const uint64_t position = offset + *done;
    const uint64_t block = position / block_size;
    const uint64_t in_block = position % block_size;
    const FileRun run = inode_->Lookup(block);
    uint64_t length = std::min<uint64_t>(count - *done, run.count * block_size - in_block);
    // Counts the blocks touched, partly or fully: with blocks of 4096, 200 bytes from byte 4000
    // give 4199 / 4096 + 1 = 2.
    const uint64_t blocks = (in_block + length - 1) / block_size + 1;
    const uint8_t* from = static_cast<const uint8_t*>(buffer) + *done;
    if (run.block != kHole) {
      // The last argument counts the file's bytes from this block on: size 10000 and block 1 of
      // 4096 give 5904. The max stops it from wrapping when the file ends before the block.
      const uint64_t start = block * block_size;
      driver_.WriteBlockBytes(from, run.block, in_block, length, std::max(Size(), start) - start);
    } else if (run.unwritten != kHole) {
      driver_.WriteBlockBytes(from, run.unwritten, in_block, length, 0);
      inode_->MapUnwritten(block, {run.unwritten, blocks});
    } else {
      AllocatedBlocks taken = inode_->Allocate(block, blocks);
      // Fewer blocks may come than were asked for; the next pass then looks up the rest.
      length = std::min(length, taken.Run().count * block_size - in_block);
      driver_.WriteBlockBytes(from, taken.Run().block, in_block, length, 0);
      inode_->MapBlocks(block, taken);
    }
    modified_ = true;
    *done += uint32_t(length);
    // Grows only after the bytes are written and mapped, so a failure in a later pass leaves a
    // size that covers what was stored.
    if (position + length > Size()) inode_->SetSize(position + length);
  }
}

void ExtfsFile::SetTime(int64_t modification, int64_t creation, int64_t access) {
  modified_ = false;  // these times come after the last write
  inode_->SetTimes(modification, creation, access);
}

void ExtfsFile::Flush() {
  if (std::exchange(modified_, false)) inode_->MarkModified();
  inode_->WriteBack();
}

void ExtfsFile::GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) {
  if (offset >= Size() || offset % driver_.BlockSize() != 0) {
    throw Common::Error(kHere.At(), Common::kEndOfFile);
  }
  // With disk blocks of 512 and file system blocks of 4096, offset 5120 lies in block 1 and skips
  // 1024 / 512 = 2 disk blocks.
  const uint64_t skipped = offset % driver_.BytesPerBlock() / driver_.BlockSize();
  const FileRun run = inode_->Lookup(offset / driver_.BytesPerBlock());
  *first_block = run.block == kHole ? kHole : run.block * driver_.DiskBlocksPerBlock() + skipped;
  *block_count = run.count * driver_.DiskBlocksPerBlock() - skipped;
}

std::unique_ptr<uint8_t[]> ExtfsFile::GetAllocationMap(uint64_t offset, uint64_t length) {
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t size = Size();
  if (offset >= size) throw Common::Error(kHere.At(), Common::kSeekFailed);
  // Limiting the length first keeps the sum from overflowing.
  const uint64_t end = offset + std::min(length, size - offset);

  struct Piece {
    uint64_t offset;
    uint64_t length;
  };
  std::vector<Piece> pieces;
  for (uint64_t position = offset; position < end;) {
    const uint64_t in_block = position % block_size;
    const FileRun run = inode_->Lookup(position / block_size);
    const uint64_t piece = std::min(end - position, run.count * block_size - in_block);
    // Allocated but unwritten runs are left out too, as their block is also kHole.
    if (run.block != kHole) pieces.push_back({position, piece});
    position += piece;
  }

  const uint32_t count = uint32_t(pieces.size());
  // The 32-bit count is padded with zeros to 8 bytes, then come pieces of 16 bytes: two make 40
  // bytes.
  auto map = std::make_unique<uint8_t[]>(sizeof(uint64_t) + count * sizeof(Piece));
  memcpy(map.get(), &count, sizeof(count));
  if (count) memcpy(map.get() + sizeof(uint64_t), pieces.data(), count * sizeof(Piece));
  return map;
}

std::unique_ptr<FileSystemDriver::BackupObject> ExtfsFile::Backup(uint32_t options) {
  return std::make_unique<ExtfsBackupObject>(driver_, inode_, options);
}

}  // namespace extfs
