#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "core/common/file_errors.h"
#include "core/common/lock.h"
#include "core/fdisk/disk.h"
#include "core/file/filesys/framework/allocation_guard.h"
#include "core/file/filesys/framework/buffer_holder.h"
#include "core/file/filesys/framework/mount_handler.h"
#include "core/file/filesys/framework/space_to_free.h"

// "GFST": the driver's FSType. Directory handles pass it on to their driver.
struct FileSystemTypeRequest : ioctl_request {
  char16_t name[16];
};

// "GSYP": by which number the volume is registered with the system. Here none is.
struct MountKeyRequest : ioctl_request {
  uint32_t key;
};

// Thrown by a driver's constructor when nothing says that the volume is of its file system.
class NotThisFileSystem : public Common::Error {
 public:
  explicit NotThisFileSystem(const Common::ErrorLocation& at) : Error(at, Common::kFileCorrupted) {}
};

// Base of every file-system driver: one mounted volume. A driver derives from FileSystemDriverPosix
// (posix.h) or FileSystemDriverWindows (windows.h), which make the handles that callers work with,
// and supplies the answers below and the objects of driver_objects.h.
//
// Mounting is the constructor. It throws `NotThisFileSystem` when the volume bears no mark of this
// file system, and from there on a `Common::Error` that tells the user why the volume can't be
// mounted; nothing else, so it bounds every count from the disk before it sizes a container. The
// first block that the probe passes to it is lent for its run only, a filter for the driver's life.
// Nobody holds the driver yet, so it makes no streams or cursors on itself.
//
// Unmounting is the destructor. It calls ClearDirectoryCache, then FlushAtEnd, then frees the
// driver's own state; the base drops what is left unwritten. It doesn't throw.
//
// Changing a volume begins with PrepareToWrite. From then on the driver changes cached blocks by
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
//
// Failures are thrown as `Common::Error`. Callers act on these: kFileNotFound, kOpenFailed for the
// wrong kind (a file for a directory or the reverse), kAlreadyExists, kDiskFull, kEndOfFile,
// kNotSupported.
//
// A new driver begins as a copy of the one in tests/simulated/small_driver.h, which has no more
// than it must, and mounts once it's named in core/file/filesys/mount/factories.cpp.
//
// Blocks are the disk's own, counted from the start of the volume.
class FileSystemDriver : public FileSystemMountHandler, public FileSystemBufferHolder {
 public:
  class FileObject;
  class DirectoryObject;
  class IteratorObject;
  class BackupObject;
  class FileReference;
  class IteratorReference;
  class RootSelfIterator;

  // The volume is `volume_size` blocks of the disk from `partition_start` on. Reads nothing.
  FileSystemDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t volume_size,
                   uint32_t cache_key);
  ~FileSystemDriver() override;

  // The disk ends with the driver.
  void OwnDisk(std::unique_ptr<Fdisk::SimpleDisk> disk) { owned_disk_ = std::move(disk); }

  Fdisk::SimpleDisk& Disk() const { return disk_; }
  uint64_t PartitionStart() const { return partition_start_; }
  uint64_t VolumeSize() const { return volume_size_; }  // in blocks

  // --- What the driver answers

  // A new object for the directory; 0 is the root on every volume.
  virtual std::unique_ptr<DirectoryObject> OpenDirById(uint64_t id) = 0;
  virtual uint64_t GetRootId() = 0;  // the root's own number, which its entry shows as InodeId
  virtual const char* FSType() = 0;  // "FAT32", "Ext4" ...
  // Counts bytes, without what waits to become free.
  virtual void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) = 0;
  // Writes at most `units` with the terminating 0.
  virtual void GetVolumeLabel(char16_t* buffer, uint32_t units) = 0;
  virtual int CompareNames(const file_identifier& a, const file_identifier& b) = 0;
  // Makes paths equal that the volume takes for equal, for comparing them. Gets a whole path at
  // once, with separators. Names that are looked up arrive as they were spelled.
  virtual void NormalizeName(std::u16string&) {}
  virtual bool CanBackup() { return false; }
  virtual bool CanRestore() { return false; }

  // Before the volume's first change, in memory too. May refuse it, then and whenever it's asked
  // again: a driver that mounted read-only raises kReadOnly. May write itself, and must bear to be
  // repeated after a failure. A driver that replays its journal in memory calls the one here before
  // it writes: the volume is then read from its own disk again, or the change is refused.
  virtual void PrepareToWrite();
  // Brings into the cache what the driver keeps outside it.
  virtual void FlushMetadata() {}
  // Writes changed blocks that lie together: to their own place, unless the driver keeps some of
  // them at several.
  virtual void WriteBlocks(const uint8_t* from, uint64_t block, uint64_t count);
  // Makes free what was given to FreeLater: all of it or, when it raises, nothing.
  virtual void Free(uint32_t kind, uint64_t first, uint64_t count);

  // "DMNT" flushes, "GFST" asks for the type, "GSYP" for the number. A driver handles its own codes
  // and passes on the others.
  virtual void IOCTL(ioctl_request* request);

  // The write gate: whoever changes the volume passes it before each operation, as the handles and
  // streams do for their callers. Raises kReadOnly when nothing may change.
  void BeginChange();
  // Brings everything to the disk: the files that are open for writing, the driver's own records,
  // the cache. After a success all that was written before is safe, by streams that are closed
  // already too; those have no other way to report a failure, nor has the unmount. What a failure
  // keeps from the disk stays in memory, and the next flush tries it again.
  void Flush() override;
  // The driver's records and the cache, in their order, and then what is to be freed. Stops where
  // something can't be written, since what comes later relies on it.
  void WriteBack() override;
  // Makes free now what waits for that. False when it's nothing, or when the disk refuses: the next
  // flush tells.
  bool FreeSpace();
  // The same if so many bytes may need it. For an operation that can't be tried again as a whole.
  void MakeRoom(uint64_t bytes);

  // --- What the driver calls

  // The run of blocks through the cache. With `no_read` a run that isn't cached comes without its
  // contents, for a caller who overwrites all of it. Blocks outside the volume, or another count
  // than the run is cached with, raise "The file is corrupted.".
  BufferRef GetBuffer(uint64_t block, uint64_t count, bool no_read = false);

  // Large runs of file data, straight between the disk and the caller's memory; cached blocks are
  // taken from the cache, or changed there. The same errors as GetBuffer.
  //
  // Memory aligned to the block size is filled in one request for each stretch without cached
  // blocks. For other memory the last chunk goes through the cache: chunks are the runs in which
  // the driver itself caches file data, `chunk_size` blocks (a power of two) from `chunk_base` on,
  // which is at or below `block`.
  void ReadNoCache(void* to, uint64_t block, uint64_t count, uint64_t chunk_size,
                   uint64_t chunk_base);
  void WriteNoCache(const void* from, uint64_t block, uint64_t count);
  // For a constructor: the volume's first block, which is read when the probe passed none. It stays
  // out of the cache, where the driver may keep it in a longer run.
  BufferPtr CopyFirstBlock(const uint8_t* passed);
  // For a file's Read: any bytes of one run of the disk, `offset` counted from the start of the
  // volume. Whole blocks go through ReadNoCache, the rest through the cache by whole chunks. `done`
  // grows by the bytes that came, also before a failure.
  void ReadBytes(void* to, uint64_t offset, uint64_t count, uint64_t chunk_size,
                 uint64_t chunk_base, uint32_t* done = nullptr);
  // The same for a file's Write. What lies at `filled`, a place on the volume like `offset`, or
  // behind it counts as zeros, whatever the disk holds: chunks from there on aren't read, and what
  // the write leaves free of a chunk becomes zeros.
  void WriteBytes(const void* from, uint64_t offset, uint64_t count, uint64_t chunk_size,
                  uint64_t chunk_base, uint64_t filled, uint32_t* done = nullptr);
  void WriteZeros(uint64_t block, uint64_t count);

  // For a PrepareToWrite that changes something in memory; else it's done behind it. A block is
  // written as it lies on the disk: so a protected disk refuses the change instead of losing it
  // later.
  void TestWriting();

  // Blocks, inodes or whatever the driver numbers, to be freed as soon as the disk names them no
  // more. `kind` is the driver's own number for what they are; lower kinds are freed first. Raises
  // "The file is corrupted." before any change when something of it waits already.
  void FreeLater(uint32_t kind, uint64_t first, uint64_t count = 1);
  // Whether some of it waits for that.
  bool IsFreedLater(uint32_t kind, uint64_t first, uint64_t count = 1) const;

  // Makes a change that nothing should stop any more: all that can fail was read and held before,
  // and memory is set aside for it. When it fails all the same, half of it may be done. The volume
  // then takes no more changes, and must stay marked as in use, so that its own system checks it.
  template <class Operation>
  void Complete(Operation&& operation) {
    const ReservedMemoryGuard guard;
    try {
      operation();
    } catch (...) {
      needs_check_ = true;
      throw;
    }
  }
  bool NeedsCheck() const { return needs_check_; }

  // Writes the cache's changed blocks alone, in their order. A block that can't be written stops
  // those behind it in the order, and stays changed like them.
  void WriteBuffers();
  // Writes a new run at once, as it is. What comes into it from then on has its own place in the
  // order.
  void WriteNewBuffer(const BufferRef& run);
  // For something that moves from one cached run to another: what follows changes both, and the
  // disk gets `taker` first, so that it never lacks what moves. Flushes before if earlier changes
  // want another order; when that fails, nothing may move.
  void WriteBefore(BufferRef& taker, BufferRef& loser);
  // The same for a change of one run alone: what moves next may rely on what the run gains, such as
  // a new directory's name, or has left what it loses, such as a removed directory's.
  void WriteBeforeLosers(BufferRef& taker);
  void WriteAfterTakers(BufferRef& loser);
  // For names that can move between the blocks of a directory: a block loses one, and the disk may
  // show it there until the next write-back. Names are known by their hashes.
  void RememberLostName(uint64_t directory, size_t name, const BufferRef& block) {
    lost_names_[{directory, name}] = block.FirstBlock();
  }
  // A block is about to get the name. If another one has lost it, that is brought to the disk
  // first, which would show it twice after a power cut.
  void FlushLostName(uint64_t directory, size_t name, const BufferRef& block) {
    const auto lost = lost_names_.find({directory, name});
    if (lost != lost_names_.end() && lost->second != block.FirstBlock()) FlushBuffers();
  }
  // The volume was left as if nobody used it: the next change begins with PrepareToWrite again.
  void EndChanges() { change_begun_ = false; }
  // Where one thing must be on the disk before the next: waits until the disk has really stored
  // what was written to it. What is still in the cache needs FlushBuffers before.
  void FlushDisk();
  // For failures with nobody to tell, in a destructor for instance: the next Flush raises the
  // first.
  void KeepFailure(const Common::Error& error);
  // For the destructor: flushes, and once more if that fails, since nobody else can try again.
  // False when something didn't reach the disk.
  bool FlushAtEnd() noexcept;

  // The directory that the cache keeps for the id. Holds no reference for the caller: who keeps it
  // beyond the operation, as cursors and files do, takes one (boost::intrusive_ptr).
  DirectoryObject* OpenCachedDirectory(uint64_t id);
  // The directory with a path from the root, such as u"/boot/efi"; held as above.
  DirectoryObject* LookupDirectory(const std::u16string& path);
  // The same from a directory on, with a path such as u"boot/efi".
  DirectoryObject* LookupDirectory(DirectoryObject& from, const std::u16string& path);
  // For the destructor. Before, it saves what it still can of files that were closed.
  void ClearDirectoryCache();

  // --- For changes of the tree; see volume_tree.h

  // Before an empty directory is removed: its object holds blocks that the driver is about to free.
  // Refused while somebody uses it, or when it isn't empty.
  void ForgetEmptyDirectory(DirectoryObject& directory);
  // Called after what the driver itself changed about names.
  void ForgetPaths() { known_paths_.clear(); }

  // A stream over an open file, new and the caller's.
  FileReference* CreateFileReference(boost::intrusive_ptr<FileObject> file, bool write,
                                     bool shareWrite);
  // A cursor for callers. Without an object it stands at the end.
  IteratorReference* CreateIteratorReference(std::unique_ptr<IteratorObject> object);

  // Lets the volume read as if its journal had been replayed, without writing to it. The mask has a
  // bit for each type of the resize engine that may be tried. Raises kFileCorrupted when that isn't
  // possible, which is always so far.
  void VirtualJournalReplay(uint32_t type_mask);

  // The same as Run for an operation that can be tried again. When the disk was full, what was
  // removed before may have been waiting to become free. And a file that couldn't be saved when it
  // was closed is in the way of many changes until it is.
  template <class Operation>
  Common::Error RunWithSpace(Operation&& operation) {
    const Common::Error error = Run(operation);
    if (error.Code() == 0) return error;
    const bool may_help =
        SaveClosedFiles() | (error.Code() == Common::kDiskFull.code && FreeSpace());
    return may_help ? Run(operation) : error;
  }

  // Runs one public operation on the volume, with the driver locked and exhausted memory turned
  // into an error, and returns what it raised.
  template <class Operation>
  Common::Error Run(Operation&& operation) {
    const AllocationGuard guard;
    const Common::ScopedLock lock(mutex_);
    Common::Error error;
    ++running_operations_;
    try {
      operation();
    } catch (...) {
      error = CaughtVolumeError();
    }
    if (--running_operations_ == 0) TrimCache();
    return error;
  }

 private:
  void CheckRange(uint64_t block, uint64_t count) const;
  void ReadNoCacheAligned(uint8_t* to, uint64_t block, uint64_t count);
  uint64_t UncachedCount(uint64_t block, uint64_t count);
  Fdisk::SimpleDisk& ReadDisk() const { return overlay_ ? *overlay_ : disk_; }
  bool ReadsAhead() const;  // whether the disk may
  uint64_t PrefetchBlocks(uint64_t block, uint64_t count);
  BufferRef CachedRun(uint64_t block);
  bool HasSpaceToFree() const;
  void WriteTogether(ChangedRuns::iterator first, ChangedRuns::iterator end, uint64_t count);
  void WriteToDisk(const void* from, uint64_t block, uint64_t count,
                   const Common::ErrorLocation& at);
  void TrimDirectories(DirectoryObject& keep);
  void KeepUntilSaved(FileObject& file);
  void Release(FileObject& file);
  void Save(FileObject& file);
  bool SaveClosedFiles();

  Fdisk::SimpleDisk& disk_;
  std::unique_ptr<Fdisk::SimpleDisk> owned_disk_;
  std::unique_ptr<Fdisk::SimpleDisk> overlay_;  // what a replay put in the disk's place
  const uint64_t partition_start_;
  const uint64_t volume_size_;
  bool change_begun_ = false;
  bool writing_tested_ = false;
  bool needs_check_ = false;
  bool disk_unflushed_ = false;                  // holds writes that it may not have stored yet
  std::map<uint32_t, SpaceToFree> freed_later_;  // by kind
  // The block that had a name of a directory, since the last write-back.
  std::map<std::pair<uint64_t, size_t>, uint64_t> lost_names_;
  Common::Error kept_failure_;
  uint32_t running_operations_ = 0;
  Mutex mutex_;

  std::map<uint64_t, std::unique_ptr<DirectoryObject>> directories_;
  LRUList<DirectoryObject>::Head recent_directories_;
  std::map<std::u16string, uint64_t> known_paths_;  // u"boot/efi" to the directory's id
  LRUList<FileObject>::Head written_files_;         // open for writing, or not saved since
};

using FileSystemDriverRef = boost::intrusive_ptr<FileSystemDriver>;
