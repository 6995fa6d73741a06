#pragma once

#include <cstdint>
#include <span>

namespace ntfs {

// Records and index blocks span several sectors, of which a power cut may leave some unwritten. So
// the last two bytes of every 512 are replaced by a number that changes with each write; the bytes
// themselves lie in an array behind the number.

// Puts the bytes back after a read. Raises "The file is corrupted." when the parts are from
// different writes. `first_offset` is where the array may begin at the earliest.
void UnpatchRecord(std::span<uint8_t> record, uint32_t first_offset);
// Replaces the bytes before a write, in what has passed UnpatchRecord or was made with an array.
void PatchRecord(std::span<uint8_t> record);

}  // namespace ntfs
