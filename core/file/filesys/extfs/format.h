#pragma once

#include <boost/endian/arithmetic.hpp>
#include <cstddef>

// What lies on an ext2, ext3 or ext4 volume.
namespace extfs {

using boost::endian::little_int32_t;
using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;

// Features that a driver may ignore.
enum CompatibleFeature : uint32_t {
  kHasJournal = 0x4,
  kResizeInode = 0x10,
  kTwoSuperBlockCopies = 0x200,
};

// Features without which a driver must not touch the volume.
enum IncompatibleFeature : uint32_t {
  kFileTypes = 0x2,  // directory entries tell the type
  kNeedsRecovery = 0x4,
  kMetaGroups = 0x10,
  kExtents = 0x40,
  k64Bit = 0x80,
  kMountProtection = 0x100,
  kFlexGroups = 0x200,
  kChecksumSeed = 0x2000,
};

// Features without which a driver may read the volume, but not change it.
enum ReadOnlyFeature : uint32_t {
  kSparseSuperBlocks = 0x1,
  kLargeFiles = 0x2,
  kHugeFiles = 0x8,
  kGroupChecksums = 0x10,
  kManyLinks = 0x20,
  kExtraInodeSize = 0x40,
  kQuota = 0x100,
  kMetadataChecksums = 0x400,
  kProjects = 0x2000,
  kOrphans = 0x10000,
};

inline constexpr uint32_t kSuperBlockOffset = 1024;

struct SuperBlock {
  little_uint32_t inodes_count;
  little_uint32_t blocks_count;
  little_uint32_t reserved_blocks;
  little_uint32_t free_blocks;
  little_uint32_t free_inodes;
  little_uint32_t first_data_block;
  little_uint32_t log_block_size;  // 0 is 1024 bytes
  little_uint32_t log_cluster_size;
  little_uint32_t blocks_per_group;
  little_uint32_t clusters_per_group;
  little_uint32_t inodes_per_group;
  uint8_t unused_2c[12];
  little_uint16_t magic;
  little_uint16_t state;
  uint8_t unused_3c[12];
  little_uint32_t creator_os;
  little_uint32_t revision;
  uint8_t unused_50[4];
  little_uint32_t first_inode;  // that isn't reserved
  little_uint16_t inode_size;
  uint8_t unused_5a[2];
  little_uint32_t compatible;  // features
  little_uint32_t incompatible;
  little_uint32_t read_only;
  uint8_t uuid[16];
  char volume_name[16];
  uint8_t unused_88[70];
  little_uint16_t reserved_descriptor_blocks;
  uint8_t unused_d0[28];
  little_uint32_t hash_seed[4];
  uint8_t default_hash_version;
  uint8_t unused_fd;
  little_uint16_t descriptor_size;
  uint8_t unused_100[4];
  little_uint32_t first_meta_group;
  uint8_t unused_108[72];
  little_uint32_t blocks_count_high;
  little_uint32_t reserved_blocks_high;
  little_uint32_t free_blocks_high;
  little_uint16_t least_extra_inode_size;
  little_uint16_t wanted_extra_inode_size;
  little_uint32_t flags;
  uint8_t unused_164[16];
  uint8_t log_groups_per_flex_group;
  uint8_t checksum_type;
  uint8_t unused_176[214];
  little_uint32_t copy_groups[2];  // with kTwoSuperBlockCopies; 0 for none
  uint8_t unused_254[28];
  little_uint32_t checksum_seed;
  uint8_t unused_274[392];
  little_uint32_t checksum;
};
static_assert(sizeof(SuperBlock) == 1024 && offsetof(SuperBlock, checksum_seed) == 0x270);

inline constexpr uint16_t kSuperBlockMagic = 0xEF53;
inline constexpr uint16_t kUnmounted = 1;  // of `state`: all that was changed is on the disk
inline constexpr uint8_t kCrc32cChecksums = 1;
inline constexpr uint32_t kUnsignedHash = 2;  // of `flags`: names were hashed as unsigned bytes

// Without the 64-bit feature a descriptor has the first 32 bytes only, and no high halves.
struct GroupDescriptor {
  little_uint32_t block_bitmap;
  little_uint32_t inode_bitmap;
  little_uint32_t inode_table;  // its first block
  little_uint16_t free_blocks;
  little_uint16_t free_inodes;
  little_uint16_t directories;
  little_uint16_t flags;
  uint8_t unused_14[4];
  little_uint16_t block_bitmap_checksum;
  little_uint16_t inode_bitmap_checksum;
  little_uint16_t unused_inodes;  // at the end of the table, where it may hold anything
  little_uint16_t checksum;
  little_uint32_t block_bitmap_high;
  little_uint32_t inode_bitmap_high;
  little_uint32_t inode_table_high;
  little_uint16_t free_blocks_high;
  little_uint16_t free_inodes_high;
  little_uint16_t directories_high;
  little_uint16_t unused_inodes_high;
  uint8_t unused_34[4];
  little_uint16_t block_bitmap_checksum_high;
  little_uint16_t inode_bitmap_checksum_high;
  uint8_t unused_3c[4];
};
static_assert(sizeof(GroupDescriptor) == 64 && offsetof(GroupDescriptor, checksum) == 0x1E);

// Tells of a bitmap that was never written, where groups or all metadata have checksums.
enum GroupFlag : uint16_t {
  kNoInodeBitmap = 0x1,
  kNoBlockBitmap = 0x2,
};

enum InodeFlag : uint32_t {
  kIndexedDirectory = 0x1000,
  kCountsBlocks = 0x40000,  // `sectors` is in blocks of the file system
  kHasExtents = 0x80000,
  kInheritsProject = 0x20000000,
};

struct InodeRecord {
  little_uint16_t mode;
  little_uint16_t owner;
  little_uint32_t size;
  little_int32_t access_time;
  little_int32_t change_time;
  little_int32_t modification_time;
  little_uint32_t deletion_time;
  little_uint16_t group;
  little_uint16_t links;
  little_uint32_t sectors;  // in use, of 512 bytes
  little_uint32_t flags;
  uint8_t unused_24[4];
  little_uint32_t block_area[15];  // a block map, the target of a short link or device numbers
  little_uint32_t generation;
  little_uint32_t attribute_block;
  little_uint32_t size_high;
  uint8_t unused_70[4];
  little_uint16_t sectors_high;
  little_uint16_t attribute_block_high;
  little_uint16_t owner_high;
  little_uint16_t group_high;
  little_uint16_t checksum;
  uint8_t unused_7e[2];
  // Small records end here. In larger ones `extra_size` tells how much of the rest is in use, its
  // own field included. Extended attributes may follow.
  little_uint16_t extra_size;
  little_uint16_t checksum_high;
  little_uint32_t change_time_extra;
  little_uint32_t modification_time_extra;
  little_uint32_t access_time_extra;
  little_int32_t creation_time;
  little_uint32_t creation_time_extra;
  uint8_t unused_98[4];
  little_uint32_t project;
};
static_assert(sizeof(InodeRecord) == 160 && offsetof(InodeRecord, extra_size) == 128);

// A block of extended attributes, which several files can share. Entries follow it.
struct AttributeHeader {
  little_uint32_t magic;
  little_uint32_t references;
  little_uint32_t blocks;
  little_uint32_t hash;
  little_uint32_t checksum;
  uint8_t unused[12];
};
static_assert(sizeof(AttributeHeader) == 32);

// Begins such a block, and stands before the attributes in an inode's own record.
inline constexpr uint32_t kAttributeMagic = 0xEA020000;

// One extended attribute, whose name follows it. Four bytes of 0 in place of an entry end them all.
struct AttributeEntry {
  uint8_t name_length;
  uint8_t name_index;  // what stands before the name
  little_uint16_t value_offset;
  little_uint32_t value_inode;
  little_uint32_t value_size;
  little_uint32_t hash;
};
static_assert(sizeof(AttributeEntry) == 16);

// Access lists are kept shorter than they are handed out: most of their entries have no id.
struct AccessEntry {
  little_uint16_t tag;
  little_uint16_t permissions;
};
static_assert(sizeof(AccessEntry) == 4);

enum AccessTag : uint16_t {
  kOwner = 0x1,
  kNamedUser = 0x2,  // an id follows, here and for kNamedGroup
  kOwningGroup = 0x4,
  kNamedGroup = 0x8,
  kMask = 0x10,
  kOthers = 0x20,
};

// The root of an extent tree is the inode's block area, its other nodes are blocks.
struct ExtentHeader {
  little_uint16_t magic;
  little_uint16_t count;
  little_uint16_t limit;
  little_uint16_t depth;  // 0: extents follow, else index entries
  little_uint32_t generation;
};
static_assert(sizeof(ExtentHeader) == 12);

inline constexpr uint16_t kExtentMagic = 0xF30A;

struct Extent {
  little_uint32_t first;   // block of the file
  little_uint16_t length;  // above kLongestExtent: the excess, allocated but never written
  little_uint16_t block_high;
  little_uint32_t block;
};
static_assert(sizeof(Extent) == 12);

inline constexpr uint32_t kLongestExtent = 32768;  // one less for blocks never written

struct ExtentIndex {
  little_uint32_t first;
  little_uint32_t block;
  little_uint16_t block_high;
  little_uint16_t unused;
};
static_assert(sizeof(ExtentIndex) == 12);

// A directory's entry for a file, whose name follows it.
struct EntryHeader {
  little_uint32_t inode;   // its number; 0 marks a free entry
  little_uint16_t length;  // up to the next entry
  uint8_t name_length;
  uint8_t type;  // 0 when the volume doesn't keep it here

  // The number that doesn't fit stands for an entry that fills a block of 65,536 bytes.
  uint32_t Length() const { return length == 0xFFFF ? 0x10000 : uint32_t(length); }
  void SetLength(uint32_t value) { length = value == 0x10000 ? 0xFFFF : uint16_t(value); }
};
static_assert(sizeof(EntryHeader) == 8);

inline constexpr uint32_t kLongestName = 255;
inline constexpr uint8_t kEntryTail = 0xDE;  // as a type

// Ends a block of a directory that has a checksum, and looks like a free entry.
struct EntryTail {
  EntryHeader header;
  little_uint32_t checksum;
};
static_assert(sizeof(EntryTail) == 12);

// The first block of an indexed directory.
struct IndexRoot {
  EntryHeader dot;
  uint8_t dot_name[4];
  EntryHeader dot_dot;  // reaches to the end of the block
  uint8_t dot_dot_name[4];
  uint8_t unused_18[4];
  uint8_t hash_version;
  uint8_t info_length;
  uint8_t levels;  // of index blocks below this one
  uint8_t unused_1f;
};
static_assert(sizeof(IndexRoot) == 32);

struct IndexEntry {
  little_uint32_t hash;   // the lowest in the block, plus 1 when it continues the block before
  little_uint32_t block;  // of the directory
};
static_assert(sizeof(IndexEntry) == 8);

// Takes the place of the hash in an index block's first entry, which needs none.
struct IndexLimits {
  little_uint16_t limit;
  little_uint16_t count;
};
static_assert(sizeof(IndexLimits) == 4);

// Follows the room for entries in an index block that has a checksum.
struct IndexTail {
  little_uint32_t unused;
  little_uint32_t checksum;
};
static_assert(sizeof(IndexTail) == 8);

}  // namespace extfs
