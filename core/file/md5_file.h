#pragma once

#include <cstdint>

#include "core/common/error.h"
#include "core/file/file.h"

// Computes the MD5 digest of what the stream still holds, which it reads in pieces of `buffer_size`
// bytes. On failure `digest` stays as it was.
Common::Error CalcMD5File(i_file* file, uint8_t digest[16], uint32_t buffer_size);
