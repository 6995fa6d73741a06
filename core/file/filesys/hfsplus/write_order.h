#pragma once

#include <cstdint>

// How a power cut costs nothing that was there.
//
// The driver keeps the volume's own structures outside the block cache, and writes them itself.
// From the first change to the unmount the volume is marked as in use, so that other systems check
// it after a power cut. Without that check too, each file is found in the state before a change or
// behind it.
//
// A flush stores each of these before it writes the next:
// 1. File data and new nodes. Nothing on the disk leads to them yet.
// 2. The extents overflow file, if it gains extents, which the volume header and the catalog are
//    about to count.
// 3. The volume header, without which a tree that has grown can't be read. It never counts more
//    free blocks than the bitmap has: that comes first when blocks became free, and else next.
// 4. The trees, and with them the extents overflow file if it loses extents. In each of them the
//    levels follow each other from the root down: a node that was split keeps its records until the
//    index leads to their new place.
// 5. What has become free, blocks and nodes, since nothing on the disk leads there any more.
//
// A record that moves is stored at its new place by a flush of its own, before it leaves the old
// one.
namespace hfsplus {

// What is freed later: blocks, or nodes, whose kind is the number of their tree.
inline constexpr uint32_t kFreedBlocks = 0;

}  // namespace hfsplus
