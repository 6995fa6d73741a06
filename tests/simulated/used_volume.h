#pragma once

#include <string>

#include "core/file/directory.h"

namespace Simulated {

// What a disk holds that was used for something else before.
std::string OldBytes(size_t size);

// Leaves on a new volume what comes of years of use: a new folder with up to thousands of files,
// two of them in hundreds of pieces. Free are only single pieces between the others, so that
// whatever comes next is in pieces, too, and soon the disk is full.
void UseForYears(rio_dir& root, const std::string& folder, uint32_t piece_size);

}  // namespace Simulated
