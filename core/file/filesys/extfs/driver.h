#pragma once

#include <optional>

#include "core/file/filesys/extfs/allocator.h"
#include "core/file/filesys/extfs/format.h"
#include "core/file/filesys/extfs/inode.h"
#include "core/file/filesys/extfs/location.h"
#include "core/file/filesys/framework/posix.h"
#include "core/resizer/bitmap.h"

namespace extfs {

class ExtfsFile;

// A mounted ext2, ext3 or ext4 volume. One whose journal holds changes is refused, since it reads
// wrong without them.
//
// Changes don't go through a journal. Before the first one the volume is marked as in use, and as
// sound again when all have reached the disk: after a power cut its own system knows that a check
// is due.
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
  // Brings the inodes into the cache, then the groups' descriptors, then the superblock.
  void FlushMetadata() override;
  void Free(uint32_t kind, uint64_t first, uint64_t count) override;
  uint32_t BlocksOfFreed(uint32_t kind) const override;
  void WriteBack() override;

  // --- For the driver's own parts

  const SuperBlock& Super() const { return super_; }
  bool Is64Bit() const { return super_.incompatible & k64Bit; }
  bool IsExt4() const;  // by its features
  bool HasMetadataChecksums() const { return super_.read_only & kMetadataChecksums; }
  bool HasGroupChecksums() const {
    return super_.read_only & (kMetadataChecksums | kGroupChecksums);
  }
  uint32_t ChecksumSeed() const { return checksum_seed_; }
  // Says that the volume uses the feature from now on. False when its kind doesn't have it.
  bool SetRoCompatFeature(ReadOnlyFeature feature);
  uint64_t BlocksCount() const { return blocks_count_; }
  uint32_t BytesPerBlock() const { return block_size_; }
  uint32_t DiskBlocksPerBlock() const { return disk_blocks_per_block_; }
  uint32_t InodeSize() const { return inode_size_; }
  uint32_t ReservedInodes() const;

  // Joins the halves of a number, whose high one counts only with the 64-bit feature.
  uint64_t Join(uint32_t low, uint32_t high) const {
    return Is64Bit() ? uint64_t(high) << 32 | low : low;
  }

  // Raises "The file is corrupted." for blocks outside the volume, as all that takes blocks does.
  void CheckBlocks(uint64_t block, uint64_t count) const;
  // Checks blocks that are about to change, and refuses also those where the volume keeps its
  // groups: damaged maps and bitmaps offer them to files.
  void CheckFileBlocks(uint64_t block, uint64_t count) const;
  // The block through the cache. `no_read` is for a caller who overwrites all of it at once.
  BufferRef GetBlockBuffer(uint64_t block, bool no_read = false);
  // Reads `size` bytes, which begin `offset` bytes into the block and may run on through the next.
  void ReadBlockBytes(void* to, uint64_t block, uint64_t offset, uint64_t size);
  // Writes such bytes. What lies `filled` bytes behind the start of the block, or further, counts
  // as zeros until then.
  void WriteBlockBytes(const void* from, uint64_t block, uint64_t offset, uint64_t size,
                       uint64_t filled);
  void ZeroBlocks(uint64_t block, uint64_t count);

  uint32_t GroupCount() const { return group_count_; }
  uint64_t GetGroupStart(uint64_t group) const {
    return group * super_.blocks_per_group + super_.first_data_block;
  }
  uint32_t InodeTableBlocks() const {  // of a group
    return super_.inodes_per_group / (block_size_ / inode_size_);
  }
  // Blocks at the start of the group that hold copies of the superblock and of descriptors, or are
  // kept free for more of them.
  uint32_t CountDescriptorBlocks(uint32_t group) const;
  const GroupDescriptor& GetGroupDescriptor(uint32_t group) const;
  GroupDescriptor& SetGroupDescriptor(uint32_t group);  // for a change
  // These join and part the halves of a descriptor's figure in the same way.
  uint32_t JoinCount(uint16_t low, uint16_t high) const {
    return Is64Bit() ? high << 16 | low : low;
  }
  void SplitCount(uint32_t count, little_uint16_t& low, little_uint16_t& high) const;

  ExtfsBlockAllocator& GetBlockAllocator();
  ExtfsInodeAllocator& GetInodeAllocator();

  InodeRef OpenInode(uint64_t index) { return inodes_.Open(index); }
  ExtfsInodeCache& Inodes() { return inodes_; }
  // Returns the block that holds the inode's record, and the record's offset there.
  BufferRef GetInodeData(uint64_t index, uint32_t& offset);
  bool IsInodeExcluded(uint32_t index) const;
  uint32_t InodeChecksumSeed(uint32_t index, uint32_t generation) const;
  InodeLocationProcessor& GetLocationProcessor(uint32_t inode_flags);

  // Returns the file that is open for the inode, or null.
  ExtfsFile* FindFileObject(uint32_t inode_index) const;
  // Returns the file that is open for the inode, or opens it.
  boost::intrusive_ptr<ExtfsFile> GetFileObject(const InodeRef& inode);
  void ForgetFileObject(uint32_t inode_index) { open_files_.erase(inode_index); }

 private:
  void ReadSuperBlock();
  void VerifySuperBlock();
  void CheckFileSystemFeatures();
  void ReadGeometry();
  void CheckCounts() const;
  void ReadGroupDescrs();
  void CollectGroupBlocks();
  uint64_t GetDescriptorBlock(uint32_t index) const;
  bool HasSuperBlockCopy(uint64_t group) const;
  uint16_t GroupDescChecksum(uint32_t group) const;

  void WriteGroupDescrs();
  void WriteSuperBlock();
  uint64_t CountFreeBlocks() const;
  void SetState(uint16_t state);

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
  uint32_t descriptors_together_ = 0;   // blocks of them that follow the superblock
  std::vector<uint8_t> descriptors_;    // of all groups
  std::vector<BlockRun> group_blocks_;  // no file's, ascending; known before the first change
  resizer::Bitmap changed_groups_;
  bool super_changed_ = false;
  bool marked_in_use_ = false;

  LegacyLocationProcessor indirect_maps_{*this};
  ExtentsLocationProcessor extent_trees_{*this};
  std::optional<ExtfsBlockAllocator> block_allocator_;
  std::optional<ExtfsInodeAllocator> inode_allocator_;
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
