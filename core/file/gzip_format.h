#pragma once

#include <boost/endian/arithmetic.hpp>

// A gzip member (RFC 1952): this header, its optional fields, deflate data, then the trailer.
struct GzipHeader {
  uint8_t magic[2];  // 1F 8B
  uint8_t method;    // 8: deflate
  uint8_t flags;
  boost::endian::little_uint32_t time;  // seconds since 1970
  uint8_t extra_flags;
  uint8_t system;
};
static_assert(sizeof(GzipHeader) == 10);

// The flags for optional fields, which follow the header in this order: extra field, name, comment,
// checksum.
inline constexpr uint8_t kGzipHeaderChecksum = 0x02;
inline constexpr uint8_t kGzipExtraField = 0x04;
inline constexpr uint8_t kGzipName = 0x08;
inline constexpr uint8_t kGzipComment = 0x10;
inline constexpr uint8_t kGzipReservedFlags = 0xE0;

struct GzipTrailer {
  boost::endian::little_uint32_t crc;   // CRC-32 of the unpacked data
  boost::endian::little_uint32_t size;  // of the unpacked data, modulo 2^32
};
static_assert(sizeof(GzipTrailer) == 8);
