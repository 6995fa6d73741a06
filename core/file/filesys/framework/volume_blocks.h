#pragma once

#include <map>
#include <memory>
#include <utility>

#include "core/fdisk/disk.h"
#include "core/file/filesys/framework/allocation_guard.h"
#include "core/file/filesys/framework/buffer_holder.h"
#include "core/file/filesys/framework/space_to_free.h"

// A driver's way to the blocks of its volume, through the cache and past it. Blocks are the disk's
// own, counted from the start of the volume.
//
// Changing a volume begins with BeginChange. From then on the driver changes cached blocks by
// BufferRef::Change and file data by WriteBytes, and brings what it keeps in records of its own
// into the cache in FlushMetadata.
//
// A power cut or a failing disk costs nothing that was there:
// - An operation first reads and holds all that it will change. What fails then leaves the volume
//   as it was. The rest goes into Complete.
// - Each changed block says when it goes to the disk, see WriteOrder: what is new before what names
//   it, and what loses something after what takes it over.
// - What the volume gives up goes to FreeLater, and nothing else takes its place until the disk has
//   forgotten it.
class VolumeBlocks : public FileSystemBufferHolder {
 public:
  // The volume is `volume_size` blocks of the disk from `partition_start` on. Reads nothing.
  VolumeBlocks(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t volume_size,
               uint32_t cache_key);
  ~VolumeBlocks() override;

  // The disk ends with the driver.
  void OwnDisk(std::unique_ptr<Fdisk::SimpleDisk> disk) { owned_disk_ = std::move(disk); }

  Fdisk::SimpleDisk& Disk() const { return disk_; }
  uint64_t PartitionStart() const { return partition_start_; }
  uint64_t VolumeSize() const { return volume_size_; }  // in blocks

  // --- What the driver answers

  // Called before the volume's first change, in memory too. May refuse it, then and whenever it's
  // asked again: a driver that mounted read-only raises kReadOnly, and has changed nothing then.
  // May write itself, and must bear to be repeated after a failure. A driver that replays its
  // journal in memory calls the one here before it writes: the volume is then read from its own
  // disk again, or the change is refused.
  virtual void PrepareToWrite();
  // Brings into the cache what the driver keeps outside it.
  virtual void FlushMetadata() {}
  // Writes changed blocks that lie together: to their own place, unless the driver keeps some of
  // them at several.
  virtual void WriteBlocks(const uint8_t* from, uint64_t block, uint64_t count);
  // Makes free what was given to FreeLater: all of it or, when it raises, nothing.
  virtual void Free(uint32_t kind, uint64_t first, uint64_t count);
  // How many blocks of the disk one of this kind is, if they lie one behind the other from the
  // volume's start on; else 0. What the cache has of them is forgotten when it can't be written.
  virtual uint32_t BlocksOfFreed(uint32_t) const { return 0; }

  // --- Reading and writing

  // Gives the run of blocks through the cache. With `no_read` a run that isn't cached comes without
  // its contents, for a caller who overwrites all of it. Blocks outside the volume, or another
  // count than the run is cached with, raise "The file is corrupted.".
  BufferRef GetBuffer(uint64_t block, uint64_t count, bool no_read = false);

  // These move large runs of file data straight between the disk and the caller's memory; cached
  // blocks are taken from the cache, or changed there. The same errors as GetBuffer.
  //
  // Memory aligned to the block size is filled in one request for each stretch without cached
  // blocks. For other memory the last chunk goes through the cache: chunks are the runs in which
  // the driver itself caches file data, `chunk_size` blocks (a power of two) from `chunk_base` on,
  // which is at or below `block`.
  void ReadNoCache(void* to, uint64_t block, uint64_t count, uint64_t chunk_size,
                   uint64_t chunk_base);
  void WriteNoCache(const void* from, uint64_t block, uint64_t count);
  // Copies the volume's first block for a driver's constructor, and reads it when the probe passed
  // none. It stays out of the cache, where the driver may keep it in a longer run.
  BufferPtr CopyFirstBlock(const uint8_t* passed);
  // Reads any bytes of one run of the disk, `offset` counted from the start of the volume. Whole
  // blocks go through ReadNoCache, the rest through the cache by whole chunks. `done` grows by the
  // bytes that came, also before a failure.
  void ReadBytes(void* to, uint64_t offset, uint64_t count, uint64_t chunk_size,
                 uint64_t chunk_base, uint32_t* done = nullptr);
  // Writes any bytes of one run of the disk, as ReadBytes reads them. What lies at `filled`, a
  // place on the volume like `offset`, or behind it counts as zeros, whatever the disk holds:
  // chunks from there on aren't read, and what the write leaves free of a chunk becomes zeros.
  void WriteBytes(const void* from, uint64_t offset, uint64_t count, uint64_t chunk_size,
                  uint64_t chunk_base, uint64_t filled, uint32_t* done = nullptr);
  void WriteZeros(uint64_t block, uint64_t count);

  // Lets the volume read as if its journal had been replayed, without writing to it. The mask has a
  // bit for each type of the resize engine that may be tried. Raises kFileCorrupted when that isn't
  // possible, which is always so far.
  void VirtualJournalReplay(uint32_t type_mask);

  // --- The write gate

  // Whoever changes the volume passes the gate before each operation, as the handles and streams do
  // for their callers. Raises kReadOnly when nothing may change. Nothing is written before.
  void BeginChange();
  // The volume was left as if nobody used it: the next change begins with PrepareToWrite again.
  void EndChanges() { gate_ = Gate::kClosed; }
  // Writes a block as it lies on the disk, so that a protected disk refuses the change instead of
  // losing it later. BeginChange does that behind PrepareToWrite, which calls it itself before it
  // changes something in memory.
  void TestWriting();

  // Makes a change that nothing should stop any more: all that can fail was read and held before,
  // and memory is set aside for it. When it fails all the same, half of it may be done. The volume
  // then takes no more changes, and must stay marked as in use, so that its own system checks it.
  template <class Operation>
  void Complete(Operation&& operation) {
    const ReservedMemoryGuard guard;
    try {
      operation();
    } catch (...) {
      RequireCheck();
      throw;
    }
  }
  void RequireCheck() { needs_check_ = true; }
  bool NeedsCheck() const { return needs_check_; }

  // --- What is no longer used

  // Frees blocks, inodes or whatever the driver numbers as soon as the disk names them no more.
  // `kind` is the driver's own number for what they are; lower kinds are freed first. Raises "The
  // file is corrupted." before any change when something of it waits already.
  void FreeLater(uint32_t kind, uint64_t first, uint64_t count = 1);
  // Whether some of it waits for that.
  bool IsFreedLater(uint32_t kind, uint64_t first, uint64_t count = 1) const;
  uint64_t CountFreedLater(uint32_t kind) const;

  // --- The way of changes to the disk

  // Writes the driver's records and the cache, in their order, and then frees what waits for that.
  // Stops where something can't be written, since what comes later relies on it.
  void WriteBack() override;
  // Writes the cache's changed blocks alone, in their order. A block that can't be written stops
  // those behind it in the order, and stays changed like them.
  void WriteBuffers();
  // Writes a new run at once, as it is. What comes into it from then on has its own place in the
  // order.
  void WriteNewBuffer(const BufferRef& run);
  // Waits until the disk has really stored what was written to it, for where one thing must be
  // there before the next. What is still in the cache needs FlushBuffers before.
  void FlushDisk();

  // Called before something moves from one cached run to another. What follows changes both, and
  // the disk gets `taker` first, so that it never lacks what moves. Flushes before if earlier
  // changes want another order; when that fails, nothing may move.
  void WriteBefore(BufferRef& taker, BufferRef& loser);
  // Called before a change of one run alone, which gets its place in the same order: what moves
  // next may rely on what the run gains, such as a new directory's name, or has left what it loses,
  // such as a removed directory's.
  void WriteBeforeLosers(BufferRef& taker);
  void WriteAfterTakers(BufferRef& loser);
  // Notes that a block of a directory loses a name, which the disk may show there until the next
  // write-back. Names are known by their hashes.
  void RememberLostName(uint64_t directory, size_t name, const BufferRef& block) {
    lost_names_[{directory, name}] = block.FirstBlock();
  }
  // A block is about to get the name. If another one has lost it, that is brought to the disk
  // first, which would show it twice after a power cut.
  void FlushLostName(uint64_t directory, size_t name, const BufferRef& block);

 protected:
  bool HasSpaceToFree() const;
  bool ReadsAhead() const;  // whether the disk may
  uint64_t PrefetchBlocks(uint64_t block, uint64_t count);

 private:
  enum class Gate : uint8_t { kClosed, kOpening, kOpen };

  void CheckRange(uint64_t block, uint64_t count) const;
  void ReadNoCacheAligned(uint8_t* to, uint64_t block, uint64_t count);
  uint64_t UncachedCount(uint64_t block, uint64_t count);
  BufferRef CachedRun(uint64_t block);
  Fdisk::SimpleDisk& ReadDisk() const { return overlay_ ? *overlay_ : disk_; }
  void ReadFromDisk(void* to, uint64_t block, uint64_t count,
                    const Common::ErrorLocation& at) const;
  void WriteChanges();
  bool ForgetFreedBlocks();
  void WriteTogether(ChangedRuns::iterator first, ChangedRuns::iterator end, uint64_t count);
  void WriteToDisk(const void* from, uint64_t block, uint64_t count,
                   const Common::ErrorLocation& at);

  Fdisk::SimpleDisk& disk_;
  std::unique_ptr<Fdisk::SimpleDisk> owned_disk_;
  std::unique_ptr<Fdisk::SimpleDisk> overlay_;  // what a replay put in the disk's place
  const uint64_t partition_start_;
  const uint64_t volume_size_;
  Gate gate_ = Gate::kClosed;
  bool writing_tested_ = false;
  bool needs_check_ = false;
  bool disk_unflushed_ = false;                  // holds writes that it may not have stored yet
  std::map<uint32_t, SpaceToFree> freed_later_;  // by kind
  // The block that had a name of a directory, since the last write-back.
  std::map<std::pair<uint64_t, size_t>, uint64_t> lost_names_;
};
