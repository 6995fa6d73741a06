#pragma once

#include <cstdint>

// What tells a sound volume from a damaged one.
namespace xfs {

// Whether the little-endian CRC-32C at `position` holds for the whole structure, in which it counts
// as zeros itself.
bool HasValidChecksum(const void* data, uint32_t size, uint32_t position);

}  // namespace xfs
