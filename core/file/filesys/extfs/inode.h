#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "core/file/filesys/extfs/allocator.h"
#include "core/file/filesys/extfs/inode_fields.h"
#include "core/file/filesys/extfs/location.h"

namespace extfs {

inline constexpr uint32_t kDefaultPermissions = 0xF000;  // stands for those usual for the type

// What a new inode begins with.
struct NewInode {
  uint32_t type;  // a FileTypeCode
  uint32_t permissions = kDefaultPermissions;
  uint32_t major = 0;  // of a device
  uint32_t minor = 0;

  void Check() const;  // raises for what can't be
};

// A file, directory, link or device. There is one object for all who use the inode, and it lives at
// least as long as an InodeRef to it. Changes are kept here until WriteBack.
class ExtfsInode : public Common::ReferenceCount, public LRUList<ExtfsInode>, public InodeFields {
 public:
  // Reads an inode, for the cache alone. Raises kOpenFailed for one that no directory names.
  ExtfsInode(ExtfsDriver& driver, uint64_t index);
  // Makes a new inode for the directory given, without links yet.
  ExtfsInode(ExtfsDriver& driver, uint64_t index, const InodeFields& parent, const NewInode& what);

  uint32_t Index() const { return index_; }
  uint32_t ChecksumSeed() const { return checksum_seed_; }
  PathCache& Path() { return path_; }
  std::string GetSymbolicLinkTarget();  // of a link only

  // Tells where the data lie from this block of the file on.
  FileRun Lookup(uint64_t block) { return Map().Lookup(*this, block); }
  // Reads a block of the data through the cache, and leaves its checks to the caller. A hole is a
  // fault.
  FileSystemBufferHolder::BufferRef GetBlock(uint64_t block);

  // --- Changes

  InodeRecord& Change() {
    changed_ = true;
    return *reinterpret_cast<InodeRecord*>(bytes_.data());
  }
  void WriteBack();
  // Writes a deleted inode into the table, for a file that was removed or never had a name.
  static void WriteDeleted(ExtfsDriver& driver, uint32_t index);

  // Raises kSeekFailed for more bytes than the file can have, here or under Linux.
  void CheckSize(uint64_t size) const;
  void SetSize(uint64_t size);
  // Gives the file this size. What comes to it reads as zeros, and nothing stays behind a new end.
  void Truncate(uint64_t size);
  // Makes a hole of these blocks of the file. A hole that reaches the file's end takes along all
  // that lies behind it.
  void Free(uint64_t first, uint64_t count);

  // Takes free blocks, at most `wanted`, for the hole that begins with this block of the file.
  AllocatedBlocks Allocate(uint64_t block, uint64_t wanted);
  // Puts these blocks into the hole. Those that weren't filled go on reading as zeros; raises
  // kNotSupported where a map can't say so.
  void MapBlocks(uint64_t block, AllocatedBlocks& taken, bool are_filled = true);
  // The same for blocks that the hole has already, where they lie.
  void MapUnwritten(uint64_t block, const BlockRun& filled);
  void SetBlockCount(uint64_t count);  // see GetBlockCount

  // Raises kCreateFailed when the inode can't have one more link.
  void CheckLinkCount() const;
  void IncLinkCount();
  void DecLinkCount();  // a directory's, when one below it goes
  void LoseName();      // for a file that keeps another name, or gets one
  // Takes one name away, and with the last one all that the inode has. Calls `clear_entry`, which
  // can't fail, as soon as nothing else can keep the file from going.
  void Remove(const std::function<void()>& clear_entry);

  // Takes milliseconds since 1970. What the record can't hold becomes the nearest that it can.
  void SetTimes(int64_t modification, int64_t creation, int64_t access);
  void MarkChanged();   // sets the time of the inode's change to now
  void MarkModified();  // and that of the data's too
  void SetPermissions(uint32_t permissions);
  void SetOwner(uint32_t user, uint32_t group);
  void SetSymbolicLinkTarget(const std::string& target);  // raises kCreateFailed for a bad one

  friend void intrusive_ptr_release(ExtfsInode* inode) { inode->Release(); }

 private:
  InodeLocationProcessor& Map() const;
  bool HasMap() const;
  void SetChecksum(std::vector<uint8_t>& bytes) const;  // of the record
  uint16_t CountOldNames() const;
  void WriteTime(little_int32_t& seconds, little_uint32_t& extra, int64_t time);
  void Release();

  const uint32_t index_;
  uint32_t checksum_seed_ = 0;
  bool changed_ = false;
  PathCache path_;
};

using InodeRef = boost::intrusive_ptr<ExtfsInode>;

// Keeps the inodes in use, and with them others that were in use lately, up to 32 in all.
class ExtfsInodeCache {
 public:
  explicit ExtfsInodeCache(ExtfsDriver& driver) : driver_(driver) {}
  InodeRef Open(uint64_t index);
  InodeRef Create(uint64_t index, const InodeFields& parent, const NewInode& what);
  // Writes all that have changed. One that can't be written stays so, and stops none of the others.
  void WriteBackAll();
  // Forgets an inode without names, which has nothing to write.
  void Drop(const ExtfsInode& inode) { inodes_.erase(inode.Index()); }

  // Names that inodes have lost since the last write-back. The disk may show them until then, and
  // so the inode table counts them: who uses the volume on after a power cut, without a check, must
  // not free a file by taking one of two names away.
  bool HaveOldNames() const { return !old_names_.empty(); }
  uint16_t CountOldNames(uint32_t index) const;
  void AddOldName(uint32_t index);
  void ForgetOldNames(uint32_t index) { old_names_.erase(index); }
  void ForgetOldNames();  // those of all inodes, which count as changed then

 private:
  void Trim();

  ExtfsDriver& driver_;
  std::map<uint64_t, std::unique_ptr<ExtfsInode>> inodes_;
  LRUList<ExtfsInode>::Head recent_;
  std::map<uint32_t, uint16_t> old_names_;  // how many, by inode index
};

}  // namespace extfs
