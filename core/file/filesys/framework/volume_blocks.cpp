/*
 * Moves blocks between the disk, the cache and the caller's memory. GetBuffer brings a whole run
 * into the cache, while ReadNoCache and WriteNoCache move large runs directly and ask CachedRun
 * before each direct stretch, since a cached block may be newer than the disk. ReadBytes and
 * WriteBytes cut byte ranges into pieces: whole blocks or chunks for the direct way, parts of a
 * chunk for GetBuffer. Reads go to ReadDisk, which gives the overlay once VirtualJournalReplay has
 * set one.
 */
#include "core/file/filesys/framework/volume_blocks.h"

#include <algorithm>
#include <cassert>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/fdisk/snapshot_volume.h"
#include "core/file/filesys/framework/errors.h"
#include "core/resizer/requests.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/framework/volume_blocks"};
constexpr Common::SourceFile kJournal{0x688DF45C12FB37E7, "core/file/filesys/filesys_journal"};

constexpr uint32_t kCopyBytes = 1 << 20;  // moved at once when memory must be copied first

bool IsAligned(const void* memory, uint32_t block_size) {
  return reinterpret_cast<uintptr_t>(memory) % block_size == 0;
}

}  // namespace

VolumeBlocks::VolumeBlocks(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t volume_size,
                           uint32_t cache_key)
    : FileSystemBufferHolder(GetFileSystemCache(cache_key), disk->GetBlockSize()),
      disk_(*disk),
      partition_start_(partition_start),
      volume_size_(volume_size) {}

VolumeBlocks::~VolumeBlocks() = default;

// Checked before anything moves: on a volume inside a larger disk, a wrong number would reach the
// neighbour.
void VolumeBlocks::CheckRange(uint64_t block, uint64_t count) const {
  if (block >= volume_size_)
    throw Common::Error(kFileSystemSource.Stored(410, "GetBuffer"), Common::kFileCorrupted);
  // block is below volume_size_ here, so the subtraction can't wrap, while block + count could. In
  // a volume of 100 blocks, 10 from block 90 pass and 11 don't.
  if (count > volume_size_ - block) {
    throw Common::Error(kFileSystemSource.Stored(412, "GetBuffer"), Common::kFileCorrupted);
  }
}

void VolumeBlocks::ReadFromDisk(void* to, uint64_t block, uint64_t count,
                                const Common::ErrorLocation& at) const {
  // Complete holds a ReservedMemoryGuard while its operation runs. A block that was not read
  // beforehand shows up here in a debug build, since a failing read would leave the change half
  // done.
  assert(!ReservedMemoryGuard::IsInUse() && "read and hold it before Complete");
  const Common::Error error = ReadDisk().IoOp(Fdisk::kRead, partition_start_ + block, to, count);
  if (error.Code() != 0) throw Common::Error(at, Common::kReadFailed, error);
}

VolumeBlocks::BufferRef VolumeBlocks::GetBuffer(uint64_t block, uint64_t count, bool no_read) {
  CheckRange(block, count);
  if (BufferRef found = FindBuffer(block)) {
    if (found.BlockCount() == count) return found;
    throw Common::Error(kFileSystemSource.Stored(417), Common::kFileCorrupted);
  }
  if (count > UINT32_MAX) AllocationGuard::NewHandlerImpl();  // so that the product fits
  BufferPtr buffer = NewBuffer(count * BlockSize(), BlockSize());
  if (!no_read) ReadFromDisk(buffer->data, block, count, kFileSystemSource.Stored(435));
  buffer->is_new = no_read;
  return InsertBuffer(std::move(buffer), block, uint32_t(count));
}

// The cached run that holds the block, or nothing.
VolumeBlocks::BufferRef VolumeBlocks::CachedRun(uint64_t block) {
  auto next = buffers_.upper_bound(block);
  if (next == buffers_.begin()) return {};
  Buffer& buffer = *std::prev(next)->second;
  // The run before next starts at or below block, so the difference can't wrap. In a run of 4
  // blocks from 8, block 11 gives 3 and is inside, 12 gives 4 and isn't.
  return block - buffer.first_block < buffer.block_count ? BufferRef(buffer) : BufferRef();
}

// How many of the `count` blocks lie before the next cached run.
uint64_t VolumeBlocks::UncachedCount(uint64_t block, uint64_t count) {
  const auto next = buffers_.upper_bound(block);
  // Callers have found that block itself isn't cached. The next run starts behind it, so a count
  // above 0 gives at least 1 and their loops advance.
  return next == buffers_.end() ? count : std::min(count, next->first - block);
}

bool VolumeBlocks::ReadsAhead() const {
  return dynamic_cast<Fdisk::SnapshotVolume*>(&ReadDisk()) != nullptr;
}

// Tells a disk that ReadsAhead that the blocks will be read soon. Returns how many of them are, or
// will be, in memory.
uint64_t VolumeBlocks::PrefetchBlocks(uint64_t block, uint64_t count) {
  const BufferRef cached = CachedRun(block);
  const uint64_t skipped = cached ? cached.FirstBlock() + cached.BlockCount() - block : 0;
  if (skipped >= count) return count;
  // The cast is unchecked: ReadsAhead must have been true for the disk that ReadDisk gives now.
  auto& disk = static_cast<Fdisk::SnapshotVolume&>(ReadDisk());
  const uint64_t taken = disk.Prefetch(partition_start_ + block + skipped, count - skipped);
  return taken ? skipped + taken : 0;
}

void VolumeBlocks::ReadNoCache(void* to, uint64_t block, uint64_t count, uint64_t chunk_size,
                               uint64_t chunk_base) {
  if (count == 0) return;
  CheckRange(block, count);
  auto* bytes = static_cast<uint8_t*>(to);
  if (IsAligned(bytes, BlockSize())) return ReadNoCacheAligned(bytes, block, count);

  // The disk fills only aligned memory. All but the last chunk are read to the first aligned
  // address inside the caller's memory and moved down to their place.
  if (block < chunk_base) throw Common::Error(kHere.At(), Common::kFileCorrupted);
  const uint64_t last = block + count - 1;
  // Rounds down to a chunk start, counted from chunk_base. For blocks 10 to 19 and chunks of 8
  // from 0, last_chunk is 16: 6 blocks are read directly and 4 come from the cached chunk.
  const uint64_t last_chunk = last - (last - chunk_base) % chunk_size;
  if (block < last_chunk) {
    const uint64_t before = last_chunk - block;
    // The shift is less than a block, and at least one block of the caller's memory is left for
    // the last chunk, so the shifted read ends inside it. At address 0x1010 with blocks of 512
    // bytes it is 496.
    uint8_t* aligned = bytes + (0 - reinterpret_cast<uintptr_t>(bytes)) % BlockSize();
    ReadNoCacheAligned(aligned, block, before);
    // The two places are less than a block apart and overlap, so memcpy won't do.
    memmove(bytes, aligned, before * BlockSize());
    bytes += before * BlockSize();
    block = last_chunk;
    count -= before;
  }
  // The whole chunk must lie inside the volume, even if a single block of it is wanted.
  const BufferRef chunk = GetBuffer(last_chunk, chunk_size);
  memcpy(bytes, chunk.Data() + (block - last_chunk) * BlockSize(), count * BlockSize());
}

void VolumeBlocks::ReadNoCacheAligned(uint8_t* to, uint64_t block, uint64_t count) {
  while (count) {
    uint64_t moved;
    if (const BufferRef cached = CachedRun(block)) {
      const uint64_t skipped = block - cached.FirstBlock();
      moved = std::min(count, cached.BlockCount() - skipped);
      memcpy(to, cached.Data() + skipped * BlockSize(), moved * BlockSize());
    } else {
      moved = UncachedCount(block, count);
      ReadFromDisk(to, block, moved, kFileSystemSource.Stored(521));
    }
    to += moved * BlockSize();
    block += moved;
    count -= moved;
  }
}

void VolumeBlocks::ReadBytes(void* to, uint64_t offset, uint64_t count, uint64_t chunk_size,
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
      // A count in whole blocks goes at once, another one only up to the last chunk boundary. For
      // 8000 bytes from 1024 and chunks of 4096, 9024 rounds down to 8192; less the 1024 in front,
      // 7168 bytes go directly and the other 832 come from the cached chunk.
      moved =
          count % BlockSize() ? (in_chunk + count) / chunk_bytes * chunk_bytes : in_chunk + count;
      // The minimum keeps this from wrapping when the request ends in the chunk where it starts:
      // 600 bytes from 1024 round down to 0, which is below in_chunk.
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

void VolumeBlocks::WriteNoCache(const void* from, uint64_t block, uint64_t count) {
  if (count == 0) return;
  CheckRange(block, count);
  auto* bytes = static_cast<const uint8_t*>(from);
  // The disk takes only aligned memory.
  const bool copied = !IsAligned(from, BlockSize());
  // At least one block, should a block be larger than kCopyBytes. Blocks of 512 bytes go 2048 at a
  // time.
  const uint64_t most_at_once =
      copied ? std::min<uint64_t>(count, std::max(1u, kCopyBytes / BlockSize())) : count;
  const BufferPtr copy = copied ? NewBuffer(most_at_once * BlockSize(), BlockSize()) : nullptr;
  while (count) {
    uint64_t moved;
    if (BufferRef cached = CachedRun(block)) {
      const uint64_t skipped = block - cached.FirstBlock();
      moved = std::min(count, cached.BlockCount() - skipped);
      // Changed in the cache instead of on the disk, or later reads would still find the old bytes
      // here.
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

void VolumeBlocks::WriteBytes(const void* from, uint64_t offset, uint64_t count,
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
      // How much of the chunk counts as old contents. For 100 bytes at 6000, filled at 5000 and
      // chunks of 4096, start is 4096 and kept 904: zeros follow from there, and the new bytes
      // then go over them at 1904.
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

VolumeBlocks::BufferPtr VolumeBlocks::CopyFirstBlock(const uint8_t* passed) {
  BufferPtr copy = NewBuffer(BlockSize(), BlockSize());
  if (passed) {
    memcpy(copy->data, passed, BlockSize());
  } else {
    ReadNoCache(copy->data, 0, 1, 1, 0);
  }
  return copy;
}

void VolumeBlocks::WriteZeros(uint64_t block, uint64_t count) {
  if (count == 0) return;
  // The whole range is checked first. WriteNoCache sees one portion at a time and would have
  // written the earlier ones before it met a bad end.
  CheckRange(block, count);
  const uint64_t at_once = std::min<uint64_t>(count, std::max(1u, kCopyBytes / BlockSize()));
  const BufferPtr zeros = NewBuffer(at_once * BlockSize(), BlockSize());
  memset(zeros->data, 0, at_once * BlockSize());
  for (uint64_t moved; count; block += moved, count -= moved) {
    moved = std::min(count, at_once);
    WriteNoCache(zeros->data, block, moved);
  }
}

void VolumeBlocks::VirtualJournalReplay(uint32_t type_mask) {
  // The volume is sound: its own system, or a check, finishes what the journal holds.
  static constexpr Common::Failure kUnfinished{
      Common::kFileCorrupted.code, u"The volume wasn't unmounted cleanly. Check it first."};
  resizer::Drive drive{
      .disk = &disk_, .start = partition_start_, .sectors = volume_size_, .type_mask = type_mask};
  std::unique_ptr<Fdisk::SimpleDisk> overlay;
  const Common::Error error =
      resizer::ExecuteResizeRequest({.operations = resizer::kGetOverlay | resizer::kDetectSource,
                                     .source = &drive,
                                     .overlay = &overlay});
  if (error.Code() != 0) throw Common::Error(kJournal.Stored(35), kUnfinished, error);
  // Set only after success, so a failed request leaves the reads on the disk itself. ReadFromDisk
  // now takes the overlay, at the same partition_start_, but runs that are cached already are
  // still used.
  overlay_ = std::move(overlay);
}
