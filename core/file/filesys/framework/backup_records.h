#pragma once

#include <boost/endian/arithmetic.hpp>

// What the streams of a backup hold, whichever driver wrote them. Each saves what its entries have,
// in an order of its own, but always the attributes first. Numbers are little-endian.
//
// A driver that stores something in another way than the rest keeps to it, since there are backups
// of its own already. Such differences are named below.

enum BackupPieceKind : uint32_t {
  kNoMorePieces = 0,
  kAttributesPiece = 1,          // 32 bits, as DOS has them
  kWinStreamsPiece = 2,          // records, each behind a WinStreamHeader
  kEFSStreamsPiece = 3,          // an encrypted file in the form in which Windows exports such
  kPlainStreamsPiece = 4,        // just a file's data; only HFS+ saves them so
  kFileTimesPiece = 5,           // a FileTimes
  kPosixPiece = 6,               // a PosixRecord
  kExtendedAttributesPiece = 7,  // records, each behind an ExtendedAttributeHeader
  kInodeFlagsPiece = 8,          // 32 bits, as Linux has them
};

enum BackupOptions : uint32_t {
  kWithoutSecurity = 1,
  kDecrypted = 2,  // encrypted files like others, which fails when there are data to read
  kWithoutData = 4,
};

// Bits of the attributes. Only NTFS saves others than the first.
inline constexpr uint32_t kSavedDirectory = 0x10;
inline constexpr uint32_t kSavedEncrypted = 0x4000;  // a kEFSStreamsPiece follows

// Milliseconds since 1970, or 0 to leave a time as it is.
struct FileTimes {
  boost::endian::little_uint64_t modification;
  boost::endian::little_uint64_t creation;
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

// A stream with holes begins with a record without data. Only ext saves its blocks alone.
enum WinStreamAttributes : uint32_t {
  kHoldsSecurity = 2,
  kSparseStream = 8,  // sparse blocks follow with all the data; the last one ends where it does
};

// Begins a record of kWinStreamsPiece. The name follows, in UTF-16 and ":name:$DATA" for named
// streams, and then `size` bytes.
struct WinStreamHeader {
  boost::endian::little_uint32_t id;
  boost::endian::little_uint32_t attributes;
  boost::endian::little_uint64_t size;
  boost::endian::little_uint32_t name_size;  // in bytes
};
static_assert(sizeof(WinStreamHeader) == 20);

// Says what an entry is. Behind it a device has its two numbers, 32 bits each, and a link its
// target: a length of 16 bits, UTF-16, and a 0. The length counts units, but on HFS+ bytes.
struct PosixRecord {
  boost::endian::little_uint32_t length;  // of all that belongs to it
  boost::endian::little_uint32_t type;    // a FileTypeCode
  boost::endian::little_uint32_t owner;
  boost::endian::little_uint32_t group;
  boost::endian::little_uint32_t permissions;  // on HFS+ the whole mode
};
static_assert(sizeof(PosixRecord) == 20);

// Begins a record of kExtendedAttributesPiece. The name follows, in UTF-8 with a 0, and then the
// value.
struct ExtendedAttributeHeader {
  boost::endian::little_uint16_t name_size;  // with the 0
  boost::endian::little_uint64_t value_size;
};
static_assert(sizeof(ExtendedAttributeHeader) == 10);

// Adds the bytes of a structure to a piece, which is a string or a vector.
template <class Piece, class T>
void Append(Piece& piece, const T& structure) {
  static_assert(alignof(T) == 1, "what is saved is made of bytes and boost::endian types");
  const auto* bytes = reinterpret_cast<const uint8_t*>(&structure);
  piece.insert(piece.end(), bytes, bytes + sizeof(structure));
}
