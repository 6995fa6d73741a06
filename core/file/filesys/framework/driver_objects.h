#pragma once

#include "core/file/filesys/framework/driver.h"
#include "core/file/identifier.h"

// What a driver opens for the framework: files, directories and cursors over their entries. Each
// driver derives its own; callers see them only through streams, cursors and directory handles,
// which do the sharing, the locking and the errors that stay pending.
//
// Operations throw `Common::Error`. Names are single path components. Times are signed milliseconds
// since 1970 UTC.

// The entry type for the type bits of a POSIX mode (0x4000 a directory ...).
constexpr FileTypeCode PosixFileType(uint32_t mode) {
  switch (mode & 0xF000) {
    case 0x1000:
      return kFifo;
    case 0x2000:
      return kCharacterDevice;
    case 0x4000:
      return kDirectory;
    case 0x6000:
      return kBlockDevice;
    case 0xA000:
      return kSymbolicLink;
    case 0xC000:
      return kSocket;
    default:
      return kPlainFile;
  }
}

using FilePtr = boost::intrusive_ptr<FileSystemDriver::FileObject>;

// Makes an entry from the streams of its backup. Failures are thrown.
class file_restore_object {
 public:
  virtual ~file_restore_object() = default;
  // Takes the next piece of the stream of this kind, or of a new one. A stream without data has one
  // empty piece.
  virtual uint32_t Write(uint32_t kind, const void* data, uint32_t count) = 0;
  // Called after the last piece. Completes the entry, or refuses one whose data were cut short.
  virtual void End() {}
};

// "ALCM" to a file: its map of the range, see GetAllocationMap.
struct AllocationMapRequest : ioctl_request {
  uint64_t offset;
  uint64_t length;
  std::unique_ptr<uint8_t[]> map;
};

// "SFTM" to a file.
struct SetTimesRequest : ioctl_request {
  int64_t modification;
  int64_t creation;
  int64_t access;
};

// Stands in place of a block's number: the blocks of a hole lie nowhere on the volume, or hold
// nothing yet, and read as zeros.
inline constexpr uint64_t kHole = UINT64_MAX;

// An open file. There is one object a file at most: the driver keeps a register, Open hands out the
// registered object, and the destructor takes it out again. It ends with its last holder: the
// streams on it, the framework as long as what was written isn't saved, and whoever else needs the
// file.
class FileSystemDriver::FileObject : public Common::ReferenceCount, public LRUList<FileObject> {
 public:
  virtual uint64_t Size() = 0;
  // Tells where the byte at `offset`, a multiple of the block size, lies, and how many blocks
  // follow it in one piece, its own included. In a hole `first_block` is kHole, and the count tells
  // how many blocks it goes on for. kEndOfFile past the end, kNotSupported for a file without
  // blocks.
  virtual void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) = 0;
  // Delivers less than `count` only at the end of the file. Bytes moved before a failure are
  // counted in `done`, which is 0 at the call. What is aligned goes through ReadNoCache, one call a
  // run.
  virtual void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) = 0;

  // A driver that changes nothing keeps these; they raise "The file is read-only.".
  virtual void Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done);
  virtual void Truncate(uint64_t size);
  virtual void SetTime(int64_t modification, int64_t creation, int64_t access);
  // Brings into the cache what the object keeps to itself. The cache goes to the disk at any time,
  // while the file is open too, and must be sound there without it. After a failure it's called
  // again until it succeeds, and then does what is missing.
  virtual void Flush() {}

  // "ALCM" and "SFTM". A driver handles its own codes and passes on the others.
  virtual void IOCTL(ioctl_request* request);

  // These are unsupported unless the driver overrides them. The map is one array: a 32-bit count, 4
  // unused bytes, then pairs of 64-bit numbers, a byte offset and a byte length.
  virtual std::unique_ptr<uint8_t[]> GetAllocationMap(uint64_t offset, uint64_t length);
  virtual std::unique_ptr<BackupObject> Backup(uint32_t options);
  virtual std::unique_ptr<file_restore_object> Restore(uint32_t options);

  friend void intrusive_ptr_release(FileObject* file) {
    if (--file->references_ == 0) delete file;
  }

 private:
  friend FileReference;
  friend FileSystemDriver;
  // Counts of the streams: all, those that write, those that deny writing to others.
  uint32_t streams_ = 0;
  uint32_t writers_ = 0;
  uint32_t write_denials_ = 0;
};

// An open directory. The driver's directory cache owns it and drops it some time after its last
// reference went. Cursors, and files that need their directory, hold a reference.
class FileSystemDriver::DirectoryObject : public Common::ReferenceCount,
                                          public LRUList<DirectoryObject> {
 public:
  DirectoryObject(FileSystemDriver& driver, uint64_t id) : driver_(driver), id_(id) {}

  FileSystemDriver& Driver() const { return driver_; }
  uint64_t Id() const { return id_; }  // 0 is the root

  // A cursor on the first entry, or null in an empty directory; one on the entry named, or
  // kFileNotFound.
  virtual std::unique_ptr<IteratorObject> GetIterator() = 0;
  virtual std::unique_ptr<IteratorObject> GetIterator(const std::u16string& name) = 0;
  // The id of a subdirectory. kOpenFailed when the name is a file.
  virtual uint64_t FindSubdir(const std::u16string& name) = 0;
  // The id of the subdirectory that the cursor stands on. Looks its name up, unless a driver
  // overrides it whose names don't all survive the way through UTF-16, or aren't unique there.
  virtual uint64_t FindSubdir(IteratorObject& entry);
  virtual FilePtr Open(IteratorObject* entry) = 0;

  // These lead to the ones above, unless a driver knows a shorter way, or has identifiers that tell
  // more than a name.
  virtual std::unique_ptr<IteratorObject> GetIterator(const file_identifier& id);
  virtual FilePtr Open(const std::u16string& name);
  virtual FilePtr Open(const file_identifier& id);

  // A driver that changes nothing keeps these; they raise "The file is read-only.". Create opens a
  // file that exists as it is; emptying it is left to the framework.
  virtual FilePtr Create(const std::u16string& name);
  virtual void Remove(const std::u16string& name);
  virtual void RemoveDir(const std::u16string& name);  // an empty one
  // Removes what the cursor stands on, a file or an empty directory: by its name, unless the
  // driver's names don't all survive the way through UTF-16, or aren't unique there.
  virtual void RemoveEntry(IteratorObject& entry);
  virtual void CreateDir(const std::u16string& name);
  virtual void Rename(const std::u16string& name, DirectoryObject* target,
                      const std::u16string& new_name);
  // Gives a file the name of another one, which is lost, so that the disk always shows the one or
  // the other under it. What it refuses, such as a file that is open, leaves both as they were.
  virtual void Replace(const std::u16string& name, DirectoryObject* target,
                       const std::u16string& new_name);
  virtual void CreateHardLink(const std::u16string& new_name, DirectoryObject* directory,
                              const std::u16string& existing);
  virtual void CreateSymLink(const std::u16string& name, const std::u16string& target);
  virtual void SetDOSAttributes(const std::u16string& name, uint32_t attributes);

  // Unsupported unless the driver overrides them.
  virtual uint32_t GetReparsePoint(const char16_t* name, void* buffer, uint32_t size);
  virtual void SetRawSecurity(const std::u16string& name, const void* data, uint32_t size);
  virtual void SetUnixPermissions(const std::u16string& name, uint32_t mode);
  virtual void SetUnixOwner(const std::u16string& name, uint32_t user, uint32_t group);
  virtual void SetTime(const std::u16string& name, int64_t modification, int64_t creation,
                       int64_t access);
  virtual void CreateDeviceNode(const std::u16string& name, uint32_t type, uint32_t mode,
                                uint32_t major, uint32_t minor);
  virtual void SetShortName(const std::u16string& name, const char16_t* short_name);
  // Saves the entry that the cursor stands on, or the directory itself without one.
  virtual std::unique_ptr<BackupObject> Backup(IteratorObject* entry, uint32_t options);
  virtual std::unique_ptr<file_restore_object> Restore(uint32_t options);

 private:
  FileSystemDriver& driver_;
  const uint64_t id_;
};

// A cursor that always stands on an entry. Texts belong to it and are good until Next.
class FileSystemDriver::IteratorObject {
 public:
  virtual ~IteratorObject() = default;

  virtual bool Next() = 0;  // false, and the cursor is spent, when no entry follows
  virtual std::unique_ptr<file_identifier> GetIdentifier() = 0;
  virtual const char16_t* FileName() = 0;
  virtual uint64_t Size() = 0;
  virtual uint64_t SizeOnDisk() = 0;
  virtual uint32_t FileType() = 0;  // a FileTypeCode
  virtual int64_t ModificationTime() = 0;
  virtual int64_t StatusChangeTime() { return 0; }
  virtual int64_t CreationTime() = 0;
  virtual int64_t AccessTime() = 0;
  virtual bool IsHidden() = 0;
  virtual uint64_t InodeId() = 0;
  virtual uint64_t StartSector() = 0;  // the first block of the data
  virtual const char16_t* ShortName() { return nullptr; }
  virtual uint32_t DOSAttributes() { return 0xFFFFFFFF; }  // all ones, here and below: none
  virtual uint32_t UnixPermissions() { return 0xFFFFFFFF; }
  virtual uint32_t GetRawSecurity(std::unique_ptr<uint8_t[]>& data) {
    data.reset();
    return 0;
  }
  virtual uint32_t HardLinkCount() { return 1; }
  virtual uint32_t OwnerID() { return 0xFFFFFFFF; }
  virtual uint32_t GroupID() { return 0xFFFFFFFF; }
  virtual uint32_t DeviceMajor() { return 0; }
  virtual uint32_t DeviceMinor() { return 0; }
  virtual const char16_t* SymbolicLinkTarget() { return nullptr; }
};

// Produces the backup of one entry as a few streams, one after the other.
class FileSystemDriver::BackupObject {
 public:
  virtual ~BackupObject() = default;

  uint32_t kind = 0;       // of the stream that Read continues; 0: nothing more
  uint32_t size = 65536;   // of the buffer that Read wants
  uint32_t alignment = 1;  // of its start

  // Answers the next piece's length, or 0 at the end of a stream, with `kind` set to the next one.
  // Each call gets on, or the backup would never end.
  virtual uint32_t Read(void* buffer, uint32_t argument) = 0;
};
