#include "core/file/filesys/framework/buffer_holder.h"

#include <boost/smart_ptr/make_shared.hpp>
#include <boost/smart_ptr/weak_ptr.hpp>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/allocation_guard.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/framework/buffer_holder"};

constexpr uint64_t kCacheSize = 16 << 20;
constexpr uint64_t kGrowthBeforeRetry = 1 << 20;
constexpr uint64_t kSpareBytes = 16;

}  // namespace

// Knows how much memory the buffers of its holders take, and which of them nobody uses.
class FileSystemBufferHolder::FileSystemCache {
 public:
  uint64_t Size() const { return total_; }
  bool IsOverfull() const { return total_ > kCacheSize; }

  void Add(const Buffer& buffer) {
    const Common::ScopedLock lock(mutex_);
    total_ += buffer.allocated;
    EvictAfter(buffer);
  }

  // The last reference has gone, and the buffer may go with it.
  void Release(Buffer& buffer) {
    buffer.MoveToFront(unused_);
    EvictAfter(buffer);
  }

  void Free(Buffer& buffer) {
    total_ -= buffer.allocated;
    buffer.owner->buffers_.erase(buffer.first_block);
  }

  // Drops the oldest until the rest fits. A changed buffer holds the only copy, so it stays. Its
  // owner writes it back soon, or newer ones would have to go again and again.
  void Evict() {
    for (auto next = unused_.end(); IsOverfull() && next != unused_.begin();) {
      Buffer& buffer = *--next;
      if (buffer.IsChanged()) buffer.owner->write_back_wanted_ = true;
      if (buffer.IsChanged() || buffer.owner->write_back_running_) continue;
      ++next;
      Free(buffer);
    }
  }

 private:
  // While its owner writes back, all of the owner's buffers stay, and after a failure most of them.
  // Using thousands of things then would look through them each time.
  void EvictAfter(const Buffer& buffer) {
    const FileSystemBufferHolder& owner = *buffer.owner;
    if (!owner.write_back_running_ && total_ >= owner.retry_size_) Evict();
  }

  LRUList<Buffer>::Head unused_;
  uint64_t total_ = 0;
  Common::Mutex mutex_;
};

boost::shared_ptr<FileSystemBufferHolder::FileSystemCache>
FileSystemBufferHolder::GetFileSystemCache(uint32_t key) {
  static std::map<uint32_t, boost::weak_ptr<FileSystemCache>> caches;
  boost::weak_ptr<FileSystemCache>& known = caches[key];
  boost::shared_ptr<FileSystemCache> cache = known.lock();
  if (!cache) known = cache = boost::make_shared<FileSystemCache>();
  return cache;
}

FileSystemBufferHolder::FileSystemBufferHolder(boost::shared_ptr<FileSystemCache> cache,
                                               uint32_t block_size)
    : cache_(std::move(cache)), block_size_(block_size) {}

FileSystemBufferHolder::~FileSystemBufferHolder() {
  DiscardAllBuffers();
}

FileSystemBufferHolder::BufferRef FileSystemBufferHolder::FindBuffer(uint64_t block) {
  const Common::ScopedLock lock(mutex_);
  const auto found = buffers_.find(block);
  return found == buffers_.end() ? BufferRef() : BufferRef(*found->second);
}

FileSystemBufferHolder::BufferPtr FileSystemBufferHolder::NewBuffer(uint64_t bytes,
                                                                    uint32_t alignment,
                                                                    uint32_t offset) {
  // Half of the firmware's address space; a damaged volume can ask for any size.
  constexpr uint64_t kLargest = 0x7FFFFFFF;
  const uint64_t around = uint64_t(alignment) - 1 + offset + kSpareBytes;
  if (around > kLargest || bytes > kLargest - around) AllocationGuard::NewHandlerImpl();

  auto buffer = std::make_unique<Buffer>();
  buffer->memory.reset(new uint8_t[bytes + around]);
  buffer->allocated = bytes + around + sizeof(Buffer);
  const auto address = reinterpret_cast<uintptr_t>(buffer->memory.get());
  buffer->data = buffer->memory.get() + (0 - address) % alignment + offset;
  memset(buffer->data + bytes, 0, kSpareBytes);
  return buffer;
}

FileSystemBufferHolder::BufferRef FileSystemBufferHolder::InsertBuffer(BufferPtr buffer,
                                                                       uint64_t block,
                                                                       uint32_t block_count) {
  const Common::ScopedLock lock(mutex_);
  CheckFree(block, block_count);
  buffer->owner = this;
  buffer->first_block = block;
  buffer->block_count = block_count;
  Buffer& added = *buffers_.emplace(block, std::move(buffer)).first->second;
  BufferRef reference(added);
  cache_->Add(added);
  return reference;
}

// Raises unless no cached run holds one of the blocks.
void FileSystemBufferHolder::CheckFree(uint64_t block, uint32_t block_count) const {
  const auto next = buffers_.lower_bound(block);
  bool free = next == buffers_.end() || next->first - block >= block_count;
  if (next != buffers_.begin()) {
    const Buffer& before = *std::prev(next)->second;
    free = free && block - before.first_block >= before.block_count;
  }
  if (!free) throw Common::Error(kHere.At(), Common::kFileCorrupted);
}

void FileSystemBufferHolder::DiscardBuffer(uint64_t block, uint64_t count) {
  const Common::ScopedLock lock(mutex_);
  for (auto next = buffers_.lower_bound(block);
       next != buffers_.end() && next->first - block < count;) {
    Buffer& buffer = *next++->second;
    if (buffer.references == 0) cache_->Free(buffer);
  }
}

void FileSystemBufferHolder::DiscardAllBuffers() {
  const Common::ScopedLock lock(mutex_);
  while (!buffers_.empty()) cache_->Free(*buffers_.begin()->second);
}

void FileSystemBufferHolder::FlushBuffers() {
  const Common::ScopedLock lock(mutex_);
  if (write_back_running_) return;
  write_back_running_ = true;
  try {
    WriteBack();
  } catch (...) {
    write_back_running_ = false;
    retry_size_ = cache_->Size() + kGrowthBeforeRetry;
    throw;
  }
  write_back_running_ = false;
  write_back_wanted_ = false;
  retry_size_ = 0;
}

void FileSystemBufferHolder::TrimCache() noexcept {
  // A broken disk would take its time after each operation.
  if (!write_back_wanted_ || cache_->Size() < retry_size_) return;
  try {
    FlushBuffers();
  } catch (...) {
  }
  cache_->Evict();
}

void FileSystemBufferHolder::BufferRef::CheckRange(uint64_t offset, uint64_t size) const {
  if (offset > Size() || size > Size() - offset) {
    throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
}

void FileSystemBufferHolder::BufferRef::Release() {
  Buffer* buffer = std::exchange(buffer_, nullptr);
  if (!buffer) return;
  if (buffer->references > 1) {
    --buffer->references;
  } else {
    buffer->references = 0;
    buffer->owner->cache_->Release(*buffer);
  }
}
