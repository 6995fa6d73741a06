#pragma once

#include "core/file/filesys/framework/backup_records.h"

// What only the backups of this driver hold.
namespace ntfs {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

enum RestoreOptions : uint32_t {
  kOwnSecurity = 1,  // what the directory hands down, not what was saved
  kOwnTimes = 2,     // likewise
};

struct ObjectIdBuffer {
  uint8_t object[16];
  uint8_t birth_volume[16];
  uint8_t birth_object[16];
  uint8_t domain[16];
};
static_assert(sizeof(ObjectIdBuffer) == 64);

// --- Exported encrypted files

// Each part begins with its length and four letters.
inline constexpr uint64_t kEFSFile = 0x0053'0042'004F'0052;    // "ROBS"
inline constexpr uint64_t kEFSStream = 0x0053'0046'0054'004E;  // "NTFS"
inline constexpr uint64_t kEFSData = 0x0045'0052'0055'0047;    // "GURE"

struct EFSFileHeader {
  little_uint32_t version;  // 0x100, where others have a length
  little_uint64_t letters;
  uint8_t unused[8];
};
static_assert(sizeof(EFSFileHeader) == 20);

// The name follows, "::$DATA" for the unnamed stream.
struct EFSStreamHeader {
  little_uint32_t length;
  little_uint64_t letters;
  uint8_t unused[12];
  little_uint32_t name_size;  // in bytes
};
static_assert(sizeof(EFSStreamHeader) == 28);

inline constexpr uint16_t kEFSKeysName = 0x1910;  // of the stream with the keys

struct EFSDataHeader {
  little_uint32_t length;
  little_uint64_t letters;
  uint8_t unused[4];
};
static_assert(sizeof(EFSDataHeader) == 16);

// Stands before a piece of encrypted data, or in place of a hole. A table follows that tells the
// bytes stored of each unit, and zeros up to a whole block of the disk.
struct EFSBlockHeader : EFSDataHeader {
  little_uint64_t offset;       // in the stream
  little_uint32_t data_offset;  // from `offset` on
  little_uint32_t size;         // less than stored at the end of the stream
  little_uint32_t size_again;
  uint8_t unused_36[2];
  uint8_t unit_shift;
  uint8_t unit_shift_again;
  uint8_t cluster_shift;
  uint8_t version;  // 1
  little_uint16_t units;
};
static_assert(sizeof(EFSBlockHeader) == 44);

}  // namespace ntfs
