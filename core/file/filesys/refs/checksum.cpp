/*
 * Checks pages, cached runs and single units against CRC-32C or CRC-64 values. LengthOf ties each
 * kind to its size, and IsKnown refuses a checksum whose kind and length don't fit together before
 * anything is computed. The Verify functions raise an error for a mismatch, while HasOwnChecksum
 * mostly answers with false.
 */
#include "core/file/filesys/refs/checksum.h"

#include <algorithm>
#include <array>
#include <vector>

#include "core/common/crc32c.h"

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/checksum"};

constexpr std::array<uint64_t, 256> kTable = [] {
  std::array<uint64_t, 256> table{};
  for (uint64_t i = 0; i < 256; ++i) {
    uint64_t crc = i;
    // Eight steps, lowest bit first. For 128 the only set bit reaches the bottom at the last step,
    // so its entry is the constant itself.
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0x9A6C9329AC4BC9B5 : 0);
    table[i] = crc;
  }
  return table;
}();

uint32_t LengthOf(uint32_t kind) {
  return kind == kCrc32c ? 4 : kind == kCrc64 ? 8 : 0;
}

// Every kind but kCrc32c is computed as CRC-64, so callers check the kind first.
uint64_t Compute(uint32_t kind, Bytes bytes) {
  return kind == kCrc32c ? Common::UpdateCrc32c(bytes.data(), uint32_t(bytes.size()), 0)
                         : Crc64(bytes.data(), bytes.size());
}

bool IsKnown(const Checksum& checksum) {
  const uint32_t length = LengthOf(checksum.kind);
  return length != 0 && checksum.length == length;
}

// What lies behind a cached run once its checksum was computed.
struct RunNotes {
  uint8_t length;  // tells the two kinds apart
  uint8_t unused[7];
  little_uint64_t value;
};
static_assert(sizeof(RunNotes) == 16);

}  // namespace

uint64_t Crc64(const void* data, uint64_t length) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  // The start value and the result are both inverted, so no bytes at all give 0.
  uint64_t crc = ~uint64_t(0);
  while (length--) crc = crc >> 8 ^ kTable[uint8_t(crc ^ *bytes++)];
  return ~crc;
}

void VerifyChecksum(const Checksum& checksum, Bytes bytes) {
  Require(IsKnown(checksum), kHere.At());
  Require(checksum.value == Compute(checksum.kind, bytes), kHere.At());
}

void VerifyChecksum(const Checksum& checksum, const FileSystemBufferHolder::BufferRef& run) {
  Require(IsKnown(checksum), kHere.At());
  auto& notes = *reinterpret_cast<RunNotes*>(run.Notes());
  // The value is computed once and kept with the run; later checks of the same kind don't read the
  // bytes again. It therefore holds only while the run's bytes stay as they are.
  if (notes.length != checksum.length) {
    notes.value = Compute(checksum.kind, {run.Data(), size_t(run.Size())});
    notes.length = uint8_t(checksum.length);
  }
  Require(checksum.value == notes.value, kHere.At());
}

bool HasOwnChecksum(Bytes page, const OwnChecksumPlace& place, uint32_t least_offset,
                    uint64_t own_cluster, uint32_t reference_size) {
  if (place.offset < least_offset || !Contains(page, place.offset, place.length) ||
      !IsReferenceSize(place.length, reference_size)) {
    return false;
  }
  // Cluster numbers, of which only the first is needed, then the checksum.
  const Bytes reference = Part(page, place.offset, reference_size);
  const Bytes clusters = reference.first(reference_size - sizeof(Checksum));
  // The page must name its own cluster, so one that was written to a different place isn't
  // accepted, even if its checksum is right.
  if (At<little_uint64_t>(clusters) != own_cluster) return false;
  const Bytes others = clusters.subspan(sizeof(little_uint64_t));
  if (std::any_of(others.begin(), others.end(), [](uint8_t byte) { return byte; })) return false;

  const auto& checksum = At<Checksum>(reference, clusters.size());
  // The checksum can't cover itself. It is computed with its whole place set to zero, in a copy,
  // so that the page stays unchanged.
  std::vector<uint8_t> copy(page.begin(), page.end());
  std::fill_n(copy.begin() + place.offset, place.length, uint8_t(0));
  return IsKnown(checksum) && checksum.value == Compute(checksum.kind, copy);
}

Checksum UnitChecksums::Of(uint64_t unit) const {
  Checksum checksum;
  checksum.kind = kind;
  checksum.length = LengthOf(kind);
  // Dividing the size, rather than multiplying the unit, keeps a huge unit from overflowing. With
  // 16 bytes of CRC-32C values, units 0 to 3 pass.
  Require(unit < values.size() / checksum.length, kHere.At());
  checksum.value = kind == kCrc32c
                       ? uint64_t(At<little_uint32_t>(values, unit * sizeof(little_uint32_t)))
                       : uint64_t(At<little_uint64_t>(values, unit * sizeof(little_uint64_t)));
  return checksum;
}

}  // namespace refs
