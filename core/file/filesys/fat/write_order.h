#pragma once

#include "core/file/filesys/framework/driver.h"

// The order in which changes reach the disk. It lets a check repair the volume after a power cut,
// and nothing is lost that nobody changed.
//
// Many volumes are used on without a check. That does no harm, except while the disk has an entry
// in two directories: whoever removes one of them destroys the other one's file. So FAT16 and FAT32
// volumes are marked as in use from the first change until all is on the disk.
//
// Where a check finds a short name twice in a directory, it destroys what lies between. So before a
// name moves to another cluster, it's gone from its old one on the disk, a long one too, or the
// file gets another short name.
namespace fat {

using WriteOrder = FileSystemDriver::WriteOrder;

// File data, and the directory clusters that nothing leads to yet, go first.
//
// The table follows. Chains get longer there, by clusters that are taken before. None gets shorter
// before the disk has its file's new size, and no cluster becomes free.
inline constexpr WriteOrder kWriteTable{WriteOrder(1)};
// Parts of the table with chains that go on in another part come later than that one. The disk
// shows the clusters there as taken then, or somebody who doesn't check the volume would give them
// to other files.
inline constexpr WriteOrder kWriteLinks{WriteOrder(2)};
// The directories go last, and of them those clusters that an entry has left for another one.

// What becomes free when nothing on the disk leads to it any more: parts of long names, counted
// from the first one of cluster 2 on, and clusters.
enum FreedKind : uint32_t { kFreedNameParts, kFreedClusters };

}  // namespace fat
