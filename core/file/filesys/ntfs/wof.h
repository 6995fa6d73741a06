#pragma once

#include <memory>

#include "core/file/filesys/ntfs/attribute.h"
#include "core/file/filesys/ntfs/resource_reader.h"

namespace ntfs {

inline constexpr char16_t kWofStream[] = u"WofCompressedData";

// Reads a file that Windows' overlay filter compressed. `stored` is its stream of the name above,
// and `size` the file's own. Raises 0x40021 "Unsupported file type." when the reparse point tells
// of something else.
std::unique_ptr<ResourceReader> GetWofResourceReader(Attribute& reparse_point,
                                                     const AttributeRef& stored, uint64_t size);

}  // namespace ntfs
