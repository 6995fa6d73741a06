/*
 * Moves runs of blocks between memory, the driver's cache and the disk. GetBuffer brings a run
 * into the cache, while ReadNoCache and WriteNoCache go past it as far as they can. ReadBytes and
 * WriteBytes sit on top of these and split a byte range into whole chunks and parts of chunks.
 * Changed runs wait in changed_ until WriteBuffers writes them, group by group in their write
 * order. Block numbers count from the start of the volume, and partition_start_ is added just
 * before the disk is asked.
 */
#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/fdisk/snapshot_volume.h"
#include "core/file/filesys/framework/driver.h"
#include "core/file/filesys/framework/errors.h"

// A driver's way to its blocks, through the cache and past it.

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/framework/driver_blocks"};

constexpr uint32_t kWriteProtected = 0x10D008;  // what a protected disk answers
constexpr uint32_t kCopyBytes = 1 << 20;        // moved at once when memory must be copied first

bool IsAligned(const void* memory, uint32_t block_size) {
  return reinterpret_cast<uintptr_t>(memory) % block_size == 0;
}

}  // namespace

// Checked before anything moves: on a volume inside a larger disk, a wrong number would reach the
// neighbour.
void FileSystemDriver::CheckRange(uint64_t block, uint64_t count) const {
  if (block >= volume_size_)
    throw Common::Error(kFileSystemSource.Stored(410, "GetBuffer"), Common::kFileCorrupted);
  // Subtracting can't overflow, as block + count could. With volume_size_ 100 and block 90, a
  // count of 10 passes and 11 is refused.
  if (count > volume_size_ - block) {
    throw Common::Error(kFileSystemSource.Stored(412, "GetBuffer"), Common::kFileCorrupted);
  }
}

// Runs are looked up by their first block, so callers must agree on a run's length: asking for 8
// blocks where 4 are cached counts as corruption. With `no_read` the disk isn't asked, and the
// caller has to fill the run.
FileSystemDriver::BufferRef FileSystemDriver::GetBuffer(uint64_t block, uint64_t count,
                                                        bool no_read) {
  CheckRange(block, count);
  if (BufferRef found = FindBuffer(block)) {
    if (found.BlockCount() == count) return found;
    throw Common::Error(kFileSystemSource.Stored(417), Common::kFileCorrupted);
  }
  if (count > UINT32_MAX) AllocationGuard::NewHandlerImpl();  // so that the product fits
  BufferPtr buffer = NewBuffer(count * BlockSize(), BlockSize());
  if (!no_read) {
    const Common::Error error =
        ReadDisk().IoOp(Fdisk::kRead, partition_start_ + block, buffer->data, count);
    if (error.Code() != 0)
      throw Common::Error(kFileSystemSource.Stored(435), Common::kReadFailed, error);
  }
  buffer->is_new = no_read;
  return InsertBuffer(std::move(buffer), block, uint32_t(count));
}

// Finds out whether the disk accepts writing by putting the volume's first block back unchanged.
// After a failure writing_tested_ stays false, so the next call tries again.
void FileSystemDriver::TestWriting() {
  if (writing_tested_) return;
  const BufferPtr copy = NewBuffer(BlockSize(), BlockSize());
  const Common::Error error = ReadDisk().IoOp(Fdisk::kRead, partition_start_, copy->data, 1);
  if (error.Code() != 0) throw Common::Error(kHere.At(), Common::kReadFailed, error);
  WriteToDisk(copy->data, 0, 1, kFileSystemSource.Stored(450, "PrepareToWriteBuffer"));
  writing_tested_ = true;
}

void FileSystemDriver::WriteToDisk(const void* from, uint64_t block, uint64_t count,
                                   const Common::ErrorLocation& at) {
  const Common::Error error =
      ReadDisk().IoOp(Fdisk::kWrite, partition_start_ + block, const_cast<void*>(from), count);
  // Set before the result is looked at: a request that failed may still have written some of its
  // blocks.
  disk_unflushed_ = true;
  if (error.Code() == 0) return;
  throw Common::Error(
      at, error.Code() == kWriteProtected ? Common::kReadOnly : Common::kWriteFailed, error);
}

void FileSystemDriver::WriteBlocks(const uint8_t* from, uint64_t block, uint64_t count) {
  WriteToDisk(from, block, count, kHere.At());
}

void FileSystemDriver::WriteBack() {
  FlushMetadata();
  WriteBuffers();
  lost_names_.clear();
  if (!HasSpaceToFree()) return;
  // The changes that gave up the space must be on the disk before it can be reused. Otherwise new
  // data could land in blocks that the metadata on the disk still refers to. Freeing can change
  // metadata in turn, hence the second round below.
  FlushDisk();
  for (auto& [kind, space] : freed_later_) {
    space.FreeAll([&](uint64_t first, uint64_t count) { Free(kind, first, count); });
  }
  FlushMetadata();
  WriteBuffers();
}

// Relies on changed_ being sorted by order, then by first block. A failure doesn't stop the rest
// of its group, but Raise then keeps the later groups, which depend on this one, from being
// written.
void FileSystemDriver::WriteBuffers() {
  for (auto next = changed_.begin(); next != changed_.end();) {
    const WriteOrder order = next->order;
    if (order != kWriteFirst) FlushDisk();
    FirstFailure failure;
    while (next != changed_.end() && next->order == order) {
      const auto first = next;
      uint64_t end = first->first_block;
      // Gathers neighbours. Runs of 4 blocks at 8, 12 and 20 give one request for blocks 8 to 15,
      // with `end` going to 12 and then 16, and a second request for the run at 20.
      do {
        end += next++->block_count;
      } while (next != changed_.end() && next->order == order && next->first_block == end);
      failure.Try([&] { WriteTogether(first, next, end - first->first_block); });
    }
    failure.Raise();
  }
}

// One request for runs that lie side by side. That is faster, and no power cut comes between the
// parts of what fills several of them.
void FileSystemDriver::WriteTogether(ChangedRuns::iterator first, ChangedRuns::iterator end,
                                     uint64_t count) {
  if (std::next(first) == end) {
    WriteBlocks(first->data, first->first_block, count);
  } else {
    const BufferPtr copy = NewBuffer(count * BlockSize(), BlockSize());
    uint8_t* to = copy->data;
    for (auto next = first; next != end; ++next) {
      const uint64_t size = uint64_t(next->block_count) * BlockSize();
      memcpy(to, next->data, size);
      to += size;
    }
    // Throws on failure, before the runs are marked as written, so they stay changed for a later
    // attempt.
    WriteBlocks(copy->data, first->first_block, count);
  }
  while (first != end) first++->MarkWritten();
}

void FileSystemDriver::WriteNewBuffer(const BufferRef& run) {
  WriteBlocks(run.Data(), run.FirstBlock(), run.BlockCount());
  buffers_.find(run.FirstBlock())->second->MarkWritten();
}

// Has the taker written in an earlier group than the loser. A single run in both roles needs no
// order and isn't marked here. If either run can't join its group, FlushBuffers comes before both
// are marked.
void FileSystemDriver::WriteBefore(BufferRef& taker, BufferRef& loser) {
  if (taker.FirstBlock() == loser.FirstBlock()) return;
  if (!taker.MayGo(kWriteTakers) || !loser.MayGo(kWriteLosers)) FlushBuffers();
  taker.Change(kWriteTakers);
  loser.Change(kWriteLosers);
}

void FileSystemDriver::WriteBeforeLosers(BufferRef& taker) {
  if (!taker.MayGo(kWriteTakers)) FlushBuffers();
  taker.Change(kWriteTakers);
}

void FileSystemDriver::WriteAfterTakers(BufferRef& loser) {
  if (!loser.MayGo(kWriteLosers)) FlushBuffers();
  loser.Change(kWriteLosers);
}

void FileSystemDriver::FlushDisk() {
  if (!disk_unflushed_) return;
  const Common::Error error = ReadDisk().IoOp(Fdisk::kFlush, 0, nullptr, 0);
  if (error.Code() != 0) throw Common::Error(kHere.At(), Common::kWriteFailed, error);
  // Reached only after a flush that worked, so a failed one is repeated at the next call.
  disk_unflushed_ = false;
}

// The cached run that holds the block, or nothing.
FileSystemDriver::BufferRef FileSystemDriver::CachedRun(uint64_t block) {
  // The run before the first one that starts after the block is the sole candidate. For a run of 4
  // blocks at 8, block 11 gives 3 < 4 and is inside; block 12 gives 4 and isn't.
  auto next = buffers_.upper_bound(block);
  if (next == buffers_.begin()) return {};
  Buffer& buffer = *std::prev(next)->second;
  return block - buffer.first_block < buffer.block_count ? BufferRef(buffer) : BufferRef();
}

// How many of the `count` blocks lie before the next cached run.
uint64_t FileSystemDriver::UncachedCount(uint64_t block, uint64_t count) {
  // Expects a block that no run holds. The next run then starts at least one block further on,
  // which keeps the callers' loops moving. With that run at 8, block 5 and count 10 give 3.
  const auto next = buffers_.upper_bound(block);
  return next == buffers_.end() ? count : std::min(count, next->first - block);
}

bool FileSystemDriver::ReadsAhead() const {
  return dynamic_cast<Fdisk::SnapshotVolume*>(&ReadDisk()) != nullptr;
}

// Tells a disk that ReadsAhead that the blocks will be read soon. Returns how many of them are, or
// will be, in memory.
uint64_t FileSystemDriver::PrefetchBlocks(uint64_t block, uint64_t count) {
  const BufferRef cached = CachedRun(block);
  const uint64_t skipped = cached ? cached.FirstBlock() + cached.BlockCount() - block : 0;
  if (skipped >= count) return count;
  // The cast isn't checked, so callers must have asked ReadsAhead first.
  auto& disk = static_cast<Fdisk::SnapshotVolume&>(ReadDisk());
  const uint64_t taken = disk.Prefetch(partition_start_ + block + skipped, count - skipped);
  return taken ? skipped + taken : 0;
}

void FileSystemDriver::ReadNoCache(void* to, uint64_t block, uint64_t count, uint64_t chunk_size,
                                   uint64_t chunk_base) {
  if (count == 0) return;
  CheckRange(block, count);
  auto* bytes = static_cast<uint8_t*>(to);
  if (IsAligned(bytes, BlockSize())) return ReadNoCacheAligned(bytes, block, count);

  // The disk fills only aligned memory. All but the last chunk are read to the first aligned
  // address inside the caller's memory and moved down to their place.
  if (block < chunk_base) throw Common::Error(kHere.At(), Common::kFileCorrupted);
  const uint64_t last = block + count - 1;
  // With chunk_base 100, chunk_size 4, block 102 and count 9, the last block is 110 and its chunk
  // starts at 110 - 10 % 4 = 108. Six blocks are read directly, and three are copied from the
  // cached chunk.
  const uint64_t last_chunk = last - (last - chunk_base) % chunk_size;
  if (block < last_chunk) {
    const uint64_t before = last_chunk - block;
    // With blocks of 512 bytes, an address 16 past a multiple moves up by 496. The shift is less
    // than a block, and at least one block of the last chunk still follows, so the read stays
    // inside the caller's memory.
    uint8_t* aligned = bytes + (0 - reinterpret_cast<uintptr_t>(bytes)) % BlockSize();
    ReadNoCacheAligned(aligned, block, before);
    // The two places can overlap, which memcpy doesn't allow.
    memmove(bytes, aligned, before * BlockSize());
    bytes += before * BlockSize();
    block = last_chunk;
    count -= before;
  }
  const BufferRef chunk = GetBuffer(last_chunk, chunk_size);
  memcpy(bytes, chunk.Data() + (block - last_chunk) * BlockSize(), count * BlockSize());
}

// Cached blocks are copied from the cache, as they may hold changes that the disk doesn't have
// yet. The gaps between them are read directly and not cached. Range and alignment are the
// caller's to check.
void FileSystemDriver::ReadNoCacheAligned(uint8_t* to, uint64_t block, uint64_t count) {
  while (count) {
    uint64_t moved;
    if (const BufferRef cached = CachedRun(block)) {
      const uint64_t skipped = block - cached.FirstBlock();
      moved = std::min(count, cached.BlockCount() - skipped);
      memcpy(to, cached.Data() + skipped * BlockSize(), moved * BlockSize());
    } else {
      moved = UncachedCount(block, count);
      const Common::Error error =
          ReadDisk().IoOp(Fdisk::kRead, partition_start_ + block, to, moved);
      if (error.Code() != 0)
        throw Common::Error(kFileSystemSource.Stored(521), Common::kReadFailed, error);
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
      // With chunks of 4096 bytes, blocks of 512, in_chunk 512 and count 10000, this gives 10512 /
      // 4096 * 4096 = 8192, less 512: 7680 bytes go directly. The other 2320 come from the next
      // chunk through the cache.
      moved =
          count % BlockSize() ? (in_chunk + count) / chunk_bytes * chunk_bytes : in_chunk + count;
      // The minimum keeps this from wrapping below zero when the range ends inside its first
      // chunk.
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

// Blocks of a cached run are changed in the cache and reach the disk with that run. Written past
// it, they would leave old data there, to be read again or written over the new.
void FileSystemDriver::WriteNoCache(const void* from, uint64_t block, uint64_t count) {
  if (count == 0) return;
  CheckRange(block, count);
  auto* bytes = static_cast<const uint8_t*>(from);
  // The disk takes only aligned memory.
  const bool copied = !IsAligned(from, BlockSize());
  // With blocks of 4096 bytes, 256 are copied at once. A block larger than kCopyBytes still gives
  // 1, so the loop gets on.
  const uint64_t most_at_once =
      copied ? std::min<uint64_t>(count, std::max(1u, kCopyBytes / BlockSize())) : count;
  const BufferPtr copy = copied ? NewBuffer(most_at_once * BlockSize(), BlockSize()) : nullptr;
  while (count) {
    uint64_t moved;
    if (BufferRef cached = CachedRun(block)) {
      const uint64_t skipped = block - cached.FirstBlock();
      moved = std::min(count, cached.BlockCount() - skipped);
      memcpy(cached.Change(kWriteFirst) + skipped * BlockSize(), bytes, moved * BlockSize());
    } else {
      moved = std::min(UncachedCount(block, count), most_at_once);
      const void* source = copied ? memcpy(copy->data, bytes, moved * BlockSize()) : bytes;
      WriteToDisk(source, block, moved, kFileSystemSource.Stored(579));
    }
    bytes += moved * BlockSize();
    block += moved;
    count -= moved;
  }
}

// `filled` is the offset on the volume up to which existing data count. A caller must raise it
// before writing to the same chunk again, or the memset clears what this call put beyond it.
void FileSystemDriver::WriteBytes(const void* from, uint64_t offset, uint64_t count,
                                  uint64_t chunk_size, uint64_t chunk_base, uint64_t filled,
                                  uint32_t* done) {
  auto* bytes = static_cast<const uint8_t*>(from);
  const uint64_t base = chunk_base * BlockSize();
  const uint64_t chunk_bytes = chunk_size * BlockSize();
  if (offset < base) throw Common::Error(kHere.At(), Common::kFileCorrupted);
  while (count) {
    const uint64_t in_chunk = (offset - base) % chunk_bytes;
    uint64_t moved;
    if (in_chunk == 0 && count >= chunk_bytes) {
      moved = count - count % chunk_bytes;
      WriteNoCache(bytes, offset / BlockSize(), moved / BlockSize());
    } else {
      const uint64_t start = offset - in_chunk;
      moved = std::min(count, chunk_bytes - in_chunk);
      BufferRef chunk = GetBuffer(start / BlockSize(), chunk_size, start >= filled);
      uint8_t* data = chunk.Change(kWriteFirst);
      // With chunks of 4096 bytes and `filled` 5000, writing 100 bytes at 6000 gives start 4096
      // and kept 904. Bytes 904 to 4095 of the chunk become zero, then the new ones go in at 1904,
      // so the gap reads as zeros.
      const uint64_t kept = filled > start ? std::min(filled - start, chunk_bytes) : 0;
      memset(data + kept, 0, chunk_bytes - kept);
      memcpy(data + in_chunk, bytes, moved);
    }
    bytes += moved;
    offset += moved;
    count -= moved;
    if (done) *done += uint32_t(moved);
  }
}

// The caller owns the copy, which isn't part of the cache. Its memory is aligned, so ReadNoCache
// has no use for the chunk arguments.
FileSystemDriver::BufferPtr FileSystemDriver::CopyFirstBlock(const uint8_t* passed) {
  BufferPtr copy = NewBuffer(BlockSize(), BlockSize());
  if (passed) {
    memcpy(copy->data, passed, BlockSize());
  } else {
    ReadNoCache(copy->data, 0, 1, 1, 0);
  }
  return copy;
}

void FileSystemDriver::WriteZeros(uint64_t block, uint64_t count) {
  if (count == 0) return;
  CheckRange(block, count);
  // One buffer of zeros serves the whole range: 600 blocks of 4096 bytes go as 256, 256 and 88.
  const uint64_t at_once = std::min<uint64_t>(count, std::max(1u, kCopyBytes / BlockSize()));
  const BufferPtr zeros = NewBuffer(at_once * BlockSize(), BlockSize());
  memset(zeros->data, 0, at_once * BlockSize());
  for (uint64_t moved; count; block += moved, count -= moved) {
    moved = std::min(count, at_once);
    WriteNoCache(zeros->data, block, moved);
  }
}
