#pragma once

#include <boost/endian/arithmetic.hpp>
#include <cstdint>

// What lies on an XFS volume. Everything is big-endian but the checksums.
//
// Blocks and inodes are numbered by group and place: the number's low bits are the place in the
// allocation group, and since a group needn't fill them, the numbers have gaps between the groups.
namespace xfs {

using boost::endian::big_int32_t;
using boost::endian::big_uint16_t;
using boost::endian::big_uint32_t;
using boost::endian::big_uint64_t;
using boost::endian::little_uint32_t;

inline constexpr uint32_t kSuperBlockMagic = 0x58465342;  // "XFSB"

enum VersionBits : uint16_t {
  kVersionMask = 0x000F,
  kSharedVolume = 0x0200,
  kDirectories2 = 0x2000,
  kHasMoreFeatures = 0x8000,
};

enum MoreFeatures : uint32_t {  // of version 4
  kLazyCounters = 0x2,
  kAttributes2 = 0x8,
  kProjectIds32 = 0x80,
  kFileTypes4 = 0x200,
};

enum IncompatibleFeatures : uint32_t {  // of version 5
  kFileTypes = 0x1,
  kSparseInodes = 0x2,
  kMetadataUuid = 0x4,
  kBigTimes = 0x8,
  kBigExtentCounts = 0x20,
};

struct SuperBlock {
  big_uint32_t magic;
  big_uint32_t block_size;
  big_uint64_t total_blocks;
  uint8_t unused_16[16];
  uint8_t uuid[16];
  uint8_t unused_48[8];
  big_uint64_t root_inode;
  uint8_t unused_64[16];
  big_uint32_t realtime_extent_size;  // in blocks
  big_uint32_t group_blocks;
  big_uint32_t group_count;
  uint8_t unused_92[8];
  big_uint16_t version;
  big_uint16_t sector_size;
  big_uint16_t inode_size;
  big_uint16_t inodes_per_block;
  char volume_name[12];
  uint8_t log_block_size;
  uint8_t log_sector_size;
  uint8_t log_inode_size;
  uint8_t log_inodes_per_block;
  uint8_t log_group_blocks;  // rounded up
  uint8_t unused_125[2];
  uint8_t most_inode_percent;
  uint8_t unused_128[16];
  big_uint64_t free_blocks;
  uint8_t unused_152[27];
  uint8_t shared_version;
  big_uint32_t inode_alignment;  // in blocks
  uint8_t unused_184[8];
  uint8_t log_directory_blocks;  // blocks in a block of a directory
  uint8_t unused_193[3];
  big_uint32_t log_stripe_unit;
  big_uint32_t more_features;
  uint8_t unused_204[12];
  big_uint32_t incompatible;
  uint8_t unused_220[4];
  little_uint32_t checksum;
  uint8_t unused_228[20];
  uint8_t metadata_uuid[16];
};
static_assert(sizeof(SuperBlock) == 264);

enum class ForkFormat : uint8_t { kDevice, kLocal, kExtents, kTree };

enum InodeFlags : uint16_t {
  kRealTime = 0x0001,  // the data lie on another device
  kImmutable = 0x0008,
  kAppendOnly = 0x0010,
  kSynchronous = 0x0020,
  kNoAccessTime = 0x0040,
  kNoDump = 0x0080,
};

enum InodeFlags2 : uint64_t { kHasBigTimes = 0x8, kHasBigExtentCounts = 0x10 };

inline constexpr uint16_t kInodeMagic = 0x494E;  // "IN"
inline constexpr uint32_t kOldInodeCore = 100;   // the data fork begins behind it

struct InodeRecord {
  big_uint16_t magic;
  big_uint16_t mode;
  uint8_t version;
  ForkFormat data_format;
  big_uint16_t old_links;  // version 1
  big_uint32_t owner;
  big_uint32_t group;
  big_uint32_t links;
  uint8_t unused_20[4];
  big_uint64_t big_data_extents;  // with big extent counts
  uint8_t access_time[8];
  uint8_t modification_time[8];
  uint8_t change_time[8];
  big_uint64_t size;
  big_uint64_t blocks;
  uint8_t unused_72[4];
  big_uint32_t data_extents;  // with big extent counts: those of the attributes
  big_uint16_t attribute_extents;
  uint8_t attribute_offset;  // of that fork behind the data fork's start, in units of 8 bytes
  ForkFormat attribute_format;
  uint8_t unused_84[6];
  big_uint16_t flags;
  uint8_t unused_92[8];
  // From here on only version 3.
  little_uint32_t checksum;
  uint8_t unused_104[16];
  big_uint64_t flags2;
  uint8_t unused_128[16];
  uint8_t creation_time[8];
  big_uint64_t number;
  uint8_t uuid[16];
};
static_assert(sizeof(InodeRecord) == 176);

// Adjacent blocks of a file: a flag for reserved space that reads as zeros, then 54 bits for the
// first block in the file, 52 for the first on the volume, and 21 for their count.
struct ExtentRecord {
  big_uint64_t high;
  big_uint64_t low;

  bool IsUnwritten() const { return high >> 63; }
  uint64_t FileBlock() const { return high >> 9 & ((uint64_t(1) << 54) - 1); }
  uint64_t Block() const { return (high & 0x1FF) << 43 | low >> 21; }
  uint64_t Count() const { return low & 0x1FFFFF; }
  uint64_t End() const { return FileBlock() + Count(); }
};
static_assert(sizeof(ExtentRecord) == 16);

// The root of an extent tree, in the inode. Behind it, and behind the header of an inner block, is
// room for the most keys (a file block each), then for as many child blocks.
struct TreeRoot {
  big_uint16_t level;
  big_uint16_t count;
};
static_assert(sizeof(TreeRoot) == 4);

inline constexpr uint32_t kTreeBlock4 = 0x424D4150;  // "BMAP"
inline constexpr uint32_t kTreeBlock5 = 0x424D4133;  // "BMA3"
inline constexpr uint64_t kNoSibling = UINT64_MAX;

struct TreeBlock {
  big_uint32_t magic;
  big_uint16_t level;  // 0 for a leaf, which holds extents
  big_uint16_t count;
  big_uint64_t left_sibling;
  big_uint64_t right_sibling;
};
static_assert(sizeof(TreeBlock) == 24);
inline constexpr uint32_t kTreeBlock5Header = 72;

// A directory without blocks, in the inode. Behind the parent's number, of 4 or 8 bytes, follow
// the entries: length of the name, 2 bytes, name, perhaps a type, and the inode's number.
struct ShortDirectory {
  uint8_t count;
  uint8_t long_numbers;  // how many entries need 8 bytes; if any does, all have them
};

inline constexpr uint32_t kSingleBlock4 = 0x58443242;  // "XD2B": the whole directory
inline constexpr uint32_t kDataBlock4 = 0x58443244;    // "XD2D"
inline constexpr uint32_t kSingleBlock5 = 0x58444233;  // "XDB3"
inline constexpr uint32_t kDataBlock5 = 0x58444433;    // "XDD3"
inline constexpr uint32_t kDirectoryHeader4 = 16;
inline constexpr uint32_t kDirectoryHeader5 = 64;
inline constexpr uint16_t kFreeSpan = 0xFFFF;
inline constexpr uint64_t kDirectoryDataEnd = uint64_t(32) << 30;  // hashes lie behind

// Ends a directory of one block. The hash entries lie before it.
struct DirectoryTail {
  big_uint32_t count;
  big_uint32_t stale;
};

struct FreeSpan {
  big_uint16_t mark;
  big_uint16_t length;
};

struct DirectoryEntry {
  big_uint64_t inode;
  uint8_t name_length;
};
static_assert(sizeof(DirectoryEntry) == 9);

inline constexpr uint32_t kLinkMagic = 0x58534C4D;   // "XSLM"
inline constexpr uint32_t kValueMagic = 0x5841524D;  // "XARM"

// Version 5: before a piece of a long link's target or a long attribute's value.
struct RemoteHeader {
  big_uint32_t magic;
  big_uint32_t offset;  // of the piece in the whole
  big_uint32_t length;
  little_uint32_t checksum;
  uint8_t uuid[16];
  big_uint64_t owner;
  big_uint64_t address;
  big_uint64_t log_position;
};
static_assert(sizeof(RemoteHeader) == 56);

// Extended attributes that fit into the inode: this, then the entries, each with its name and value
// behind it.
struct ShortAttributes {
  big_uint16_t size;  // of all
  uint8_t count;
  uint8_t unused_3;
};
static_assert(sizeof(ShortAttributes) == 4);

struct ShortAttribute {
  uint8_t name_length;
  uint8_t value_length;
  uint8_t flags;
};
static_assert(sizeof(ShortAttribute) == 3);

enum AttributeFlags : uint8_t {
  kLocalValue = 0x01,
  kRootAttribute = 0x02,
  kSecureAttribute = 0x04,
  kIncomplete = 0x80,  // being written, or removed, when the machine stopped
};

// More of them form a tree. Version 5 has other magic numbers, and an identity before the counts.
struct AttributeBlock {
  big_uint32_t next;  // leaf, 0 behind the last one
  big_uint32_t previous;
  big_uint16_t magic;
  big_uint16_t unused_10;
};
static_assert(sizeof(AttributeBlock) == 12);

struct AttributeBlockCounts {
  big_uint16_t count;
  big_uint16_t level;  // of a node
};

struct AttributeBlockLayout {
  uint16_t leaf_magic;
  uint16_t node_magic;
  uint32_t counts;  // where they lie, and the entries of both kinds
  uint32_t leaf_entries;
  uint32_t node_entries;
};
inline constexpr AttributeBlockLayout kAttributeBlock4{0xFBEE, 0xFEBE, 12, 32, 16};
inline constexpr AttributeBlockLayout kAttributeBlock5{0x3BEE, 0x3EBE, 56, 80, 64};

struct AttributeNodeEntry {
  big_uint32_t hash;
  big_uint32_t child;
};
static_assert(sizeof(AttributeNodeEntry) == 8);

struct AttributeLeafEntry {
  big_uint32_t hash;
  big_uint16_t offset;  // in the block, of one of the following, behind which the name lies
  uint8_t flags;
  uint8_t unused_7;
};
static_assert(sizeof(AttributeLeafEntry) == 8);

struct LocalAttribute {  // the value lies behind the name
  big_uint16_t value_length;
  uint8_t name_length;
};
static_assert(sizeof(LocalAttribute) == 3);

struct RemoteAttribute {
  big_uint32_t value_block;
  big_uint32_t value_length;
  uint8_t name_length;
};
static_assert(sizeof(RemoteAttribute) == 9);

// The value that holds an access-control list: a count, then entries.
struct AccessEntry {
  big_uint32_t tag;
  big_uint32_t id;
  big_uint16_t permissions;
  big_uint16_t unused_10;
};
static_assert(sizeof(AccessEntry) == 12);

// Where a structure of version 5 says what it is: positions of its checksum, its own address in
// units of 512 bytes, the volume's identifier and the inode that it belongs to.
struct Identity {
  uint8_t checksum;
  uint8_t address;
  uint8_t uuid;
  uint8_t owner;
};
inline constexpr Identity kTreeBlockIdentity{64, 24, 40, 56};
inline constexpr Identity kDirectoryIdentity{4, 8, 24, 40};
inline constexpr Identity kRemoteIdentity{12, 40, 16, 32};
inline constexpr Identity kAttributeIdentity{12, 16, 32, 48};

}  // namespace xfs
