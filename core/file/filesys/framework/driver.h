#pragma once

#include <map>
#include <memory>
#include <string>

#include "core/common/lock.h"
#include "core/fdisk/disk.h"
#include "core/file/filesys/framework/allocation_guard.h"
#include "core/file/filesys/framework/buffer_holder.h"
#include "core/file/filesys/framework/mount_handler.h"

// "GFST": the driver's FSType. Directory handles pass it on to their driver.
struct FileSystemTypeRequest : ioctl_request {
  char16_t name[16];
};

// Base of every file-system driver: one mounted volume. A driver derives from FileSystemDriverPosix
// (posix.h) or FileSystemDriverWindows (windows.h), which make the handles that callers work with,
// and supplies the answers below and the objects of driver_objects.h.
//
// Mounting is the constructor. It throws a `Common::Error` when the volume isn't of this file
// system, and nothing else, so it bounds every count from the disk before it sizes a container. The
// first block that the probe passes to it is lent for its run only, a filter for the driver's life.
// Nobody holds the driver yet, so it makes no streams or cursors on itself.
//
// Unmounting is the destructor. It calls ClearDirectoryCache, then Flush with its errors caught,
// then frees the driver's own state; the base drops what is left unwritten. It doesn't throw.
//
// Failures are thrown as `Common::Error`. Callers act on these codes: 0x40011 doesn't exist,
// 0x40007 the wrong kind (a file for a directory or the reverse), 0x40013 exists, 0x40004 full,
// 0x40002 end, 0x4000E unsupported.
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
  // Makes names equal that the volume takes for equal. Gets a whole path at once, with separators.
  virtual void NormalizeName(std::u16string&) {}
  virtual bool CanBackup() { return false; }
  virtual bool CanRestore() { return false; }
  // Spare bytes that the driver uses behind the data of each cached run. There are always 16,
  // zeroed when the run is loaded.
  virtual uint32_t GetBufferPadding() { return 0; }

  // The files that are open for writing, then the cache.
  void Flush() override;
  // Before the volume's first change. A driver that mounted read-only raises 0x4000C.
  virtual void PrepareToWrite() {}
  // "DMNT" flushes, "GFST" asks for the type. A driver handles its own codes and passes on the
  // others.
  virtual void IOCTL(ioctl_request* request);

  void WriteBack() override;
  void PrepareToWriteBuffer(Buffer& buffer) override;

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
  // which is at or below `block`. `read_argument` has no effect.
  void ReadNoCache(void* to, uint64_t block, uint64_t count, uint64_t chunk_size,
                   uint64_t chunk_base, uint32_t read_argument = 0);
  void WriteNoCache(const void* from, uint64_t block, uint64_t count);
  // For a file's Read: any bytes of one run of the disk, `offset` counted from the start of the
  // volume. Whole blocks go through ReadNoCache, the rest through the cache by whole chunks. `done`
  // grows by the bytes that came, also before a failure.
  void ReadBytes(void* to, uint64_t offset, uint64_t count, uint64_t chunk_size,
                 uint64_t chunk_base, uint32_t* done = nullptr);

  // For a driver's own WriteBack: writes the buffer's data at the block given, which may be another
  // than its own. It counts as clean only after a success; a failure raises 0x40003.
  void WriteBuffer(Buffer& buffer, uint64_t at_block);

  // The directory that the cache keeps for the id. Holds no reference for the caller: who keeps it
  // beyond the operation, as cursors and files do, takes one (boost::intrusive_ptr).
  DirectoryObject* OpenCachedDirectory(uint64_t id);
  // The directory with a path from the root, such as u"/boot/efi"; held as above.
  DirectoryObject* LookupDirectory(const std::u16string& path);
  void ClearDirectoryCache();

  // A stream over an open file, new and the caller's. The file ends with its last stream; when the
  // sharing rules refuse the first one, at once.
  FileReference* CreateFileReference(FileObject* file, bool write, bool shareWrite);
  // A cursor for callers. Without an object it stands at the end.
  IteratorReference* CreateIteratorReference(std::unique_ptr<IteratorObject> object);

  // Lets the volume read as if its journal had been replayed, without writing to it. The mask has a
  // bit for each type of the resize engine that may be tried. Raises "The file is corrupted." when
  // that isn't possible, which is always so far.
  void VirtualJournalReplay(uint32_t type_mask);

  // Runs one public operation on the volume, with the driver locked and exhausted memory turned
  // into an error, and returns what it raised.
  template <class Operation>
  Common::Error Run(Operation&& operation) {
    const AllocationGuard guard;
    try {
      const Common::ScopedLock lock(mutex_);
      operation();
      return Common::NoError;
    } catch (...) {
      return CaughtError();
    }
  }

 private:
  void CheckRange(uint64_t block, uint64_t count) const;
  void ReadNoCacheAligned(uint8_t* to, uint64_t block, uint64_t count);
  uint64_t UncachedCount(uint64_t block, uint64_t count);
  BufferRef CachedRun(uint64_t block);
  void TestWriting(uint64_t block, uint32_t line, const char* function);
  void TrimCaches(DirectoryObject& keep);

  Fdisk::SimpleDisk& disk_;
  std::unique_ptr<Fdisk::SimpleDisk> owned_disk_;
  const uint64_t partition_start_;
  const uint64_t volume_size_;
  bool first_write_done_ = false;
  Mutex mutex_;

  std::map<uint64_t, std::unique_ptr<DirectoryObject>> directories_;
  LRUList<DirectoryObject>::Head recent_directories_;
  std::map<std::u16string, uint64_t> known_paths_;  // u"boot/efi" to the directory's id
  LRUList<FileObject>::Head written_files_;         // open for writing
};

using FileSystemDriverRef = boost::intrusive_ptr<FileSystemDriver>;
