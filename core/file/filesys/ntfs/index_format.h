#pragma once

#include <boost/endian/arithmetic.hpp>

// What the indexes of NTFS consist of: directories, and the lists of object ids, reparse points and
// security descriptors.
namespace ntfs {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

enum CollationRule : uint32_t {
  kFileNameOrder = 1,
  kSecurityIdOrder = 0x10,
  kSecurityHashOrder = 0x12,
  kWordsOrder = 0x13,
};

// How a node begins, with offsets and sizes counted from its own start. The entries follow.
struct NodeHeader {
  little_uint32_t first_entry;
  little_uint32_t used;
  little_uint32_t allocated;
  little_uint32_t flags;
};
static_assert(sizeof(NodeHeader) == 16);

inline constexpr uint32_t kInnerNode = 1;  // its entries have sub-nodes

struct IndexRoot {
  little_uint32_t attribute_type;  // of what the index is about
  little_uint32_t collation_rule;
  little_uint32_t block_size;
  uint8_t vcns_per_block;  // the numbers of two blocks in a row differ by this
  uint8_t unused[3];
  NodeHeader node;
};
static_assert(sizeof(IndexRoot) == 32);

struct IndexBlock {
  char magic[4];  // "INDX"
  little_uint16_t update_sequence_offset;
  little_uint16_t update_sequence_count;
  little_uint64_t log_sequence_number;
  little_uint64_t vcn;
  NodeHeader node;
};
static_assert(sizeof(IndexBlock) == 40);

enum EntryFlags : uint16_t {
  kHasSubnode = 1,  // its VCN fills the entry's last 8 bytes
  kLastEntry = 2,   // of its node; without a key
};

struct IndexEntry {
  little_uint64_t file_reference;  // in directories; elsewhere the place of the data
  little_uint16_t length;
  little_uint16_t key_length;
  little_uint16_t flags;
  little_uint16_t unused;

  bool HasSubnode() const { return flags & kHasSubnode; }
  bool IsLast() const { return flags & kLastEntry; }
};
static_assert(sizeof(IndexEntry) == 16);

}  // namespace ntfs
