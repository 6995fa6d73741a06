#pragma once

#include "core/file/filesys/extfs/format.h"
#include "core/file/filesys/extfs/inode.h"
#include "core/file/filesys/extfs/location.h"
#include "core/file/filesys/framework/posix.h"

namespace extfs {

class ExtfsFile;

// A mounted ext2, ext3 or ext4 volume. Reads, and changes nothing yet. A volume whose journal
// holds changes is refused, since it reads wrong without them.
//
// "Block" means a block of the file system here, which is one or several of the disk's. Inodes are
// known by their index, the number minus 1.
class ExtfsDriver : public FileSystemDriverPosix {
 public:
  // The filter has a bit for each inode, the lowest of the first byte for index 0. Files and
  // directories whose bit is clear or missing stay hidden. `filter_size` counts bits.
  ExtfsDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t partition_size,
              uint32_t cache_key, const uint8_t* filter = nullptr, uint32_t filter_size = 0);
  ~ExtfsDriver() override;

  std::unique_ptr<DirectoryObject> OpenDirById(uint64_t id) override;
  uint64_t GetRootId() override { return 2; }
  const char* FSType() override;
  void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) override;
  void GetVolumeLabel(char16_t* buffer, uint32_t units) override;
  bool CanBackup() override { return true; }
  void PrepareToWrite() override;

  // --- For the driver's own parts

  const SuperBlock& Super() const { return super_; }
  bool Is64Bit() const { return super_.incompatible & k64Bit; }
  bool HasMetadataChecksums() const { return super_.read_only & kMetadataChecksums; }
  uint64_t BlocksCount() const { return blocks_count_; }
  uint32_t BytesPerBlock() const { return block_size_; }
  uint32_t DiskBlocksPerBlock() const { return disk_blocks_per_block_; }
  uint32_t InodeSize() const { return inode_size_; }

  // A number whose high half counts only with the 64-bit feature.
  uint64_t Join(uint32_t low, uint32_t high) const {
    return Is64Bit() ? uint64_t(high) << 32 | low : low;
  }

  // Blocks outside the volume raise "The file is corrupted.".
  BufferRef GetBlockBuffer(uint64_t block);
  // `size` bytes that begin `offset` bytes into the block and may run on through the next ones.
  void ReadBlocks(void* to, uint64_t block, uint64_t offset, uint64_t size);

  InodeRef OpenInode(uint64_t index) { return inodes_.Open(index); }
  // The block that holds the inode's record, and where in it.
  BufferRef GetInodeData(uint64_t index, uint32_t& offset);
  bool IsInodeExcluded(uint32_t index) const;
  uint32_t InodeChecksumSeed(uint32_t index, uint32_t generation) const;
  InodeLocationProcessor& GetLocationProcessor(uint32_t inode_flags);

  // The file that is open for the inode, or a new one.
  boost::intrusive_ptr<ExtfsFile> GetFileObject(const InodeRef& inode);
  void ForgetFileObject(uint32_t inode_index) { open_files_.erase(inode_index); }

 private:
  void ReadSuperBlock();
  void VerifySuperBlock();
  void CheckFileSystemFeatures();
  void ReadGeometry();
  void CheckCounts() const;
  void ReadGroupDescrs();
  bool HasSuperBlockCopy(uint64_t group) const;
  uint16_t GroupDescChecksum(uint32_t group, const uint8_t* descriptor) const;
  uint64_t GetInodeTableBlock(uint32_t group) const;
  void CheckBlocks(uint64_t block, uint64_t count) const;

  const uint8_t* const filter_;
  const uint32_t filter_size_;
  bool read_only_;

  SuperBlock super_{};
  uint32_t checksum_seed_ = 0;
  uint64_t blocks_count_ = 0;
  uint32_t block_size_ = 0;
  uint32_t disk_blocks_per_block_ = 0;
  uint32_t inode_size_ = 0;
  uint32_t group_count_ = 0;
  uint32_t descriptor_size_ = 0;
  std::unique_ptr<uint8_t[]> descriptors_;  // of all groups

  LegacyLocationProcessor indirect_maps_{*this};
  ExtentsLocationProcessor extent_trees_{*this};
  ExtfsInodeCache inodes_{*this};
  std::map<uint32_t, ExtfsFile*> open_files_;  // by inode index
};

// The checksum of a cached block is verified once.
inline bool IsBufferVerified(const FileSystemBufferHolder::BufferRef& buffer) {
  return buffer.Notes()[0];
}
inline void MarkBufferVerified(const FileSystemBufferHolder::BufferRef& buffer) {
  buffer.Notes()[0] = 1;
}

}  // namespace extfs
