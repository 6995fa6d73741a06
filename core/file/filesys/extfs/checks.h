#pragma once

#include <cstdint>

// What tells a sound volume from a damaged one.
namespace extfs {

// Both functions continue the register `seed` as it stands, without inverting it before or after.
uint32_t Crc32c(uint32_t seed, const void* data, uint32_t length);
uint16_t Crc16(uint16_t seed, const void* data, uint32_t length);

}  // namespace extfs
