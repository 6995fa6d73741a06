#pragma once

#include <string_view>

#include "core/file/filesys/extfs/format.h"

namespace extfs {

enum class HashVersion { kHalfMd4 = 1, kTea = 2 };

// The number by which an indexed directory finds a name. Its lowest bit is 0. Old volumes hashed
// their names as signed or as unsigned bytes, whatever the machine that made them had.
uint32_t GetDirEntryHash(std::string_view name, HashVersion version, bool unsigned_bytes,
                         const little_uint32_t (&seed)[4]);

}  // namespace extfs
