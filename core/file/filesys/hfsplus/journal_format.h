#pragma once

#include <boost/endian/arithmetic.hpp>

// What lies in the journal of an HFS+ volume. The journal keeps whole blocks of the volume's own
// structures in a ring of transactions. Each of these is a list of blocks and then their data.
namespace hfsplus {

using boost::endian::big_uint32_t;
using boost::endian::big_uint64_t;
using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

enum JournalFlag : uint32_t {
  kJournalInVolume = 1,
  kJournalOnOtherDevice = 2,
  kJournalNeedsInitialisation = 4,
  kAllJournalFlags = 7,
};

// Lies at the beginning of the allocation block that the volume header names.
struct JournalInfoBlock {
  big_uint32_t flags;
  uint8_t device_signature[32];
  big_uint64_t offset;  // in bytes from the start of the volume
  big_uint64_t size;    // in bytes
  uint8_t reserved[128];
};
static_assert(sizeof(JournalInfoBlock) == 180);

inline constexpr uint32_t kJournalMagic = 0x4A4E4C78;
inline constexpr uint32_t kJournalEndian = 0x12345678;

// Stands at the start of the journal. This and all that follows is in the byte order of the machine
// that made the journal.
struct JournalHeader {
  little_uint32_t magic;
  little_uint32_t endian;
  little_uint64_t start;  // of the oldest transaction, in bytes from the journal's own start
  little_uint64_t end;    // of the newest transaction; equals `start` in an empty journal
  little_uint64_t size;
  little_uint32_t block_list_size;  // in bytes, with the room behind each list
  little_uint32_t checksum;
  little_uint32_t header_size;  // up to where the ring begins; block numbers count in this unit
};
static_assert(sizeof(JournalHeader) == 44);

inline constexpr uint64_t kCancelledBlock = UINT64_MAX;

struct BlockInfo {
  little_uint64_t number;  // where the block belongs, in units of the journal's `header_size`
  little_uint32_t size;    // in bytes
  little_uint32_t checksum;
};
static_assert(sizeof(BlockInfo) == 16);

enum BlockListFlag : uint32_t {
  kBlocksHaveChecksums = 1,
};

struct BlockListHeader {
  little_uint16_t max_blocks;
  little_uint16_t block_count;  // counts `self` too
  little_uint32_t bytes_used;
  little_uint32_t checksum;  // of this structure
  little_uint32_t flags;
  BlockInfo self;
};
static_assert(sizeof(BlockListHeader) == 32);

}  // namespace hfsplus
