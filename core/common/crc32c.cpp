#include "core/common/crc32c.h"

#include <array>

namespace Common {
namespace {

constexpr std::array<uint32_t, 256> kTable = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 0; i < 256; ++i) {
    uint32_t crc = i;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0x82F63B78 : 0);
    table[i] = crc;
  }
  return table;
}();

}  // namespace

uint32_t UpdateCrc32c(const void* data, uint32_t length, uint32_t crc) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  crc = ~crc;
  while (length--) crc = crc >> 8 ^ kTable[uint8_t(crc ^ *bytes++)];
  return ~crc;
}

}  // namespace Common
