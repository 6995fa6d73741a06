#include "core/common/crc32c.h"

#include <array>
#include <boost/endian/conversion.hpp>

namespace Common::inline Vantrel {
namespace {

constexpr uint32_t kAtOnce = 8;

// The first table tells what a byte makes of the register, the tables behind it the same for a byte
// that up to 7 others follow. So 8 bytes take one step, which is several times as quick.
constexpr auto kTables = [] {
  std::array<std::array<uint32_t, 256>, kAtOnce> tables{};
  for (uint32_t i = 0; i < 256; ++i) {
    uint32_t crc = i;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0x82F63B78 : 0);
    tables[0][i] = crc;
  }
  for (uint32_t i = 0; i < 256; ++i) {
    for (uint32_t n = 1; n < kAtOnce; ++n) {
      const uint32_t before = tables[n - 1][i];
      tables[n][i] = before >> 8 ^ tables[0][uint8_t(before)];
    }
  }
  return tables;
}();

}  // namespace

uint32_t UpdateCrc32c(const void* data, uint32_t length, uint32_t crc) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  crc = ~crc;
  for (; length >= kAtOnce; length -= kAtOnce, bytes += kAtOnce) {
    const uint64_t next = boost::endian::load_little_u64(bytes) ^ crc;
    crc = 0;
    for (uint32_t n = 0; n < kAtOnce; ++n) crc ^= kTables[kAtOnce - 1 - n][uint8_t(next >> 8 * n)];
  }
  while (length--) crc = crc >> 8 ^ kTables[0][uint8_t(crc ^ *bytes++)];
  return ~crc;
}

}  // namespace Common::inline Vantrel
