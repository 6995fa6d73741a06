#pragma once

#include <utility>

#include "core/file/file.h"

// Directories. Like streams they keep a failure as their pending error and answer null from
// operations that open something. What they open is new and belongs to the caller.
// Names and paths are zero-terminated.

// Names one entry independently of its path. The bytes belong to the file system that made it.
class file_identifier {
 public:
  virtual ~file_identifier() = default;
  virtual file_identifier* Clone() const = 0;
  virtual const char16_t* Name() const = 0;  // never null
  virtual const void* Data() const = 0;      // unaligned; null when there are no bytes
  virtual uint32_t Size() const = 0;         // of the bytes
};

// These first arguments tell the ways to open a file apart: without one, a file is opened for
// reading. `shareWrite` lets others write the file while it is open.
struct writing {};
struct updating {};  // reading and writing

class i_dir : public virtual file_object {
 public:
  class iterator;

  virtual ri_file* Open(const char16_t* path, bool shareWrite) = 0;
  virtual ri_file* Open(iterator* entry, bool shareWrite) = 0;
  virtual ri_file* Open(const file_identifier* id, bool shareWrite) = 0;
  virtual i_dir* OpenDir(const char16_t* path) = 0;
  virtual i_dir* OpenDir(iterator* entry) = 0;
  virtual i_dir* OpenDir(const file_identifier* id) = 0;
  // Opens the directory that holds the path's last component and moves `path` on to that component.
  virtual i_dir* OpenParentDir(const char16_t** path) = 0;
  virtual i_dir* OpenSelf() { return nullptr; }
  virtual i_dir* OpenSpecialDir();
  // Gives a cursor over every entry, or one that stands on the entry named.
  virtual iterator* GetIterator() = 0;
  virtual iterator* GetIterator(const char16_t* name) = 0;
  virtual iterator* GetIterator(const file_identifier* id) = 0;
  virtual iterator* GetSelfIterator() = 0;  // on this directory's own entry
  virtual const char16_t* GetPath() { return nullptr; }
  virtual int GetRelation(i_dir* other) = 0;  // 0 the same, 1 other lies below this, 2 unrelated
  virtual int CompareNames(const file_identifier& a, const file_identifier& b) = 0;
  virtual uint32_t GetType() { return 0x89; }
  virtual void GetDriveSize(uint64_t* total, uint64_t* free, uint64_t* available);  // in bytes
  virtual void GetVolumeLabel(char16_t* buffer, uint32_t capacity);
  virtual bool IsSeparator(char16_t c) { return c == u'\\' || c == u'/'; }
  virtual char16_t Separator() { return u'\\'; }
  void IOCTL(ioctl_request* request) override;
  virtual void EnableNotification();
  virtual std::pair<i_dir*, file_identifier*> ResolveSymLinks(const file_identifier* id);
};

// The kind of an entry. From 128 on it's a directory.
enum FileTypeCode : uint32_t {
  kPlainFile = 0,
  kCharacterDevice = 1,
  kBlockDevice = 2,
  kFifo = 3,
  kSocket = 4,
  kSymbolicLink = 5,
  kReparseFile = 7,
  kDirectory = 128,
  kRootItself = 131,   // the root's own entry, which no directory lists
  kUnknownType = 137,  // inside a driver only: find the true one before it leaves
  kAboveRoots = 138,   // the place that holds the drives
  kMountPoint = 150,   // the rest are reparse points that lead to directories
  kDirectoryLink = 151,
  kReparseDirectory = 154,
  kReparseDirectory2 = 157,
};

// A cursor that stands on one entry. The listing ends with the pending error kEndOfFile.
class i_dir::iterator : public virtual file_object {
 public:
  virtual void Next() = 0;
  virtual file_identifier* GetIdentifier() = 0;
  virtual const char16_t* FileName() = 0;  // valid until Next
  virtual const char16_t* ShortName() { return nullptr; }
  virtual uint64_t Size() = 0;
  virtual uint64_t SizeOnDisk() { return Size(); }
  virtual uint32_t FileType() = 0;                  // a FileTypeCode
  virtual int64_t ModificationTime() { return 0; }  // in ms since 1970, like the next three
  virtual int64_t StatusChangeTime() { return 0; }
  virtual int64_t CreationTime() { return 0; }
  virtual int64_t AccessTime() { return 0; }
  virtual uint32_t DOSAttributes() { return 0xFFFFFFFF; }  // all ones, here and below: not known
  virtual uint32_t UnixPermissions() { return 0xFFFFFFFF; }
  virtual bool IsHidden() { return false; }
  virtual uint32_t OwnerID() { return 0xFFFFFFFF; }
  virtual uint32_t GroupID() { return 0xFFFFFFFF; }
  virtual uint32_t HardLinkCount() { return 1; }
  virtual uint32_t DeviceMajor() { return 0; }
  virtual uint32_t DeviceMinor() { return 0; }
  virtual uint64_t InodeId() { return 0; }
  virtual const char16_t* SymbolicLinkTarget() { return nullptr; }
};

class si_dir : public i_dir {
 public:
  i_dir* OpenSpecialDir() override;
};

class ri_dir : public si_dir {
 public:
  i_dir* OpenSpecialDir() override;
};

class o_dir : public virtual file_object {
 public:
  virtual ro_file* Open(writing, const char16_t* path, bool shareWrite) = 0;
  virtual void Remove(const char16_t* path) = 0;
  virtual void Rename(const char16_t* from, const char16_t* to) = 0;
  virtual void CreateHardLink(const char16_t* link, const char16_t* existing);
  virtual void CreateSymLink(const char16_t* link, const char16_t* target);
  virtual void CreateDir(const char16_t* path) = 0;
  virtual void RemoveDir(const char16_t* path) = 0;
  virtual void SetAccessRights();
  virtual void SetDOSAttributes(const char16_t* path, uint32_t attributes);
  virtual void SetUnixPermissions(const char16_t* path, uint32_t mode);
  virtual void SetUnixOwner(const char16_t* path, uint32_t user, uint32_t group);
  virtual void CreateDeviceNode(const char16_t* path, uint32_t type, uint32_t mode, uint32_t major,
                                uint32_t minor);
  void IOCTL(ioctl_request* request) override;
  virtual ro_file* Create(const char16_t* path, bool shareWrite) = 0;
  virtual o_dir* OpenDir(const char16_t* path) = 0;
  virtual o_dir* OpenParentDir(const char16_t** path) = 0;
};

class ro_dir : public o_dir {};

// One override answers the reading and the writing side. Implementations that override only some
// forms of Open need a using-declaration for the others.
class rio_dir : public ri_dir, public ro_dir {
 public:
  using i_dir::Open;
  ro_file* Open(writing, const char16_t* path, bool shareWrite) override = 0;
  virtual ro_file* Open(writing, iterator* entry, bool shareWrite) = 0;
  virtual ro_file* Open(writing, const file_identifier* id, bool shareWrite) = 0;
  virtual rio_file* Open(updating, const char16_t* path, bool shareWrite) = 0;
  virtual rio_file* Open(updating, iterator* entry, bool shareWrite) = 0;
  virtual rio_file* Open(updating, const file_identifier* id, bool shareWrite) = 0;
  // What a cursor over this directory stands on, a file or an empty directory, whatever its name.
  // The cursor goes on from there.
  virtual void RemoveEntry(iterator* entry) = 0;
  rio_file* Create(const char16_t* path, bool shareWrite) override = 0;
  rio_dir* OpenDir(const char16_t* path) override = 0;
  rio_dir* OpenDir(iterator* entry) override = 0;
  rio_dir* OpenDir(const file_identifier* id) override = 0;
  rio_dir* OpenParentDir(const char16_t** path) override = 0;
  rio_dir* OpenSelf() override { return OpenDir(u"."); }
  i_dir* OpenSpecialDir() override;
  void IOCTL(ioctl_request* request) override;
};

class nocache_dir : public virtual file_object {
 public:
  virtual rio_file* OpenNoCache(const char16_t* name, uint32_t mode, bool shareWrite) = 0;
  virtual uint32_t GetBlockSize() = 0;
};
