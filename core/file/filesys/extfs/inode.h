#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <map>
#include <memory>
#include <string>

#include "core/file/filesys/extfs/format.h"
#include "core/file/filesys/extfs/location.h"
#include "core/file/filesys/framework/driver_objects.h"

namespace extfs {

// A file, directory, link or device, as its record describes it. There is one object for all who
// use the inode, and it lives at least as long as an InodeRef to it.
class ExtfsInode : public ReferenceCount, public LRUList<ExtfsInode> {
 public:
  // Only the cache makes them. Raises kOpenFailed for an inode that no directory names.
  ExtfsInode(ExtfsDriver& driver, uint64_t index);

  uint32_t Index() const { return index_; }
  const InodeRecord& Record() const { return record_; }  // fields without room are 0
  uint32_t ChecksumSeed() const { return checksum_seed_; }
  PathCache& Path() { return path_; }
  // Whether it's a directory with a hash tree.
  bool IsIndexed() const { return record_.flags & kIndexedDirectory; }

  FileTypeCode GetFileType() const;
  uint64_t GetSize() const;         // in bytes
  uint64_t GetSizeOnDisk() const;   // in bytes
  uint64_t GetStartSector() const;  // the disk's block, or 0 without data
  uint32_t GetLinkCount() const;
  uint32_t GetOwnerId() const { return record_.owner_high << 16 | record_.owner; }
  uint32_t GetGroupId() const { return record_.group_high << 16 | record_.group; }
  uint32_t GetDeviceMajor() const;
  uint32_t GetDeviceMinor() const;
  std::string GetSymbolicLinkTarget();  // of a link only

  // In milliseconds since 1970.
  int64_t GetModificationTime() const;
  int64_t GetChangeTime() const;
  int64_t GetAccessTime() const;
  int64_t GetCreationTime() const;  // 0 when the record has no room for it

  // Where the data lie, from this block of the file on.
  BlockRun Lookup(uint64_t block);
  // A block of the data through the cache, not checked yet. A hole is a fault.
  FileSystemBufferHolder::BufferRef GetBlock(uint64_t block);

 private:
  void VerifyChecksum(const uint8_t* record, uint32_t size, bool whole_checksum) const;
  uint64_t GetBlockCount() const;
  bool HasDataBlocks() const;

  ExtfsDriver& driver_;
  const uint32_t index_;
  InodeRecord record_{};
  uint32_t checksum_seed_ = 0;
  PathCache path_;
};

using InodeRef = boost::intrusive_ptr<ExtfsInode>;

// Keeps the inodes in use, and up to 32 with those that were lately.
class ExtfsInodeCache {
 public:
  explicit ExtfsInodeCache(ExtfsDriver& driver) : driver_(driver) {}
  InodeRef Open(uint64_t index);

 private:
  void Trim();

  ExtfsDriver& driver_;
  std::map<uint64_t, std::unique_ptr<ExtfsInode>> inodes_;
  LRUList<ExtfsInode>::Head recent_;
};

}  // namespace extfs
