#pragma once

#include <functional>

#include "core/file/filesys/framework/buffer_holder.h"
#include "core/file/filesys/ntfs/wof_decompressor.h"

namespace ntfs {

// Stored bytes, read ahead: chunks are small, and each request to a disk takes its time.
class ReadAhead {
 public:
  // Delivers all that is asked for, or raises.
  using Source = std::function<void(void* to, uint64_t offset, uint32_t count)>;

  ReadAhead(Source source, uint64_t size) : source_(std::move(source)), size_(size) {}

  // Returns stored bytes, which are good until the next call. They must lie within the source.
  std::span<const uint8_t> Read(uint64_t offset, uint32_t count);

 private:
  const Source source_;
  const uint64_t size_;
  FileSystemBufferHolder::BufferPtr buffer_;
  uint32_t capacity_ = 0;
  uint64_t start_ = 0;  // of what the buffer holds
  uint32_t count_ = 0;
};

// The contents of a file that is stored as compressed chunks, behind a table that tells where they
// begin. Damage raises "The file is corrupted.".
class ResourceReader {
 public:
  // The source, a little shorter than the file, has `stored_size` bytes.
  ResourceReader(uint64_t size, uint32_t chunk_size, std::unique_ptr<WofDecompressor> decompressor,
                 uint64_t stored_size, ReadAhead::Source source);

  // Reads the contents, as FileObject::Read does.
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done);

 private:
  uint64_t GetChunkOffset(uint64_t chunk);
  void ReadUnpackChunk(uint64_t chunk, std::span<uint8_t> target);

  const uint64_t size_;
  const uint32_t chunk_size_;
  const uint64_t chunk_count_;
  const uint32_t entry_size_;  // of the table
  const uint64_t stored_size_;
  const std::unique_ptr<WofDecompressor> decompressor_;
  ReadAhead table_;
  ReadAhead data_;
  // The chunk that was last read in part; more of it may be wanted.
  std::unique_ptr<uint8_t[]> kept_chunk_;
  uint64_t kept_index_;
};

}  // namespace ntfs
