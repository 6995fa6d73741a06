#pragma once

#include <boost/endian/arithmetic.hpp>

// The streams that the backup of a file or directory consists of. Numbers are little-endian, names
// in UTF-16 without an end.
namespace ntfs {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

// In this order.
enum BackupPieceKind : uint32_t {
  kAttributesPiece = 1,  // 32 bits, as DOS has them
  kFileTimesPiece = 5,
  kWinStreamsPiece = 2,    // records, each behind a WinStreamHeader
  kEFSStreamsPiece = 3,    // an encrypted file in the form in which Windows exports such
  kPlainStreamsPiece = 4,  // just the data, as other file systems save them
};

enum BackupOptions : uint32_t {
  kWithoutSecurity = 1,
  kDecrypted = 2,  // encrypted files like others, which fails when there are data to read
  kWithoutData = 4,
};

enum RestoreOptions : uint32_t {
  kOwnSecurity = 1,  // what the directory hands down, not what was saved
  kOwnTimes = 2,     // likewise
};

// Milliseconds since 1970, or 0 to leave a time as it is.
struct FileTimes {
  little_uint64_t modification;
  little_uint64_t creation;
};
static_assert(sizeof(FileTimes) == 16);

enum WinStreamId : uint32_t {
  kPlainData = 1,  // the unnamed stream
  kSecurityData = 3,
  kAlternateData = 4,  // a named one
  kObjectIdData = 7,
  kReparseData = 8,
  kSparseBlock = 9,  // its position in the stream, 64 bits, then its bytes
};

enum WinStreamAttributes : uint32_t {
  kHoldsSecurity = 2,
  kSparseStream = 8,  // sparse blocks follow with all the data; the last one ends where it does
};

// The name follows, ":name:$DATA" for named streams, and then `size` bytes.
struct WinStreamHeader {
  little_uint32_t id;
  little_uint32_t attributes;
  little_uint64_t size;
  little_uint32_t name_size;  // in bytes
};
static_assert(sizeof(WinStreamHeader) == 20);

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

// Before a piece of encrypted data, or in place of a hole. A table follows that tells the bytes
// stored of each unit, and zeros up to a whole block of the disk.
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
