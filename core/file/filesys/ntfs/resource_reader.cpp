/*
 * Reads parts of a file from its compressed chunks. Read splits a request at chunk borders,
 * GetChunkOffset finds a chunk's ends in the table, and ReadUnpackChunk fetches and unpacks it.
 * Table and chunks each have a ReadAhead of their own, so that going back and forth between them
 * doesn't throw away what either has buffered.
 */
#include "core/file/filesys/ntfs/resource_reader.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <cstring>

#include "core/file/filesys/ntfs/checks.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/resource_reader"};

constexpr uint32_t kLargestBlock = 4096;  // of a disk: reads that begin and end so cost one request
constexpr uint32_t kFirstRead = 64 << 10;
constexpr uint32_t kLargestRead = 1 << 20;

}  // namespace

std::span<const uint8_t> ReadAhead::Read(uint64_t offset, uint32_t count) {
  // Subtracting, rather than adding offset and count, keeps the check from overflowing.
  Require(offset <= size_ && count <= size_ - offset, kHere.At());
  if (offset < start_ || offset + count > start_ + count_) {
    // The longer somebody reads on in order, the further ahead it goes.
    const bool goes_on = count_ && offset >= start_ && offset <= start_ + count_;
    const uint32_t skipped = offset % kLargestBlock;
    // Reading on in order doubles the buffer from 64 KB up to 1 MB; a jump elsewhere falls back to
    // 64 KB, or to what the request needs.
    const uint32_t wanted = std::max(
        {skipped + count, kFirstRead, goes_on ? std::min(2 * capacity_, kLargestRead) : 0});
    // If the source or the allocation raises, the buffer must not pass for filled. For the same
    // reason capacity_ is zero until a new buffer is there.
    count_ = 0;
    if (wanted != capacity_) {
      capacity_ = 0;
      buffer_.reset();
      buffer_ = FileSystemBufferHolder::NewBuffer(wanted, kLargestBlock);
      capacity_ = wanted;
    }
    start_ = offset - skipped;
    const auto available = uint32_t(std::min<uint64_t>(capacity_, size_ - start_));
    source_(buffer_->data, start_, available);
    count_ = available;
  }
  return {buffer_->data + (offset - start_), count};
}

ResourceReader::ResourceReader(uint64_t size, uint32_t chunk_size,
                               std::unique_ptr<WofDecompressor> decompressor, uint64_t stored_size,
                               ReadAhead::Source source)
    : size_(size),
      chunk_size_(chunk_size),
      chunk_count_(size / chunk_size + (size % chunk_size != 0)),
      entry_size_(size >> 32 ? 8 : 4),
      stored_size_(stored_size),
      decompressor_(std::move(decompressor)),
      table_(source, stored_size),
      data_(std::move(source), stored_size),
      kept_index_(chunk_count_) {
  // What doesn't get smaller isn't stored this way.
  Require(size != 0 && size != stored_size, kHere.At());
  // At least one byte must follow the table. It has no entry for the first chunk, which begins
  // right behind it: 10000 bytes in chunks of 4096 make 3 chunks and 2 entries.
  Require((chunk_count_ - 1) * entry_size_ < stored_size, kHere.At());
}

// Takes chunk_count_ too, as the end of the last chunk. Entries count from the end of the table:
// behind 8 bytes of table, an entry of 3000 means offset 3008.
uint64_t ResourceReader::GetChunkOffset(uint64_t chunk) {
  const uint64_t table_size = (chunk_count_ - 1) * entry_size_;
  if (chunk == 0) return table_size;
  if (chunk == chunk_count_) return stored_size_;
  const uint8_t* entry = table_.Read((chunk - 1) * entry_size_, entry_size_).data();
  const uint64_t offset = entry_size_ == 8 ? boost::endian::load_little_u64(entry)
                                           : boost::endian::load_little_u32(entry);
  Require(offset < stored_size_ - table_size, kHere.At());
  return table_size + offset;
}

void ResourceReader::ReadUnpackChunk(uint64_t chunk, std::span<uint8_t> target) {
  const uint64_t start = GetChunkOffset(chunk);
  const uint64_t end = GetChunkOffset(chunk + 1);
  // This also catches entries that don't ascend.
  Require(start < end && end - start <= target.size(), kHere.At());
  const auto stored = data_.Read(start, uint32_t(end - start));
  // A chunk as long as its contents was stored without compression.
  if (stored.size() == target.size()) {
    std::ranges::copy(stored, target.begin());
  } else {
    decompressor_->DecompressImpl(stored, target);
  }
}

void ResourceReader::Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  auto* to = static_cast<uint8_t*>(buffer);
  if (offset >= size_) return;
  // With 10000 bytes in chunks of 4096, reading 5000 at 4000 takes 96 bytes from the kept chunk,
  // 4096 straight into the caller's buffer, and 808 from the last chunk, which has 1808. `done` is
  // added to, so the caller sets it beforehand.
  for (auto left = uint32_t(std::min<uint64_t>(count, size_ - offset)); left;) {
    const uint64_t chunk = offset / chunk_size_;
    const uint32_t skipped = offset % chunk_size_;
    const auto chunk_size = uint32_t(std::min<uint64_t>(chunk_size_, size_ - chunk * chunk_size_));
    const uint32_t moved = std::min(left, chunk_size - skipped);
    if (moved == chunk_size && chunk != kept_index_) {
      ReadUnpackChunk(chunk, {to, moved});
    } else {
      if (chunk != kept_index_) {
        if (!kept_chunk_) kept_chunk_ = std::make_unique<uint8_t[]>(chunk_size_);
        // No chunk has this index. If unpacking raises, the half-written buffer isn't taken for a
        // chunk.
        kept_index_ = chunk_count_;
        ReadUnpackChunk(chunk, {kept_chunk_.get(), chunk_size});
        kept_index_ = chunk;
      }
      memcpy(to, kept_chunk_.get() + skipped, moved);
    }
    to += moved;
    offset += moved;
    left -= moved;
    *done += moved;
  }
}

}  // namespace ntfs
