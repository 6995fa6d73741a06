#pragma once

#include "core/file/filesys/ntfs/checks.h"

namespace ntfs {

// Tells whether these bytes are a security descriptor whose parts lie within it. All files share
// their descriptors, so a damaged one from elsewhere must not get among them.
bool IsSecurityDescriptor(Bytes bytes);

}  // namespace ntfs
