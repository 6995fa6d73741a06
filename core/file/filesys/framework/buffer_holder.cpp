#include "core/file/filesys/framework/buffer_holder.h"

#include <boost/smart_ptr/make_shared.hpp>
#include <boost/smart_ptr/weak_ptr.hpp>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/allocation_guard.h"
#include "core/file/filesys/framework/errors.h"

namespace {

constexpr Common::SourceFile kHere = kFileSystemSource;

constexpr uint64_t kCacheSize = 16 << 20;
constexpr uint64_t kSpareBytes = 16;

}  // namespace

// Knows how much memory the buffers of its holders take, and which of them nobody uses.
class FileSystemBufferHolder::FileSystemCache {
 public:
  void Add(const Buffer& buffer) {
    const Common::ScopedLock lock(mutex_);
    const bool was_full = total_ > kCacheSize;
    total_ += buffer.allocated;
    Evict(!was_full);
  }

  // The last reference has gone, and the buffer may go with it.
  void Release(Buffer& buffer) {
    buffer.MoveToFront(unused_);
    Evict(buffer.dirty);
  }

  void Free(Buffer& buffer) {
    total_ -= buffer.allocated;
    buffer.owner->buffers_.erase(buffer.first_block);
  }

 private:
  // Drops the oldest until the rest fits. A changed buffer is kept as long as it can't be written,
  // since it holds the only copy; `write` tells whether to try, which a broken disk makes slow.
  void Evict(bool write) {
    const FileSystemBufferHolder* failed = nullptr;
    for (auto next = unused_.end(); total_ > kCacheSize && next != unused_.begin();) {
      Buffer& buffer = *--next;
      FileSystemBufferHolder& owner = *buffer.owner;
      if (owner.write_back_running_) continue;
      if (buffer.dirty && write && &owner != failed) {
        // Writing can free other buffers, but not one that is referenced.
        ++buffer.references;
        if (!owner.TryFlushBuffers()) failed = &owner;
        --buffer.references;
      }
      if (buffer.dirty) continue;
      ++next;
      Free(buffer);
    }
  }

  LRUList<Buffer>::Head unused_;
  uint64_t total_ = 0;
  Mutex mutex_;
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
  if (bytes > kLargest - around) AllocationGuard::NewHandlerImpl();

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
  buffer->owner = this;
  buffer->first_block = block;
  buffer->block_count = block_count;
  const auto [place, added] = buffers_.emplace(block, std::move(buffer));
  if (!added) throw Common::Error(kHere.At(), Common::kFileCorrupted);
  BufferRef reference(*place->second);
  cache_->Add(*place->second);
  return reference;
}

void FileSystemBufferHolder::DiscardBuffer(uint64_t block) {
  const Common::ScopedLock lock(mutex_);
  const auto found = buffers_.find(block);
  if (found != buffers_.end() && found->second->references == 0) cache_->Free(*found->second);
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
    throw;
  }
  write_back_running_ = false;
}

bool FileSystemBufferHolder::TryFlushBuffers() {
  try {
    FlushBuffers();
    return true;
  } catch (...) {
    return false;
  }
}

void FileSystemBufferHolder::MoveBuffer(BufferRef& buffer, uint64_t new_block) {
  const Common::ScopedLock lock(mutex_);
  const uint64_t old_block = buffer.FirstBlock();
  if (new_block != old_block) {
    // What an unused run holds is about to be overwritten.
    DiscardBuffer(new_block);
    if (buffers_.count(new_block)) throw Common::Error(kHere.At(), Common::kFileCorrupted);
    auto node = buffers_.extract(old_block);
    node.key() = node.mapped()->first_block = new_block;
    buffers_.insert(std::move(node));
  }
  buffer.MarkDirty();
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
