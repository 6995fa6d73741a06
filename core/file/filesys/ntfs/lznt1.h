#pragma once

#include <cstdint>
#include <span>

namespace ntfs {

// Decodes what NTFS stores for a compression unit, up to the size of `target`. A stream that ends
// early at a sound place goes on with zeros; damage raises "The file is corrupted.".
void DecompressLZNT1(std::span<const uint8_t> source, std::span<uint8_t> target);

}  // namespace ntfs
