#include <cstring>

#include "core/common/file_errors.h"
#include "core/fdisk/snapshot_volume.h"
#include "core/file/filesys/framework/errors.h"
#include "core/file/filesys/framework/volume_blocks.h"

// How what has changed reaches the disk.

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/framework/write_back"};

constexpr uint32_t kWriteProtected = 0x10D008;  // what a protected disk answers

constexpr Common::Failure kUnfinishedChange{
    Common::kReadOnly.code, u"A change of the volume could not be completed. Check it first."};

}  // namespace

void VolumeBlocks::BeginChange() {
  if (needs_check_) throw Common::Error(kHere.At(), kUnfinishedChange);
  ReservedMemoryGuard::SetAside();
  if (gate_ == Gate::kOpen) return;
  gate_ = Gate::kOpening;
  try {
    PrepareToWrite();
    TestWriting();
  } catch (const Common::Error& error) {
    // After another failure, the next flush writes what was changed before it.
    if (error.Code() == Common::kReadOnly.code) gate_ = Gate::kClosed;
    throw;
  }
  gate_ = Gate::kOpen;
}

void VolumeBlocks::PrepareToWrite() {
  if (!overlay_) return;
  auto* snapshot = dynamic_cast<Fdisk::SnapshotVolume*>(overlay_.get());
  const Common::Error error = snapshot ? snapshot->SetSnapshotHandle() : Common::NoError;
  if (!snapshot || error.Code() != 0) {
    throw Common::Error(kFileSystemSource.Stored(399), Common::kWriteFailed, error);
  }
  overlay_.reset();
}

void VolumeBlocks::TestWriting() {
  if (writing_tested_) return;
  const BufferPtr copy = NewBuffer(BlockSize(), BlockSize());
  ReadFromDisk(copy->data, 0, 1, kHere.At());
  WriteToDisk(copy->data, 0, 1, kFileSystemSource.Stored(450, "PrepareToWriteBuffer"));
  writing_tested_ = true;
}

void VolumeBlocks::WriteToDisk(const void* from, uint64_t block, uint64_t count,
                               const Common::ErrorLocation& at) {
  // Whoever changed something has gone round the gate.
  if (gate_ == Gate::kClosed) throw Common::Error(kHere.At(), Common::kReadOnly);
  const Common::Error error =
      ReadDisk().IoOp(Fdisk::kWrite, partition_start_ + block, const_cast<void*>(from), count);
  disk_unflushed_ = true;
  if (error.Code() == 0) return;
  throw Common::Error(
      at, error.Code() == kWriteProtected ? Common::kReadOnly : Common::kWriteFailed, error);
}

void VolumeBlocks::WriteBlocks(const uint8_t* from, uint64_t block, uint64_t count) {
  WriteToDisk(from, block, count, kHere.At());
}

void VolumeBlocks::WriteBack() {
  try {
    WriteChanges();
  } catch (const Common::Error&) {
    // Until the disk knows that files are removed, it still leads to their blocks. So the first
    // failure forgets none: all of them are written once more.
    if (!HasFailed() || !ForgetFreedBlocks()) throw;
    WriteChanges();
  }
  lost_names_.clear();
  if (!HasSpaceToFree()) return;
  FlushDisk();
  for (auto& [kind, space] : freed_later_) {
    space.FreeAll([&](uint64_t first, uint64_t count) { Free(kind, first, count); });
  }
  WriteChanges();
}

void VolumeBlocks::WriteChanges() {
  FlushMetadata();
  WriteBuffers();
}

// Drops what the cache has of removed files, and returns whether there are any. Else a block that
// can't be written would keep all that comes later from the disk, although its file is gone.
bool VolumeBlocks::ForgetFreedBlocks() {
  bool has_any = false;
  for (const auto& [kind, space] : freed_later_) {
    const uint32_t blocks = BlocksOfFreed(kind);
    if (blocks == 0) continue;
    space.ForEach([&](uint64_t first, uint64_t count) {
      DiscardBuffer(first * blocks, count * blocks);
      has_any = true;
    });
  }
  return has_any;
}

void VolumeBlocks::WriteBuffers() {
  for (auto next = changed_.begin(); next != changed_.end();) {
    const WriteOrder order = next->order;
    if (order != kWriteFirst) FlushDisk();
    Common::FirstFailure failure;
    while (next != changed_.end() && next->order == order) {
      const auto first = next;
      uint64_t end = first->first_block;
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
void VolumeBlocks::WriteTogether(ChangedRuns::iterator first, ChangedRuns::iterator end,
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
    WriteBlocks(copy->data, first->first_block, count);
  }
  while (first != end) first++->MarkWritten();
}

void VolumeBlocks::WriteNewBuffer(const BufferRef& run) {
  WriteBlocks(run.Data(), run.FirstBlock(), run.BlockCount());
  buffers_.find(run.FirstBlock())->second->MarkWritten();
}

void VolumeBlocks::WriteBefore(BufferRef& taker, BufferRef& loser) {
  if (taker.FirstBlock() == loser.FirstBlock()) return;
  if (!taker.MayGo(kWriteTakers) || !loser.MayGo(kWriteLosers)) FlushBuffers();
  taker.Change(kWriteTakers);
  loser.Change(kWriteLosers);
}

void VolumeBlocks::WriteBeforeLosers(BufferRef& taker) {
  if (!taker.MayGo(kWriteTakers)) FlushBuffers();
  taker.Change(kWriteTakers);
}

void VolumeBlocks::WriteAfterTakers(BufferRef& loser) {
  if (!loser.MayGo(kWriteLosers)) FlushBuffers();
  loser.Change(kWriteLosers);
}

void VolumeBlocks::FlushDisk() {
  if (!disk_unflushed_) return;
  const Common::Error error = ReadDisk().IoOp(Fdisk::kFlush, 0, nullptr, 0);
  if (error.Code() != 0) throw Common::Error(kHere.At(), Common::kWriteFailed, error);
  disk_unflushed_ = false;
}

void VolumeBlocks::FlushLostName(uint64_t directory, size_t name, const BufferRef& block) {
  const auto lost = lost_names_.find({directory, name});
  if (lost != lost_names_.end() && lost->second != block.FirstBlock()) FlushBuffers();
}

void VolumeBlocks::FreeLater(uint32_t kind, uint64_t first, uint64_t count) {
  freed_later_[kind].Add(first, count);
}

bool VolumeBlocks::IsFreedLater(uint32_t kind, uint64_t first, uint64_t count) const {
  const auto waiting = freed_later_.find(kind);
  return waiting != freed_later_.end() && waiting->second.HasAny(first, count);
}

uint64_t VolumeBlocks::CountFreedLater(uint32_t kind) const {
  const auto waiting = freed_later_.find(kind);
  return waiting == freed_later_.end() ? 0 : waiting->second.Count();
}

void VolumeBlocks::Free(uint32_t, uint64_t, uint64_t) {
  throw Common::Error(kHere.At(), Common::kNotSupported);
}

bool VolumeBlocks::HasSpaceToFree() const {
  return std::ranges::any_of(freed_later_, [](const auto& kind) { return !kind.second.IsEmpty(); });
}
