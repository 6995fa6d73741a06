#pragma once

#include <boost/endian/arithmetic.hpp>

// Security descriptors as NTFS stores them: who owns a file, and who may do what with it. Offsets
// count from the descriptor's start, and are 0 for what it lacks.
namespace ntfs {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;

struct DescriptorHeader {
  uint8_t revision;
  uint8_t unused;
  little_uint16_t control;
  little_uint32_t owner;
  little_uint32_t group;
  little_uint32_t system_list;  // what is to be recorded
  little_uint32_t access_list;
};
static_assert(sizeof(DescriptorHeader) == 20);

inline constexpr uint16_t kSelfRelative = 0x8000;

// A user or a group. The parts of its number follow, 32 bits each.
struct SecurityId {
  uint8_t revision;
  uint8_t parts;
  uint8_t authority[6];
};
static_assert(sizeof(SecurityId) == 8);

// The entries follow.
struct AccessList {
  uint8_t revision;
  uint8_t unused_1;
  little_uint16_t size;
  little_uint16_t count;
  little_uint16_t unused_6;
};
static_assert(sizeof(AccessList) == 8);

enum InheritanceFlags : uint8_t {
  kToDirectories = 2,
  kNoFurther = 4,  // not from there on
};

// In the plain types of entry, 32 bits tell the kinds of access, and then comes whom it's for.
struct AccessEntry {
  uint8_t type;
  uint8_t flags;
  little_uint16_t size;
};
static_assert(sizeof(AccessEntry) == 4);

inline constexpr uint8_t kLastPlainEntry = 3;

}  // namespace ntfs
