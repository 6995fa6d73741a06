#pragma once

#include <boost/endian/arithmetic.hpp>
#include <cstddef>

// What lies on an NTFS volume. A file is a record in the master file table, and consists of
// attributes: its names, its data, its index if it's a directory. A file reference is the number of
// a record in the lower 48 bits, and how often that was reused above.
namespace ntfs {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

struct BootSector {
  uint8_t jump[3];
  char system[8];  // "NTFS    "
  little_uint16_t sector_size;
  uint8_t sectors_per_cluster;  // above 224: 2 to the power of 256 less that
  uint8_t unused_0e[26];
  little_uint64_t sectors;
  little_uint64_t mft_cluster;
  little_uint64_t mirror_cluster;
  int8_t record_size;  // in clusters; negative: 2 to the power of the opposite, in bytes
  uint8_t unused_41[3];
  int8_t index_block_size;  // likewise
  uint8_t unused_45[3];
};
static_assert(sizeof(BootSector) == 0x48);

enum SystemRecord : uint64_t {
  kMftRecord = 0,
  kMirrorRecord = 1,
  kLogRecord = 2,
  kVolumeRecord = 3,
  kDefinitionsRecord = 4,
  kRootRecord = 5,
  kBitmapRecord = 6,
  kSecureRecord = 9,
  kUpcaseRecord = 10,
  kExtendRecord = 11,
  kMftExtensionRecord = 15,  // continues that of the master file table
  kFirstUserRecord = 16,     // all before it belong to the system
};

inline constexpr uint64_t kRecordNumber = 0xFFFF'FFFF'FFFF;  // the part of a file reference

enum RecordFlags : uint16_t {
  kRecordInUse = 1,
  kDirectoryRecord = 2,
  kOtherIndexRecord = 8,
};

struct RecordHeader {
  char magic[4];  // "FILE"
  little_uint16_t update_sequence_offset;
  little_uint16_t update_sequence_count;
  little_uint64_t log_sequence_number;
  little_uint16_t sequence_number;
  little_uint16_t links;
  little_uint16_t first_attribute;
  little_uint16_t flags;
  little_uint32_t used;  // bytes, with the end marker
  little_uint32_t allocated;
  little_uint64_t base_record;  // of a record that continues another one
  little_uint16_t next_instance;
};
static_assert(sizeof(RecordHeader) == 42);

enum AttributeType : uint32_t {
  kStandardInformation = 0x10,
  kAttributeList = 0x20,
  kFileName = 0x30,
  kObjectId = 0x40,
  kSecurityDescriptor = 0x50,
  kVolumeName = 0x60,
  kVolumeInformation = 0x70,
  kData = 0x80,
  kIndexRoot = 0x90,
  kIndexAllocation = 0xA0,
  kBitmap = 0xB0,
  kReparsePoint = 0xC0,
  kLoggedUtilityStream = 0x100,
  kAttributesEnd = 0xFFFFFFFF,
};

// What stands behind the last attribute of a record: that type, and a number that nobody reads.
inline constexpr uint64_t kRecordEnd = 0x11477982'FFFFFFFF;

enum AttributeFlags : uint16_t {
  kCompressed = 0x00FF,
  kEncrypted = 0x4000,
  kSparse = 0x8000,
};

struct AttributeHeader {
  little_uint32_t type;
  little_uint32_t length;
  uint8_t nonresident;
  uint8_t name_length;  // in UTF-16 units
  little_uint16_t name_offset;
  little_uint16_t flags;
  little_uint16_t instance;  // tells the attributes of a record apart
};
static_assert(sizeof(AttributeHeader) == 16);

struct ResidentHeader : AttributeHeader {
  little_uint32_t value_length;
  little_uint16_t value_offset;
  uint8_t indexed;
  uint8_t unused;
};
static_assert(sizeof(ResidentHeader) == 24);

// The value lies in clusters. Virtual cluster numbers count those of the value. When they take many
// runs, several attribute records have a part each.
struct NonresidentHeader : AttributeHeader {
  little_uint64_t lowest_vcn;
  little_uint64_t highest_vcn;
  little_uint16_t pairs_offset;  // of the mapping pairs, which tell the runs
  uint8_t compression_unit;      // 2 to its power: clusters that are compressed together
  uint8_t unused[5];
  // Only in the first part:
  little_uint64_t allocated;
  little_uint64_t size;
  little_uint64_t initialized;  // what lies behind counts as zeros
};
static_assert(sizeof(NonresidentHeader) == 64);

// The first part of a value that's compressed or has holes.
struct PackedHeader : NonresidentHeader {
  little_uint64_t held;  // bytes of the clusters that it really has
};
static_assert(sizeof(PackedHeader) == 72);

struct AttributeListEntry {
  little_uint32_t type;
  little_uint16_t length;
  uint8_t name_length;
  uint8_t name_offset;
  little_uint64_t lowest_vcn;
  little_uint64_t record;  // which holds the attribute record
  little_uint16_t instance;
};
static_assert(sizeof(AttributeListEntry) == 26);

// Times count 100 nanoseconds from 1601 on.
struct StandardInformation {
  little_uint64_t creation;
  little_uint64_t modification;
  little_uint64_t change;
  little_uint64_t access;
  little_uint32_t attributes;
  little_uint32_t unused_24[3];
  // Only since version 3:
  little_uint32_t owner;
  little_uint32_t security_id;
  little_uint64_t quota;
  little_uint64_t update_number;
};
static_assert(sizeof(StandardInformation) == 72);

inline constexpr uint32_t kOldStandardSize = offsetof(StandardInformation, owner);

enum FileAttributes : uint32_t {
  kHiddenFile = 0x2,
  kSettableAttributes = 0x3127,  // by users
  kReparseAttribute = 0x400,
  kPackedAttributes = 0xA00,  // with holes, or compressed
  kDirectoryAttribute = 0x10000000,
  // Names tell these, and a file's standard information needn't.
  kIndexAttributes = 0x30000000,
};

enum NameSpace : uint8_t {
  kPosixName = 0,
  kLongName = 1,
  kShortName = 2,  // stands beside a long one
  kLongAndShortName = 3,
};

// The name follows. What stands before it is a copy, often older than the file itself.
struct FileName {
  little_uint64_t parent;
  little_uint64_t creation;
  little_uint64_t modification;
  little_uint64_t change;
  little_uint64_t access;
  little_uint64_t allocated;
  little_uint64_t size;
  little_uint32_t attributes;
  little_uint32_t reparse_tag;
  uint8_t length;  // of the name, in UTF-16 units
  uint8_t name_space;
};
static_assert(sizeof(FileName) == 66);

inline constexpr uint32_t kVersion3 = 0x300;  // of the volume: major and minor number

struct VolumeInformation {
  uint8_t unused[8];
  uint8_t major_version;
  uint8_t minor_version;
  little_uint16_t flags;
};
static_assert(sizeof(VolumeInformation) == 12);

inline constexpr uint16_t kVolumeIsDirty = 1;  // to be checked by its own system

// What a volume allows for each type of attribute.
struct AttributeDefinition {
  uint8_t name[128];
  little_uint32_t type;
  little_uint32_t unused[2];
  little_uint32_t flags;
  little_uint64_t least_size;
  little_uint64_t largest_size;
};
static_assert(sizeof(AttributeDefinition) == 160);

inline constexpr uint32_t kMustBeResident = 0x40;

}  // namespace ntfs
