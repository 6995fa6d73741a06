#pragma once

#include <map>
#include <memory>
#include <string>

#include "core/common/file_errors.h"
#include "core/common/lock.h"
#include "core/file/filesys/framework/mount_handler.h"
#include "core/file/filesys/framework/volume_blocks.h"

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
// Failures are thrown as `Common::Error`. Callers act on these: kFileNotFound, kOpenFailed for the
// wrong kind (a file for a directory or the reverse), kAlreadyExists, kDiskFull, kEndOfFile,
// kNotSupported.
//
// xfs/driver.h is an example of one that only reads. A new driver is made known at two places:
// core/CMakeLists.txt, and mount/factories.cpp, where its place decides which driver gets a volume
// that several take for theirs.
class FileSystemDriver : public FileSystemMountHandler, public VolumeBlocks {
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

  // "DMNT" flushes, "GFST" asks for the type, "GSYP" for the number. A driver handles its own codes
  // and passes on the others.
  virtual void IOCTL(ioctl_request* request);

  // Brings everything to the disk: the files that are open for writing, the driver's own records,
  // the cache. After a success all that was written before is safe, by streams that are closed
  // already too; those have no other way to report a failure, nor has the unmount. What a failure
  // keeps from the disk stays in memory, and the next flush tries it again.
  void Flush() override;
  // Makes free now what waits for that. False when it's nothing, or when the disk refuses: the next
  // flush tells.
  bool FreeSpace();
  // Makes free what waits for that if so many bytes may need it, for an operation that can't be
  // tried again as a whole.
  void MakeRoom(uint64_t bytes);

  // --- What the driver calls

  // Keeps a failure with nobody to tell, in a destructor for instance. The next Flush raises the
  // first.
  void KeepFailure(const Common::Error& error);
  // Flushes for the destructor. False when something didn't reach the disk.
  bool FlushAtEnd() noexcept;

  // The directory that the cache keeps for the id. Holds no reference for the caller: who keeps it
  // beyond the operation, as cursors and files do, takes one (boost::intrusive_ptr).
  DirectoryObject* OpenCachedDirectory(uint64_t id);
  // The directory with a path from the root, such as u"/boot/efi"; held as above.
  DirectoryObject* LookupDirectory(const std::u16string& path);
  // The directory with a path from another one, such as u"boot/efi".
  DirectoryObject* LookupDirectory(DirectoryObject& from, const std::u16string& path);
  // Drops the directories for the destructor. Before, it saves what it still can of files that were
  // closed.
  void ClearDirectoryCache();

  // --- For changes of the tree; see volume_tree.h

  // Called before an empty directory is removed, since its object holds blocks that the driver is
  // about to free. Refused while somebody uses it, or when it isn't empty.
  void ForgetEmptyDirectory(DirectoryObject& directory);
  // Called after what the driver itself changed about names.
  void ForgetPaths() { known_paths_.clear(); }

  // A stream over an open file, new and the caller's.
  FileReference* CreateFileReference(boost::intrusive_ptr<FileObject> file, bool write,
                                     bool shareWrite);
  // A cursor for callers. Without an object it stands at the end.
  IteratorReference* CreateIteratorReference(std::unique_ptr<IteratorObject> object);

  // Runs an operation as Run does, and once more when that may help. When the disk was full, what
  // was removed before may have been waiting to become free. And a file that couldn't be saved when
  // it was closed is in the way of many changes until it is.
  template <class Operation>
  Common::Error RunWithSpace(Operation&& operation) {
    const Common::Error error = Run(operation);
    if (error.Code() == 0) return error;
    bool may_help = SaveClosedFiles();
    if (error.Code() == Common::kDiskFull.code) may_help |= FreeSpace();
    return may_help ? Run(operation) : error;
  }

  // Runs an operation as Run does, and once more if it fails, for where something ends and nobody
  // else can try again.
  template <class Operation>
  Common::Error RunAtEnd(Operation&& operation) {
    const Common::Error error = Run(operation);
    return error.Code() == 0 ? error : Run(operation);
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
  void TrimDirectories(DirectoryObject& keep);
  void KeepUntilSaved(FileObject& file);
  void Release(FileObject& file);
  void Save(FileObject& file);
  bool SaveClosedFiles();

  Common::Error kept_failure_;
  uint32_t running_operations_ = 0;
  Common::Mutex mutex_;

  std::map<uint64_t, std::unique_ptr<DirectoryObject>> directories_;
  LRUList<DirectoryObject>::Head recent_directories_;
  std::map<std::u16string, uint64_t> known_paths_;  // u"boot/efi" to the directory's id
  LRUList<FileObject>::Head written_files_;         // open for writing, or not saved since
};

using FileSystemDriverRef = boost::intrusive_ptr<FileSystemDriver>;
