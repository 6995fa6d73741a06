/*
 * Checks a structure's CRC-32C in three steps, with zeros fed in for the stored checksum, so the
 * data needn't be changed or copied.
 */
#include "core/file/filesys/xfs/checks.h"

#include "core/common/crc32c.h"
#include "core/file/filesys/xfs/format.h"

namespace xfs {

bool HasValidChecksum(const void* data, uint32_t size, uint32_t position) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  const auto& stored = *reinterpret_cast<const little_uint32_t*>(bytes + position);
  constexpr uint8_t kZeros[sizeof(stored)] = {};
  // The checksum must lie wholly within `size`, or the subtraction below wraps.
  const uint32_t behind = position + sizeof(stored);
  uint32_t crc = Common::UpdateCrc32c(bytes, position, 0);
  crc = Common::UpdateCrc32c(kZeros, sizeof(kZeros), crc);
  return stored == Common::UpdateCrc32c(bytes + behind, size - behind, crc);
}

}  // namespace xfs
