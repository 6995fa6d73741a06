#pragma once

#include <string>

#include "core/file/file.h"
#include "loader/efi/page_memory.h"
#include "platform/uefi/uefi.h"

namespace EfiLoader {

// Memory with files is this much longer than its contents: each file is read to the start of a page
// and then moved to its place.
inline constexpr uint32_t kReadingRoom = efi::kPageSize;

// Starts a Linux kernel. `ram_disk` holds what becomes its initial RAM disk, with the reading room
// behind it, or owns nothing. The user may edit the command line, but not the `first_option`, which
// comes before it. Under `secure_boot` the kernel keeps even its administrator from changing it, or
// from starting another one. Comes back only by an exception.
[[noreturn]] void RunLinux(ri_file& kernel, const PageAlignedMemory& ram_disk,
                           const char* first_option, std::string command_line, bool secure_boot);

}  // namespace EfiLoader
