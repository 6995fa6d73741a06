/*
 * Computes CRC-32C and CRC-16 sums, where the result of one call can be the seed of the next, so a
 * sum can span separate buffers.
 */
#include "core/file/filesys/extfs/checks.h"

#include "core/common/crc32c.h"

namespace extfs {

uint32_t Crc32c(uint32_t seed, const void* data, uint32_t length) {
  return ~Common::UpdateCrc32c(data, length, ~seed);
}

uint16_t Crc16(uint16_t seed, const void* data, uint32_t length) {
  uint32_t crc = seed;
  for (const auto *byte = static_cast<const uint8_t*>(data), *end = byte + length; byte != end;) {
    crc ^= *byte++;
    // 0xA001 is the polynomial 0x8005 with its bits reversed, hence the shift to the right.
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xA001 : 0);
  }
  return uint16_t(crc);
}

}  // namespace extfs
