#pragma once

#include <cstdint>
#include <vector>

#include "core/common/error.h"

// Error chains as bytes: the whole content of the loader's last-error file. A byte 1, then for each
// error, the outermost first, without gaps and little-endian:
//
//   code (4 bytes), location id (8 bytes), message (UTF-8, terminated),
//   properties, each a terminated name, a tag and a value:
//     'A' 8-bit text, terminated    'W' UTF-8 text, terminated    'N' a number of 8 bytes
//   a zero byte.
//
// The place of the raise stands among the properties as "$file", "$func" and "$line".

// Answers nothing when memory is short.
std::vector<uint8_t> SerializeErrorChain(const Common::Error& error);

// Does it for a caller who has the memory already: writes what fits, and answers the size of the
// whole.
uint32_t SerializeErrorChainStatic(const Common::Error& error, void* buffer, uint32_t capacity);

// Rebuilds a chain. Of damaged data it gives the errors that were complete before the damage,
// perhaps none.
Common::Error DeserializeErrorChain(const void* data, int32_t size);
