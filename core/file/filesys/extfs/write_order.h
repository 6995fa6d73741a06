#pragma once

#include "core/file/filesys/framework/driver.h"

// How a check after a power cut loses nothing.
//
// A removed file keeps its inode and its map on the disk until its name is gone there. A check that
// comes in between finds a whole file without a name.
namespace extfs {

using WriteOrder = FileSystemDriver::WriteOrder;

// The data of files, new blocks and bitmaps that show more in use go first. Then follow inodes, new
// ones and all that they say, and the descriptors of groups: a check reads all inodes that these
// count as used, where the table may have held old bytes before.
inline constexpr WriteOrder kWriteInodes{WriteOrder(32)};
// Then come blocks of maps and directories, which lead to what is there by then, and bitmaps that
// show less in use, since the inodes that had it are gone. Blocks of directories that an entry has
// left for another block come at the end.
static_assert(kWriteInodes < FileSystemDriver::kWriteNormally);

// What is freed later. Inodes are the first: the disk must forget them before others take their
// blocks.
enum FreedKind : uint32_t { kFreedInodes, kFreedBlocks };

}  // namespace extfs
