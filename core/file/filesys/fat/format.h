#pragma once

#include <array>
#include <boost/endian/arithmetic.hpp>
#include <cstdint>

// What lies on a FAT volume.
namespace fat {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;

// The volume's first block.
struct BootSector {
  uint8_t jump;
  uint8_t jump_target[2];
  char maker[8];
  little_uint16_t sector_size;
  uint8_t sectors_per_cluster;
  little_uint16_t reserved_sectors;  // the first table follows them
  int8_t table_count;
  little_uint16_t root_entries;  // 0 on FAT32
  little_uint16_t sectors_small;
  uint8_t media;
  little_uint16_t table_sectors;  // 0 on FAT32
  uint8_t disk_geometry[4];
  little_uint32_t sectors_before;
  little_uint32_t sectors;  // 0 when sectors_small tells their number
  union {
    struct {
      uint8_t ignored[7];
      char label[11];
    } fat16;  // and on FAT12
    struct {
      little_uint32_t table_sectors;
      little_uint16_t flags;  // bits 0 to 3 number the table in use
      little_uint16_t version;
      little_uint32_t root_cluster;
      little_uint16_t fs_info_sector;
      uint8_t ignored[21];
      char label[11];
    } fat32;
  };
};
static_assert(sizeof(BootSector) == 82);

// A sector of FAT32 volumes that tells how much is free.
struct FSInfo {
  static constexpr uint32_t kLeadSignature = 0x41615252;
  static constexpr uint32_t kSignature = 0x61417272;

  little_uint32_t lead_signature;
  uint8_t reserved[480];
  little_uint32_t signature;
  little_uint32_t free_clusters;
};
static_assert(sizeof(FSInfo) == 492);

// A name of eight characters and three, both filled with spaces, in the 8-bit code page.
using ShortName = std::array<char, 11>;

enum Attributes : uint8_t {
  kHiddenAttribute = 0x02,
  kLabelAttribute = 0x08,
  kDirectoryAttribute = 0x10,
  kLongNameAttributes = 0x0F,  // exactly these, of a part of a long name
};

// One entry of a directory.
struct ShortEntry {
  // First characters of a name that have a meaning of their own.
  static constexpr char kEnd = 0;
  static constexpr char kDeleted = '\xE5';
  static constexpr char kReplacesE5 = '\x05';

  ShortName name;
  uint8_t attributes;
  uint8_t shown_in_lower_case;  // 0x08: the first eight characters, 0x10: the last three
  uint8_t creation_10ms;
  little_uint16_t creation_time;
  little_uint16_t creation_date;
  little_uint16_t access_date;
  little_uint16_t cluster_high;  // used on FAT32 alone
  little_uint16_t write_time;
  little_uint16_t write_date;
  little_uint16_t cluster;
  little_uint32_t size;
};
static_assert(sizeof(ShortEntry) == 32);

// Thirteen units of a long name. The entries of a name stand before its short entry, the last part
// first.
struct LongNameEntry {
  static constexpr uint8_t kLastPart = 0x40;
  static constexpr uint32_t kMostParts = 20;

  uint8_t part;  // its number, from 1 on
  little_uint16_t units1[5];
  uint8_t attributes;
  uint8_t type;
  uint8_t checksum;  // of the short name
  little_uint16_t units2[6];
  little_uint16_t cluster;  // always 0
  little_uint16_t units3[2];
};
static_assert(sizeof(LongNameEntry) == 32);

}  // namespace fat
