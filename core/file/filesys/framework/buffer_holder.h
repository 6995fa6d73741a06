#pragma once

#include <boost/intrusive/set.hpp>
#include <boost/smart_ptr/shared_ptr.hpp>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>

#include "core/common/lock.h"
#include "core/file/filesys/framework/lru_list.h"

// The block cache. Runs of blocks are kept in memory, at most 16 MiB for all holders of one cache
// (referenced runs may exceed that), and the ones unused for longest go first.
//
// A holder is one owner's view of the cache: a mounted driver has one for its volume. A run is
// known by its first block, so always ask for the same block with the same count. Two runs never
// overlap: they would be two truths about one piece of the disk.
//
// What an operation changes stays in memory until it ends, however much that is: half an operation
// must not reach the disk because the cache is full.
//
// After a power cut the disk holds some of the changed runs and not the others. So the changes say
// in which order they go there, see WriteOrder.
class FileSystemBufferHolder {
 public:
  class FileSystemCache;
  class BufferRef;
  struct Buffer;
  using BufferPtr = std::unique_ptr<Buffer>;
  using ChangedHook =
      boost::intrusive::set_member_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>>;

  // Changed runs with a lower number are stored before others are written. A holder may use the
  // numbers between these for an order of its own.
  enum WriteOrder : uint8_t {
    // What no other run on the disk leads to yet, or what is right without the others too: new
    // blocks, file data, a bitmap that shows more in use. Whoever takes a run without reading it
    // gets this order by itself.
    kWriteFirst = 0,
    kWriteNormally = 64,
    // For what moves, such as a file to another directory: the run that takes it, then the one that
    // loses it. See VolumeBlocks::WriteBefore.
    kWriteTakers = 254,
    kWriteLosers = 255,
  };

  // Holders with the same key share one cache, which lives as long as a holder uses it.
  static boost::shared_ptr<FileSystemCache> GetFileSystemCache(uint32_t key);

  FileSystemBufferHolder(boost::shared_ptr<FileSystemCache> cache, uint32_t block_size);
  FileSystemBufferHolder(const FileSystemBufferHolder&) = delete;
  FileSystemBufferHolder& operator=(const FileSystemBufferHolder&) = delete;
  // Drops what is left, changed or not: whoever writes flushes before.
  virtual ~FileSystemBufferHolder();

  uint32_t BlockSize() const { return block_size_; }

  // The run that starts at exactly this block, or an empty reference.
  BufferRef FindBuffer(uint64_t block);

  // Makes a buffer for a holder that fills it itself. The memory isn't initialised, apart from the
  // 16 zeroed spare bytes behind it, and its start lies `offset` bytes past a multiple of
  // `alignment`. The caller owns the buffer until it enters it. Raises kNotEnoughMemory for what
  // can't be allocated.
  static BufferPtr NewBuffer(uint64_t bytes, uint32_t alignment, uint32_t offset = 0);
  // `block_count` blocks must fit into the buffer. Raises "The file is corrupted." when one of them
  // is cached already.
  BufferRef InsertBuffer(BufferPtr buffer, uint64_t block, uint32_t block_count);

  // Forgets the runs that begin in these blocks without writing them, unless somebody holds a
  // reference.
  void DiscardBuffer(uint64_t block, uint64_t count = 1);
  void DiscardAllBuffers();  // referenced ones too
  // Writes what has changed. Does nothing while a write-back of this holder already runs.
  void FlushBuffers();

  // Writes every changed buffer in its order. One that can't be written stays changed, and so do
  // all that come later in the order: kWriteFailed is raised with the first disk error as its
  // cause.
  virtual void WriteBack() = 0;
  // Called after an operation. Writes what has changed if the cache is over its size. What can't be
  // written stays, and the next flush tells.
  void TrimCache() noexcept;

  // A run in memory. Stands in the cache's list while nobody references it, and among its owner's
  // changed runs until it's written.
  struct Buffer : LRUList<Buffer> {
    FileSystemBufferHolder* owner = nullptr;
    uint64_t first_block = 0;  // counted as the owner counts
    uint32_t block_count = 0;
    uint32_t references = 0;
    bool is_new = false;                // wasn't read from the disk, nor written since
    WriteOrder order = kWriteNormally;  // of a changed run
    ChangedHook changed;
    uint8_t* data = nullptr;
    uint64_t allocated = 0;  // bytes in all, which count against the cache's size
    std::unique_ptr<uint8_t[]> memory;

    bool IsChanged() const { return changed.is_linked(); }
    // Of several changes the last in the order counts. What goes first stays there: whatever is
    // done to it, nothing leads to it yet.
    void MarkChanged(WriteOrder wanted) {
      if (is_new) wanted = kWriteFirst;
      if (IsChanged() && (order == kWriteFirst || order >= wanted)) return;
      changed.unlink();
      order = wanted;
      owner->changed_.insert(*this);
    }
    void MarkWritten() {
      changed.unlink();
      is_new = false;
    }
  };

 protected:
  struct GoesBefore {
    bool operator()(const Buffer& a, const Buffer& b) const {
      return std::pair(a.order, a.first_block) < std::pair(b.order, b.first_block);
    }
  };
  // A run enters and leaves it without taking memory, so that no change fails on its way.
  using ChangedRuns = boost::intrusive::set<
      Buffer, boost::intrusive::member_hook<Buffer, ChangedHook, &Buffer::changed>,
      boost::intrusive::compare<GoesBefore>, boost::intrusive::constant_time_size<false>>;

  // Whether the last write-back failed.
  bool HasFailed() const { return retry_size_ != 0; }

  std::map<uint64_t, BufferPtr> buffers_;  // by first block
  ChangedRuns changed_;                    // in the order in which they go to the disk

 private:
  friend FileSystemCache;
  void CheckFree(uint64_t block, uint32_t block_count) const;

  const boost::shared_ptr<FileSystemCache> cache_;
  const uint32_t block_size_;
  bool write_back_running_ = false;
  bool write_back_wanted_ = false;  // the cache is full, and has changed buffers among the oldest
  uint64_t retry_size_ = 0;         // after a failure: the size of the cache for the next try
  Common::Mutex mutex_;
};

// A counted reference to a cached run; may be empty. The data stay in place while one exists.
class FileSystemBufferHolder::BufferRef {
 public:
  BufferRef() = default;
  explicit BufferRef(Buffer& buffer) : buffer_(&buffer) {
    if (buffer.references++ == 0) buffer.unlink();
  }
  BufferRef(const BufferRef& other) : buffer_(other.buffer_) {
    if (buffer_) ++buffer_->references;
  }
  BufferRef(BufferRef&& other) noexcept : buffer_(std::exchange(other.buffer_, nullptr)) {}
  BufferRef& operator=(BufferRef other) noexcept {
    std::swap(buffer_, other.buffer_);
    return *this;
  }
  ~BufferRef() { Release(); }

  explicit operator bool() const { return buffer_; }
  const uint8_t* Data() const { return buffer_->data; }
  uint64_t FirstBlock() const { return buffer_->first_block; }
  uint32_t BlockCount() const { return buffer_->block_count; }
  uint64_t Size() const { return uint64_t(buffer_->block_count) * buffer_->owner->BlockSize(); }

  // The structure that lies `offset` bytes into the data. Raises "The file is corrupted." unless
  // it lies there whole. A temporary reference gives a copy, since the run may go with it.
  template <class T>
  const T& At(uint64_t offset) const& {
    return *Find<T>(offset);
  }
  template <class T>
  T At(uint64_t offset) const&& {
    return *Find<T>(offset);
  }
  void CheckRange(uint64_t offset, uint64_t size) const;

  // Gives the data for a change that follows at once: the next write-back takes the run along. Take
  // it anew after a flush.
  uint8_t* Change(WriteOrder order = kWriteNormally) {
    buffer_->MarkChanged(order);
    return buffer_->data;
  }
  template <class T>
  T& Change(uint64_t offset, WriteOrder order = kWriteNormally) {
    T& found = *Find<T>(offset);
    buffer_->MarkChanged(order);
    return found;
  }
  // Whether it's changed, and goes to the disk in this order. Of kWriteFirst: nothing on the disk
  // leads to it yet. Of kWriteLosers: what moves here from another run would be in neither of them
  // for a moment, so flush before.
  bool Awaits(WriteOrder order) const { return buffer_->IsChanged() && buffer_->order == order; }
  // Whether a change for which the order counts can go to the disk there, or only after a flush of
  // earlier ones, which have another place in the order. A new run goes first in any case.
  bool MayGo(WriteOrder wanted) const {
    const WriteOrder order = buffer_->order;
    return !buffer_->IsChanged() || buffer_->is_new || order == wanted ||
           (order != kWriteFirst && order < kWriteTakers);
  }

  // 16 bytes for the owner's notes on the run, such as a checksum that was verified. They are 0
  // when the run is loaded, and go with it.
  uint8_t* Notes() const { return buffer_->data + Size(); }

  void Release();

 private:
  template <class T>
  T* Find(uint64_t offset) const {
    static_assert(alignof(T) == 1, "what lies on a disk is made of bytes and boost::endian types");
    CheckRange(offset, sizeof(T));
    return reinterpret_cast<T*>(buffer_->data + offset);
  }

  Buffer* buffer_ = nullptr;
};
