#pragma once

#include <cstdint>

namespace Common::inline Vantrel {

// Continues a finished CRC-32C over more bytes; 0 begins a fresh one. So a checksum over several
// pieces is a chain of calls. Formats that keep the raw register (a seed without the final
// inversion) invert the value before the call and the result after it.
uint32_t UpdateCrc32c(const void* data, uint32_t length, uint32_t crc);

}  // namespace Common::inline Vantrel
