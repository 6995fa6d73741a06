#pragma once

#include <string_view>
#include <vector>

#include "core/file/filesys/extfs/inode.h"

namespace extfs {

// The blocks of an indexed directory that can hold the name: one, or several when other names with
// the same hash fill it.
std::vector<uint32_t> LookupInDXTree(ExtfsDriver& driver, ExtfsInode& directory,
                                     std::string_view name);

}  // namespace extfs
