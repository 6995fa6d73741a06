#pragma once

#include <boost/endian/arithmetic.hpp>
#include <cstddef>

// What lies on a ReFS volume, of the first generation (1.x) or of today's (3.x). A "cluster" of 1.x
// is a block of 16 KiB here: in these it counts everywhere, whatever its boot sector says.
namespace refs {

using boost::endian::little_int64_t;
using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

struct BootSector {
  char jump[3];
  char name[4];  // "ReFS"
  little_uint32_t zero;
  uint8_t unused_0b[5];
  char identifier[4];  // "FSRS"
  little_uint16_t length;
  little_uint16_t checksum;  // over `length` bytes, without itself and the jump
  little_uint64_t sector_count;
  little_uint32_t bytes_per_sector;
  little_uint32_t sectors_per_cluster;
  uint8_t major_version;
  uint8_t unused_29[47];
};
static_assert(sizeof(BootSector) == 88);

enum ChecksumKind : uint32_t {
  kNoChecksums = 0x08000000,
  kCrc32c = 0x08010000,
  kCrc64 = 0x08020000,
  kCrc64OfBlocks = 0x08020001,  // one for each block of a run
};

struct Checksum {
  little_uint32_t kind;
  little_uint32_t length;  // 4 or 8
  little_uint64_t value;
};
static_assert(sizeof(Checksum) == 16);

// Where a tree's node lies, and what it must add up to. In 3.x a node has up to four clusters;
// later formats append more that nobody needs for reading.
struct NodeReference {
  little_uint64_t clusters[4];
  Checksum checksum;
};
static_assert(sizeof(NodeReference) == 48);
inline constexpr uint32_t kLongReferenceSize = 104;

struct NodeReferenceV1 {
  little_uint64_t clusters[1];
  Checksum checksum;
};
static_assert(sizeof(NodeReferenceV1) == 24);

constexpr bool IsReferenceSize(uint64_t size, uint64_t expected) {
  return size == expected || (expected == sizeof(NodeReference) && size == kLongReferenceSize);
}

// A page's checksum of itself is such a reference, which counts as zeros.
struct OwnChecksumPlace {
  little_uint32_t offset;
  little_uint32_t length;
};

// The pages from which a mount starts are known by their own clusters. Whatever they refer to lies
// behind their fields: not before kFieldsEnd.
struct SuperBlock {
  static constexpr char kSignature[] = "SUPB";
  static constexpr uint32_t kFieldsEnd = 192;
  using Reference = NodeReference;

  char signature[4];
  uint8_t unused_04[28];
  little_uint64_t cluster;
  uint8_t unused_28[72];
  little_uint32_t checkpoints;  // offset of their cluster numbers
  little_uint32_t checkpoint_count;
  OwnChecksumPlace own_checksum;
};
static_assert(sizeof(SuperBlock) == 128);

struct Checkpoint {
  static constexpr char kSignature[] = "CHKP";
  static constexpr uint32_t kFieldsEnd = 168;
  using Reference = NodeReference;

  char signature[4];
  uint8_t unused_04[28];
  little_uint64_t cluster;
  uint8_t unused_28[48];
  OwnChecksumPlace own_checksum;
  little_uint64_t sequence;  // the greatest is the newest
  uint8_t unused_68[40];
  little_uint32_t root_count;
  little_uint32_t roots;  // offset of their offsets, or the first of these itself
};
static_assert(offsetof(Checkpoint, own_checksum) == 88);
static_assert(sizeof(Checkpoint) == 152);

inline constexpr uint32_t kRootCount = 13;
enum RootPosition { kObjectRoot = 0, kContainerRoot = 7, kSlabIndexRoot = 10 };

struct SuperBlockV1 {
  static constexpr char kSignature[] = "";
  static constexpr uint32_t kFieldsEnd = 160;
  using Reference = NodeReferenceV1;

  little_uint64_t cluster;
  uint8_t unused_08[72];
  little_uint32_t checkpoints;
  little_uint32_t checkpoint_count;
  OwnChecksumPlace own_checksum;
};
static_assert(sizeof(SuperBlockV1) == 96);

struct CheckpointV1 {
  static constexpr char kSignature[] = "";
  static constexpr uint32_t kFieldsEnd = 116;
  using Reference = NodeReferenceV1;

  little_uint64_t cluster;
  uint8_t unused_08[48];
  OwnChecksumPlace own_checksum;
  little_uint64_t sequence;
  uint8_t unused_48[16];
  little_uint32_t root_count;   // 6
  little_uint32_t object_root;  // offset of its reference
};
static_assert(sizeof(CheckpointV1) == 96);

// Numbers of tables, which their nodes carry.
enum TableId : uint64_t {
  kAnyTable = 0,  // nodes of a tree inside a record, in 3.x
  kObjectTable = 2,
  kUpcaseTable = 7,
  kContainerTable = 0xB,  // alone refers to its nodes by the clusters where they lie
  kSlabIndexTable = 0xE,
  kVolumeTable = 0x500,
  kRootDirectory = 0x600,
};

// Directories are known by their tables; the root's number may be left out.
constexpr uint64_t DirectoryTable(uint64_t id) {
  return id ? id : uint64_t(kRootDirectory);
}

// Keys of the volume table.
inline constexpr uint64_t kLabelKey = 0x510;
inline constexpr uint64_t kUpcaseKeyV1 = 0x530;

struct NodeHeader {
  char signature[4];  // "MSB+"
  uint8_t unused_04[28];
  little_uint64_t cluster;
  uint8_t unused_28[24];
  little_uint64_t table_high;  // 0
  little_uint64_t table;
};
static_assert(sizeof(NodeHeader) == 80);

struct NodeHeaderV1 {
  little_uint64_t cluster;
  uint8_t unused_08[8];
  little_uint64_t table_high;
  little_uint64_t table;
  uint8_t unused_20[16];
};
static_assert(sizeof(NodeHeaderV1) == 48);

// A node's body begins with the offset of this index. Between them lies what belongs to the tree as
// a whole, a file's size for instance. All else counts from the index.
struct NodeIndexV1 {
  little_uint32_t records_start;
  little_uint32_t records_end;
  uint8_t unused_08[8];
  little_uint32_t slots;  // offsets of the records, in the order of their keys
  little_uint32_t slot_count;
  little_uint32_t end;
};
static_assert(sizeof(NodeIndexV1) == 28);

struct NodeIndex {
  little_uint32_t records_start;
  little_uint32_t records_end;
  uint8_t unused_08[8];
  little_uint32_t slots;  // only their low halves count
  little_uint32_t slot_count;
  uint8_t unused_18[8];
  little_uint32_t end;
};
static_assert(sizeof(NodeIndex) == 36);

struct RecordHeader {
  little_uint32_t length;
  little_uint16_t key;
  little_uint16_t key_length;
  little_uint16_t flags;
  little_uint16_t value;
  little_uint32_t value_length;
};
static_assert(sizeof(RecordHeader) == 16);
inline constexpr uint16_t kLeadsToNode = 0x2;

// A record of an extent table in 3.x. The checksums of its data lie behind it.
struct ExtentRecord {
  little_uint64_t first_cluster;
  little_uint16_t flags;
  little_uint16_t length;
  little_uint64_t file_cluster;
  little_uint32_t cluster_count;
};
static_assert(sizeof(ExtentRecord) == 24);

enum ExtentFlags : uint16_t {
  kAllocated = 0x10,
  kPlainExtent = 0x50,
  kCrc32cExtent = 0xD0,
  kCrc64Extent = 0x150,
};

struct ExtentRecordV1 {
  little_uint64_t file_cluster;
  little_uint64_t cluster_count;
  little_uint64_t first_cluster;
  little_uint32_t checksum_kind;
  little_uint32_t checksum_bytes;
};
static_assert(sizeof(ExtentRecordV1) == 32);

struct RegionKey {
  little_uint64_t start;
  little_uint64_t length;
};
static_assert(sizeof(RegionKey) == 16);

// Records of a directory begin their keys with a type and a kind.
enum DirectoryKeyType : uint16_t { kSelfKey = 0x10, kNameKey = 0x30, kHardLinkKey = 0x40 };
enum NameKind : uint16_t { kFileName = 1, kLinkName = 2 };  // a link leads to another record

struct DirectoryKey {
  little_uint16_t type;
  little_uint16_t kind;
};
static_assert(sizeof(DirectoryKey) == 4);

struct HardLinkKey {
  little_uint16_t type;
  uint8_t unused_02[6];
  little_uint64_t file;
  little_uint64_t directory;
};
static_assert(sizeof(HardLinkKey) == 24);

// Times on the volume: in 100 nanoseconds since 1601.
struct Times {
  little_uint64_t created;
  little_uint64_t modified;
  little_uint64_t changed;
  little_uint64_t accessed;
};

enum Attributes : uint32_t {
  kHidden = 0x2,
  kDirectoryAttribute = 0x10,
  kReparsePoint = 0x400,
  kDirectoryEntry = 0x10000000,
};

// The value of a name that leads to a directory or, in 3.x, to a file with several names.
struct LinkRecord {
  little_uint64_t file;       // 3.x: 0 for a directory
  little_uint64_t directory;  // 3.x: itself, or the one that holds the file's record
  Times times;
  little_uint64_t size_on_disk;
  little_uint64_t size;
  little_uint32_t attributes;
  little_uint32_t reparse_tag;
};
static_assert(sizeof(LinkRecord) == 72);

// The record of a plain file. It lies in the file's tree, before the index.
struct FileRecord {
  Times times;
  little_uint32_t attributes;
  uint8_t unused_24[12];
  little_uint64_t size;
  little_uint64_t size_on_disk;
  uint8_t unused_40[20];
  little_uint32_t reparse_tag;
  little_uint64_t file;
  uint8_t unused_60[32];
};
static_assert(offsetof(FileRecord, reparse_tag) == 84);
static_assert(sizeof(FileRecord) == 128);

struct FileRecordV1 {
  Times times;
  little_uint32_t attributes;
  uint8_t unused_24[4];
  little_uint64_t file;
  little_uint64_t directory;
  uint8_t unused_38[8];
  little_uint64_t size;
  little_uint64_t size_on_disk;
  uint8_t unused_50[20];
  little_uint32_t reparse_tag;
  uint8_t unused_68[12];
};
static_assert(offsetof(FileRecordV1, reparse_tag) == 100);
static_assert(sizeof(FileRecordV1) == 116);

// Where a tree inside a record keeps what belongs to all of it.
struct TreeValueHeader {
  little_uint32_t index;
  little_uint16_t record;
};
static_assert(sizeof(TreeValueHeader) == 6);

// Tells of a file's data in extents.
struct DataRecord {
  uint8_t unused_00[20];
  little_uint64_t size;
  little_uint64_t valid_size;  // nothing was ever written behind it
  uint8_t unused_24[8];
};
static_assert(sizeof(DataRecord) == 44);

// The value of an attribute that holds its data itself.
struct ResidentValue {
  uint8_t unused_00[4];
  little_uint32_t length;
  little_uint32_t data;  // offset
};
static_assert(sizeof(ResidentValue) == 12);

// The resident part of a small file, before its data.
struct InlineData {
  little_uint32_t data;  // offset
  uint8_t unused_04[16];
  little_uint64_t size;
  uint8_t unused_1c[16];
};
static_assert(sizeof(InlineData) == 44);

enum ReparseTag : uint32_t {
  kMountPointTag = 0xA0000003,
  kSymbolicLinkTag = 0xA000000C,
  kPlaceholderTag = 0x80000009,
  kNamesAnother = 0x20000000,  // a bit in every tag that stands for something else
};

// A link's data; the names follow. A mount point has no flags.
struct ReparseData {
  little_uint32_t tag;
  uint8_t unused_04[4];
  little_uint16_t name;  // offset among the names
  little_uint16_t name_length;
  uint8_t unused_0c[4];
};
static_assert(sizeof(ReparseData) == 16);
inline constexpr uint32_t kRelativeLink = 0x1;

// 3.x: the volume's clusters are numbered through containers of 64 MiB, which can move.
inline constexpr uint32_t kContainerSize = 0x4000000;

// Keys of the container table and of the slab index.
struct SlabKey {
  little_uint64_t container;
  little_uint32_t part;
  little_uint32_t type;
};
static_assert(sizeof(SlabKey) == 16);

enum SlabKeyType : uint32_t { kContainerType = 1, kPresenceType = 3, kChunksType = 7 };

enum Compression : uint32_t { kUncompressed = 0, kLz4 = 1, kZstd = 2 };

struct ClusterRange {
  little_uint64_t first_cluster;
  little_uint64_t cluster_count;
};
static_assert(sizeof(ClusterRange) == 16);

// The container's ranges follow, to the value's end. A value has at least one.
struct ContainerRecord {
  SlabKey key;
  uint8_t unused_10[32];
  little_uint32_t compression;
  little_uint32_t chunk_size;
  uint8_t unused_38[2];
  little_uint16_t chunks_per_record;
  uint8_t unused_3c[16];
  little_uint32_t range_count;
  uint8_t unused_50[64];
};
static_assert(sizeof(ContainerRecord) == 144);

// A bit for each of the container's clusters follows, the lowest first.
struct PresenceRecord {
  SlabKey key;
  uint8_t unused_10[32];
};
static_assert(sizeof(PresenceRecord) == 48);

// For each chunk follows where it ends in the container's packed data, in 32 bits.
struct ChunksRecord {
  SlabKey key;
  little_uint64_t first_byte;  // unpacked
  little_uint64_t end;         // unpacked, from the record's first chunk on
  little_uint64_t packed_start;
  uint8_t unused_28[12];
  little_uint32_t chunk_count;
  uint8_t unused_38[8];
};
static_assert(sizeof(ChunksRecord) == 64);

}  // namespace refs
