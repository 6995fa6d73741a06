#pragma once

#include <cstdint>

#include "core/common/file_errors.h"

// What tells a sound volume from a damaged one.
namespace extfs {

// For what a sound volume always fulfils.
inline void Require(bool holds, const Common::ErrorLocation& at) {
  if (!holds) throw Common::Error(at, Common::kFileCorrupted);
}

// Both continue a register as it stands, without inverting it before or after.
uint32_t Crc32c(uint32_t seed, const void* data, uint32_t length);
uint16_t Crc16(uint16_t seed, const void* data, uint32_t length);

}  // namespace extfs
