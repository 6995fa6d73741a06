/*
 * Swaps the last word of every 512 bytes with an array in the record's header, in place.
 * PatchRecord trusts the header's offset and count, which UnpatchRecord has checked.
 */
#include "core/file/filesys/ntfs/update_sequence.h"

#include <boost/endian/arithmetic.hpp>

#include "core/file/filesys/ntfs/checks.h"

namespace ntfs {
namespace {

using boost::endian::little_uint16_t;

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/update_sequence"};

constexpr uint32_t kStretch = 512;  // whatever the size of the disk's blocks

// The beginning of a structure with an update sequence.
struct ProtectedHeader {
  char magic[4];
  little_uint16_t offset;
  little_uint16_t count;  // with the number itself
};

little_uint16_t& LastWord(std::span<uint8_t> record, uint32_t stretch) {
  return reinterpret_cast<little_uint16_t&>(record[(stretch + 1) * kStretch - 2]);
}

}  // namespace

void UnpatchRecord(std::span<uint8_t> record, uint32_t first_offset) {
  const auto& header = At<ProtectedHeader>(record, 0, kHere.At());
  const uint32_t stretches = uint32_t(record.size()) / kStretch;
  // One entry is the number itself: a record of 1024 bytes has 2 stretches and a count of 3.
  Require(header.count == stretches + 1, kHere.At());
  // The array must end before byte 510, or it would overlap the first word that is replaced.
  Require(header.offset >= first_offset && header.offset + 2u * header.count <= kStretch - 2,
          kHere.At());
  const auto* array = reinterpret_cast<const little_uint16_t*>(&record[header.offset]);
  for (uint32_t i = 0; i < stretches; ++i) {
    little_uint16_t& last = LastWord(record, i);
    // On a mismatch the stretches before this one are already put back, so the record is of no use
    // after the error.
    Require(last == array[0], kHere.At());
    last = array[i + 1];
  }
}

void PatchRecord(std::span<uint8_t> record) {
  const auto& header = *reinterpret_cast<const ProtectedHeader*>(record.data());
  auto* array = reinterpret_cast<little_uint16_t*>(&record[header.offset]);
  // After 0xFFFF comes 1, so 0 is left out.
  array[0] = array[0] == 0xFFFF ? 1 : array[0] + 1;
  for (uint32_t i = 0; i + 1 < header.count; ++i) {
    little_uint16_t& last = LastWord(record, i);
    array[i + 1] = last;
    last = array[0];
  }
}

}  // namespace ntfs
