#pragma once

#include <memory>

#include "core/file/filesys/ntfs/resource_reader.h"

namespace ntfs {

// Reads a file that Windows' overlay filter compressed. `size` is the file's own; `stored_size`
// that of its stream "WofCompressedData", which `source` reads. Raises 0x40021 "Unsupported file
// type." when the reparse data tell of something else.
std::unique_ptr<ResourceReader> GetWofResourceReader(std::span<const uint8_t> reparse_data,
                                                     uint64_t size, uint64_t stored_size,
                                                     ReadAhead::Source source);

}  // namespace ntfs
