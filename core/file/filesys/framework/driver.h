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

class file_restore_object;
struct BackupRequest;
struct RestoreRequest;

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
// Unmounting is the destructor. It calls ClearDirectoryCache, then Flush with its errors caught,
// then frees the driver's own state; the base drops what is left unwritten. It doesn't throw.
//
// Changing a volume begins with PrepareToWrite. From then on the driver changes cached blocks by
// BufferRef::Change and file data by WriteBytes, and brings what it keeps in records of its own
// into the cache in FlushMetadata.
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
  virtual void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) = 0;  // in bytes
  // At most `units` with the terminating 0.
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
  // Writes a changed buffer: to its own place, unless the driver keeps it at several.
  virtual void WriteBackBuffer(Buffer& buffer) { WriteBuffer(buffer, buffer.first_block); }

  // "DMNT" flushes, "GFST" asks for the type, "GSYP" for the number. A driver handles its own codes
  // and passes on the others.
  virtual void IOCTL(ioctl_request* request);

  // The write gate: whoever changes the volume passes it before each operation, as the handles and
  // streams do for their callers. Raises kReadOnly when nothing may change.
  void BeginChange();
  // Brings everything to the disk: the files that are open for writing, the driver's own records,
  // the cache. A failure stops none of the others, and the first one is raised at the end. So after
  // a success all that was written before is safe, by streams that are closed already too; those
  // have no other way to report a failure, nor has the unmount.
  void Flush() override;
  void WriteBack() override;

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

  // For WriteBackBuffer: writes the buffer's data at the block given, which may be another than its
  // own. It counts as clean only after a success.
  void WriteBuffer(Buffer& buffer, uint64_t at_block);
  // Where one thing must be on the disk before the next: waits until the disk has really stored
  // what was written to it. What is still in the cache needs FlushBuffers before.
  void FlushDisk();
  // For failures with nobody to tell, in a destructor for instance: the next Flush raises the
  // first.
  void KeepFailure(const Common::Error& error);

  // The directory that the cache keeps for the id. Holds no reference for the caller: who keeps it
  // beyond the operation, as cursors and files do, takes one (boost::intrusive_ptr).
  DirectoryObject* OpenCachedDirectory(uint64_t id);
  // The directory with a path from the root, such as u"/boot/efi"; held as above.
  DirectoryObject* LookupDirectory(const std::u16string& path);
  // The same from a directory on, with a path such as u"boot/efi".
  DirectoryObject* LookupDirectory(DirectoryObject& from, const std::u16string& path);
  void ClearDirectoryCache();

  // --- Changes that concern several directories, for the handles, which pass the write gate
  // before. Paths are absolute, such as u"/boot/efi"; the handle knows the way to their
  // directories.

  using DirectoryFinder = std::function<DirectoryObject*(const std::u16string& path)>;
  // Also moves. A file takes the place of one that has the name already, which is lost only after
  // that has succeeded.
  void Rename(const DirectoryFinder& find, const std::u16string& from, const std::u16string& to);
  void RemoveDir(const DirectoryFinder& find, const std::u16string& path);  // an empty one
  void CreateHardLink(const DirectoryFinder& find, const std::u16string& link,
                      const std::u16string& existing);
  void CreateSymLink(const DirectoryFinder& find, const std::u16string& link,
                     const std::u16string& target);

  // --- One entry with all that the driver knows of it; see backup.h

  // The entry is one of the directory's; none: the directory itself.
  void Backup(DirectoryObject& directory, IteratorObject* entry, const BackupRequest& request);
  void Restore(DirectoryObject& directory, const std::u16string& name,
               const RestoreRequest& request);
  // Creates the entry, or empties the file that has the name, and takes its backup's streams.
  std::unique_ptr<file_restore_object> OpenRestoreTarget(DirectoryObject& parent,
                                                         const std::u16string& name, bool directory,
                                                         uint32_t options);

  // After what the driver itself changed about names.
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
  class RestoreTarget;

  void CheckRange(uint64_t block, uint64_t count) const;
  void ReadNoCacheAligned(uint8_t* to, uint64_t block, uint64_t count);
  uint64_t UncachedCount(uint64_t block, uint64_t count);
  Fdisk::SimpleDisk& ReadDisk() const { return overlay_ ? *overlay_ : disk_; }
  bool ReadsAhead() const;  // whether the disk may
  uint64_t PrefetchBlocks(uint64_t block, uint64_t count);
  BufferRef CachedRun(uint64_t block);
  void WriteToDisk(const void* from, uint64_t block, uint64_t count,
                   const Common::ErrorLocation& at);
  void TrimDirectories(DirectoryObject& keep);
  void RenameFile(DirectoryObject& from, const std::u16string& name, DirectoryObject& to,
                  const std::u16string& new_name);

  Fdisk::SimpleDisk& disk_;
  std::unique_ptr<Fdisk::SimpleDisk> owned_disk_;
  std::unique_ptr<Fdisk::SimpleDisk> overlay_;  // what a replay put in the disk's place
  const uint64_t partition_start_;
  const uint64_t volume_size_;
  bool change_begun_ = false;
  bool writing_tested_ = false;
  bool disk_unflushed_ = false;  // holds writes that it may not have stored yet
  Common::Error kept_failure_;
  uint32_t running_operations_ = 0;
  Mutex mutex_;

  std::map<uint64_t, std::unique_ptr<DirectoryObject>> directories_;
  LRUList<DirectoryObject>::Head recent_directories_;
  std::map<std::u16string, uint64_t> known_paths_;  // u"boot/efi" to the directory's id
  LRUList<FileObject>::Head written_files_;         // open for writing
};

using FileSystemDriverRef = boost::intrusive_ptr<FileSystemDriver>;
