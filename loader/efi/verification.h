#pragma once

#include <memory>
#include <vector>

#include "core/file/file.h"

namespace EfiLoader {

// Checks what Secure Boot asks of a kernel and its RAM disks. The kernel's digest must stand in one
// of the digest lists. A RAM disk's may be missing there if it is an archive of plain data:
// folders, and files that nobody may execute. Throws what is wrong first; leaves the streams
// anywhere. Answers whether all RAM disks are listed.
bool VerifySignature(ri_file& kernel, const std::vector<std::unique_ptr<ri_file>>& ram_disks,
                     const std::vector<std::unique_ptr<ri_file>>& digest_lists);

}  // namespace EfiLoader
