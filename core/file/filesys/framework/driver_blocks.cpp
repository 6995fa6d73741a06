#include <cstring>

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/driver.h"
#include "core/file/filesys/framework/errors.h"

// A driver's way to its blocks, through the cache and past it.

namespace {

constexpr Common::SourceFile kHere = kFileSystemSource;

constexpr uint32_t kWriteProtected = 0x10D008;  // what a protected disk answers

bool IsAligned(const void* memory, uint32_t block_size) {
  return reinterpret_cast<uintptr_t>(memory) % block_size == 0;
}

}  // namespace

// Checked before anything moves: on a volume inside a larger disk, a wrong number would reach the
// neighbour.
void FileSystemDriver::CheckRange(uint64_t block, uint64_t count) const {
  if (block >= volume_size_)
    throw Common::Error(kHere.Stored(410, "GetBuffer"), Common::kFileCorrupted);
  if (count > volume_size_ - block) {
    throw Common::Error(kHere.Stored(412, "GetBuffer"), Common::kFileCorrupted);
  }
}

FileSystemDriver::BufferRef FileSystemDriver::GetBuffer(uint64_t block, uint64_t count,
                                                        bool no_read) {
  CheckRange(block, count);
  if (BufferRef found = FindBuffer(block)) {
    if (found.BlockCount() == count) return found;
    throw Common::Error(kHere.Stored(417), Common::kFileCorrupted);
  }
  if (count > UINT32_MAX) AllocationGuard::NewHandlerImpl();  // so that the product fits
  BufferPtr buffer = NewBuffer(count * BlockSize(), BlockSize());
  if (!no_read) {
    const Common::Error error =
        disk_.IoOp(Fdisk::kRead, partition_start_ + block, buffer->data, count);
    if (error.Code() != 0) throw Common::Error(kHere.Stored(435), Common::kReadFailed, error);
  }
  return InsertBuffer(std::move(buffer), block, uint32_t(count));
}

void FileSystemDriver::PrepareToWriteBuffer(Buffer& buffer) {
  if (first_write_done_) return;
  PrepareToWrite();
  TestWriting(buffer.first_block, 450, "PrepareToWriteBuffer");
}

// Before the first change in memory, the block is written as it lies on the disk: so a protected
// disk refuses the change instead of losing it later.
void FileSystemDriver::TestWriting(uint64_t block, uint32_t line, const char* function) {
  const BufferPtr copy = NewBuffer(BlockSize(), BlockSize());
  Common::Error error = disk_.IoOp(Fdisk::kRead, partition_start_ + block, copy->data, 1);
  if (error.Code() != 0)
    throw Common::Error(kHere.Stored(line, function), Common::kReadFailed, error);
  error = disk_.IoOp(Fdisk::kWrite, partition_start_ + block, copy->data, 1);
  if (error.Code() != 0)
    throw Common::Error(kHere.Stored(line, function), Common::kReadOnly, error);
  first_write_done_ = true;
}

void FileSystemDriver::WriteBuffer(Buffer& buffer, uint64_t at_block) {
  buffer.dirty = true;
  CheckRange(at_block, buffer.block_count);
  const Common::Error error =
      disk_.IoOp(Fdisk::kWrite, partition_start_ + at_block, buffer.data, buffer.block_count);
  if (error.Code() != 0) throw Common::Error(kHere.At(), Common::kWriteFailed, error);
  buffer.dirty = false;
}

void FileSystemDriver::WriteBack() {
  Common::Error first_failure;
  for (const auto& [block, buffer] : buffers_) {
    if (!buffer->dirty) continue;
    try {
      WriteBuffer(*buffer, block);
    } catch (const Common::Error& error) {
      if (first_failure.Code() == 0) first_failure = error;
    }
  }
  if (first_failure.Code() != 0) throw first_failure;
}

// The cached run that holds the block, or nothing.
FileSystemDriver::BufferRef FileSystemDriver::CachedRun(uint64_t block) {
  auto next = buffers_.upper_bound(block);
  if (next == buffers_.begin()) return {};
  Buffer& buffer = *std::prev(next)->second;
  return block - buffer.first_block < buffer.block_count ? BufferRef(buffer) : BufferRef();
}

// How many of the `count` blocks lie before the next cached run.
uint64_t FileSystemDriver::UncachedCount(uint64_t block, uint64_t count) {
  const auto next = buffers_.upper_bound(block);
  return next == buffers_.end() ? count : std::min(count, next->first - block);
}

void FileSystemDriver::ReadNoCache(void* to, uint64_t block, uint64_t count, uint64_t chunk_size,
                                   uint64_t chunk_base, uint32_t) {
  if (count == 0) return;
  CheckRange(block, count);
  auto* bytes = static_cast<uint8_t*>(to);
  if (IsAligned(bytes, BlockSize())) return ReadNoCacheAligned(bytes, block, count);

  // The disk fills only aligned memory. All but the last chunk are read to the first aligned
  // address inside the caller's memory and moved down to their place.
  if (block < chunk_base) throw Common::Error(kHere.At(), Common::kFileCorrupted);
  const uint64_t last = block + count - 1;
  const uint64_t last_chunk = last - (last - chunk_base) % chunk_size;
  if (block < last_chunk) {
    const uint64_t before = last_chunk - block;
    uint8_t* aligned = bytes + (0 - reinterpret_cast<uintptr_t>(bytes)) % BlockSize();
    ReadNoCacheAligned(aligned, block, before);
    memmove(bytes, aligned, before * BlockSize());
    bytes += before * BlockSize();
    block = last_chunk;
    count -= before;
  }
  const BufferRef chunk = GetBuffer(last_chunk, chunk_size);
  memcpy(bytes, chunk.Data() + (block - last_chunk) * BlockSize(), count * BlockSize());
}

void FileSystemDriver::ReadNoCacheAligned(uint8_t* to, uint64_t block, uint64_t count) {
  while (count) {
    uint64_t moved;
    if (const BufferRef cached = CachedRun(block)) {
      const uint64_t skipped = block - cached.FirstBlock();
      moved = std::min(count, cached.BlockCount() - skipped);
      memcpy(to, cached.Data() + skipped * BlockSize(), moved * BlockSize());
    } else {
      moved = UncachedCount(block, count);
      const Common::Error error = disk_.IoOp(Fdisk::kRead, partition_start_ + block, to, moved);
      if (error.Code() != 0) throw Common::Error(kHere.Stored(521), Common::kReadFailed, error);
    }
    to += moved * BlockSize();
    block += moved;
    count -= moved;
  }
}

void FileSystemDriver::ReadBytes(void* to, uint64_t offset, uint64_t count, uint64_t chunk_size,
                                 uint64_t chunk_base, uint32_t* done) {
  auto* bytes = static_cast<uint8_t*>(to);
  const uint64_t base = chunk_base * BlockSize();
  const uint64_t chunk_bytes = chunk_size * BlockSize();
  if (offset < base) throw Common::Error(kHere.At(), Common::kFileCorrupted);
  while (count) {
    const uint64_t in_chunk = (offset - base) % chunk_bytes;
    // Whole blocks, up to the end or to a last chunk that is needed in part anyway.
    uint64_t moved = 0;
    if (offset % BlockSize() == 0) {
      moved =
          count % BlockSize() ? (in_chunk + count) / chunk_bytes * chunk_bytes : in_chunk + count;
      moved -= std::min(moved, in_chunk);
    }
    if (moved) {
      ReadNoCache(bytes, offset / BlockSize(), moved / BlockSize(), chunk_size, chunk_base);
    } else {
      const BufferRef chunk = GetBuffer((offset - in_chunk) / BlockSize(), chunk_size);
      moved = std::min(count, chunk_bytes - in_chunk);
      memcpy(bytes, chunk.Data() + in_chunk, moved);
    }
    bytes += moved;
    offset += moved;
    count -= moved;
    if (done) *done += uint32_t(moved);
  }
}

void FileSystemDriver::WriteNoCache(const void* from, uint64_t block, uint64_t count) {
  if (count == 0) return;
  CheckRange(block, count);
  if (!first_write_done_) PrepareToWrite();
  auto* bytes = static_cast<const uint8_t*>(from);
  while (count) {
    uint64_t moved;
    if (BufferRef cached = CachedRun(block)) {
      if (!first_write_done_) TestWriting(cached.FirstBlock(), 559, "WriteNoCache");
      const uint64_t skipped = block - cached.FirstBlock();
      moved = std::min(count, cached.BlockCount() - skipped);
      memcpy(cached.Data() + skipped * BlockSize(), bytes, moved * BlockSize());
      cached.MarkDirty();
    } else {
      moved = UncachedCount(block, count);
      const Common::Error error =
          disk_.IoOp(Fdisk::kWrite, partition_start_ + block, const_cast<uint8_t*>(bytes), moved);
      if (error.Code() != 0) {
        throw Common::Error(
            kHere.Stored(579),
            error.Code() == kWriteProtected ? Common::kReadOnly : Common::kWriteFailed, error);
      }
      first_write_done_ = true;
    }
    bytes += moved * BlockSize();
    block += moved;
    count -= moved;
  }
}
