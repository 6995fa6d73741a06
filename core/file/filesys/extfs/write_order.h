#pragma once

#include "core/file/filesys/framework/driver.h"

// How a check after a power cut loses nothing.
//
// A removed file keeps its inode and its map on the disk until its name is gone there. A check that
// comes in between finds a whole file without a name.
namespace extfs {

using WriteOrder = FileSystemDriver::WriteOrder;

// The data of files and new blocks go first, those of the inode table too: a check reads all inodes
// that their group counts as used, where the table may have held old bytes before.
//
// Inodes that nothing leads to any more are deleted before what they had shows as free.
inline constexpr WriteOrder kWriteDeletedInodes{WriteOrder(30)};
// Bitmaps and descriptors of groups go together, since a descriptor has the checksums of its
// group's bitmaps, or says that these don't count yet.
inline constexpr WriteOrder kWriteGroups{WriteOrder(31)};
// All that inodes say comes when the groups show as used what they have. Whoever uses the volume on
// without a check would give it to other files.
inline constexpr WriteOrder kWriteInodes{WriteOrder(32)};
// Then come blocks of maps and directories, which lead to what is there by then. Blocks of
// directories that an entry has left for another block come at the end.
static_assert(kWriteInodes < FileSystemDriver::kWriteNormally);

// What is freed later. Inodes are the first: the disk must forget them before others take their
// blocks.
enum FreedKind : uint32_t { kFreedInodes, kFreedBlocks };

}  // namespace extfs
