#pragma once

#include <map>

#include "core/file/filesys/framework/posix.h"
#include "core/file/filesys/xfs/format.h"

// A mounted XFS volume of version 4 or 5, read-only. Its log isn't read: a volume that wasn't
// unmounted shows what had reached its place.
//
// "Block" means a block of the file system here, by its number in the volume's own form (see
// format.h), unless it's called a disk block. Directories are known by their inode's number.
class XFSDriver : public FileSystemDriverPosix {
 public:
  class Inode;
  class ExtentLocator;
  class Directory;
  class StatIterator;
  class LocalIterator;
  class BlockIterator;
  class File;
  class Backupper;
  class FileBackupper;
  class XAttrBackupper;
  class LocalXAttrBackupper;
  class BTreeXAttrBackupper;
  using InodeRef = boost::intrusive_ptr<Inode>;

  // Reads the first block itself when it is null.
  XFSDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t partition_size,
            uint32_t cache_key, const uint8_t* first_block = nullptr);
  ~XFSDriver() override;

  std::unique_ptr<DirectoryObject> OpenDirById(uint64_t id) override;
  uint64_t GetRootId() override { return super_.root_inode; }
  const char* FSType() override { return "XFS"; }
  void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) override;
  void GetVolumeLabel(char16_t* buffer, uint32_t units) override;
  bool CanBackup() override { return true; }
  void PrepareToWrite() override;

  // --- For the driver's own parts

  bool IsVersion5() const { return (super_.version & xfs::kVersionMask) == 5; }
  bool HasFileTypes() const { return has_file_types_; }
  bool HasBigTimes() const { return Incompatible() & xfs::kBigTimes; }
  uint32_t BytesPerBlock() const { return super_.block_size; }
  uint32_t DiskBlocksPerBlock() const { return super_.block_size / BlockSize(); }
  uint32_t BlocksPerDirectoryBlock() const { return 1u << super_.log_directory_blocks; }
  uint32_t InodeSize() const { return super_.inode_size; }

  // The disk block at which the block starts. Raises "The file is corrupted." unless `count` blocks
  // from there on lie in one allocation group.
  uint64_t BlockToSector(uint64_t block, uint64_t count) const;
  BufferRef ReadBlock(uint64_t block);
  // The block that holds the inode's record, and where in it.
  BufferRef ReadInodeBlock(uint64_t number, uint32_t& offset);

  bool IsOwnUuid(const uint8_t* uuid) const;
  // On version 5: whether the structure is sound, belongs to the inode and lies where it should.
  bool IsIdentified(const void* data, uint32_t size, uint64_t disk_block, uint64_t owner,
                    const xfs::Identity& identity) const;
  // The same for a cached block, whose checksum is computed once.
  bool IsIdentified(const BufferRef& block, uint64_t owner, const xfs::Identity& identity) const;

  // The file that is open for the inode, or a new one.
  boost::intrusive_ptr<File> OpenFile(const InodeRef& inode);
  void ForgetFile(uint64_t inode) { open_files_.erase(inode); }

 private:
  void CheckFeatures() const;
  void CheckGeometry() const;
  void VerifySuperBlock();
  uint32_t Incompatible() const { return IsVersion5() ? uint32_t(super_.incompatible) : 0; }
  uint32_t MoreFeatures() const {
    return super_.version & xfs::kHasMoreFeatures ? uint32_t(super_.more_features) : 0;
  }
  bool IsIdentifiedBesidesChecksum(const uint8_t* data, uint64_t disk_block, uint64_t owner,
                                   const xfs::Identity& identity) const;

  xfs::SuperBlock super_{};
  bool has_file_types_ = false;
  std::map<uint64_t, File*> open_files_;  // by inode
};
