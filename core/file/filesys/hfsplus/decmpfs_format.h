#pragma once

#include <boost/endian/arithmetic.hpp>

// How a compressed file keeps its contents: in the attribute "com.apple.decmpfs", or in the
// resource fork as chunks, whose table lies behind the count of bytes with which the fork's data
// begin.
namespace hfsplus {

using boost::endian::big_uint32_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

inline constexpr char16_t kCompressionAttribute[] = u"com.apple.decmpfs";
inline constexpr uint32_t kCompressionMagic = 0x636D7066;

enum CompressionType : uint32_t {
  kZlibInAttribute = 3,
  kZlibInResourceFork = 4,
};

// Stands at the start of the attribute. The compressed data follow it.
struct CompressionHeader {
  little_uint32_t magic;
  little_uint32_t type;
  little_uint64_t uncompressed_size;
};
static_assert(sizeof(CompressionHeader) == 16);

inline constexpr uint32_t kChunkSize = 65536;  // of all uncompressed chunks but the last
inline constexpr uint8_t kStoredChunk = 0xFF;  // begins a chunk that isn't compressed

// Describes a chunk. The table is the count of chunks, and then one of these for each.
struct CompressedChunk {
  little_uint32_t offset;  // from the table's start
  little_uint32_t size;
};
static_assert(sizeof(CompressedChunk) == 8);

}  // namespace hfsplus
