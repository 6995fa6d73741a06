#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace ntfs {

// Returns where a junction or symbolic link leads: a path from the link's own place, from a drive
// ("C:\dir"), or of another volume ("\\?\Volume{...}\dir"). It's empty for reparse points that
// Windows itself doesn't follow. Raises 0x40007 for other kinds and for places that no path leads
// to.
std::u16string GetLinkTarget(std::span<const uint8_t> reparse_data);

// Makes the data of a junction to a path from a drive.
std::vector<uint8_t> MakeJunction(const std::u16string& target);

}  // namespace ntfs
