#pragma once

#include <boost/endian/arithmetic.hpp>

// How the journal of an NTFS volume begins: two copies of a restart page, which tells who uses the
// journal and from where on that one still needs it.
namespace ntfs {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

struct RestartPage {
  char magic[4];  // "RSTR", or "CHKD" after a disk check
  little_uint16_t update_sequence_offset;
  little_uint16_t update_sequence_count;
  little_uint64_t check_lsn;
  little_uint32_t system_page_size;
  little_uint32_t log_page_size;
  little_uint16_t area_offset;
  little_uint16_t minor_version;
  little_uint16_t major_version;
};
static_assert(sizeof(RestartPage) == 30);

inline constexpr uint16_t kNoClient = 0xFFFF;  // ends a list of clients
inline constexpr uint16_t kCleanlyUnmounted = 2;

struct RestartArea {
  little_uint64_t current_lsn;
  little_uint16_t clients;
  little_uint16_t first_free;
  little_uint16_t first_in_use;
  little_uint16_t flags;
  little_uint32_t sequence_number_bits;
  little_uint16_t length;
  little_uint16_t clients_offset;
  little_uint64_t file_size;
};
static_assert(sizeof(RestartArea) == 32);

struct LogClient {
  little_uint64_t oldest_lsn;
  little_uint64_t restart_lsn;
  little_uint16_t previous;
  little_uint16_t next;
  uint8_t unused[8];
  little_uint32_t name_size;
  uint8_t name[128];
};
static_assert(sizeof(LogClient) == 160);

}  // namespace ntfs
