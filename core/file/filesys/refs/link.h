#pragma once

#include <string>

#include "core/file/filesys/refs/bytes.h"

namespace refs {

// Where the link leads whose data an attribute's value holds, as a path that users write. Empty
// when these aren't the data of such a link.
std::u16string ReadLinkTarget(Bytes value, uint32_t reparse_tag);

}  // namespace refs
