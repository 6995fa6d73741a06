#pragma once

#include <boost/endian/arithmetic.hpp>

// The data of reparse points: directories and files that stand for something else.
namespace ntfs {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;

enum ReparseTag : uint32_t {
  kHsmLink = 0x8000000A,
  kFilterManagerLink = 0x80000012,
  kOverlay = 0x80000017,  // compressed by Windows' overlay filter
  kJunction = 0xA0000003,
  kSymlink = 0xA000000C,
};

// Bits of a tag:
inline constexpr uint32_t kLeadsElsewhere = 0x20000000;
inline constexpr uint32_t kWindowsTag = 0x80000000;  // all that Windows itself gives have it

inline constexpr uint32_t kMaxReparseSize = 16384;

struct ReparseHeader {
  little_uint32_t tag;
  little_uint16_t size;  // of what follows
  little_uint16_t unused;
};
static_assert(sizeof(ReparseHeader) == 8);

// What junctions and symbolic links hold. The names follow, in links behind 32 bits of flags;
// lengths and offsets are in bytes, counted from where the names begin.
struct LinkHeader {
  ReparseHeader reparse;
  little_uint16_t target_offset;
  little_uint16_t target_size;
  little_uint16_t shown_offset;  // the target as people read it
  little_uint16_t shown_size;
};
static_assert(sizeof(LinkHeader) == 16);

inline constexpr uint32_t kRelativeLink = 1;  // flag

struct OverlayData {
  ReparseHeader reparse;
  little_uint32_t version;
  little_uint32_t provider;
  little_uint32_t provider_version;
  little_uint32_t algorithm;
};
static_assert(sizeof(OverlayData) == 24);

}  // namespace ntfs
