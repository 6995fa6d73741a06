#pragma once

#include "core/common/file_errors.h"

// What tells a sound volume from a damaged one.
namespace xfs {

// For what a sound volume always fulfils.
inline void Require(bool holds, const Common::ErrorLocation& at) {
  if (!holds) throw Common::Error(at, Common::kFileCorrupted);
}

// Whether the little-endian CRC-32C at `position` holds for the whole structure, in which it counts
// as zeros itself.
bool HasValidChecksum(const void* data, uint32_t size, uint32_t position);

}  // namespace xfs
