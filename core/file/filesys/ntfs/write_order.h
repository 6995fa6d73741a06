#pragma once

#include "core/file/filesys/framework/driver.h"

// How a power cut costs nothing that was there.
//
// Only the first record of a file changes where it lies. What it leads to is written anew to a free
// place instead: the records that continue it, the list of its attributes, and each block of its
// index with those above it. So a file changes in one step, when its record is written, and so does
// a directory with all its names. What it led to before stays in use until then. Directories keep
// free blocks for that. Only where a full disk has none, index blocks change where they lie.
//
// A file's record is marked free, its index blocks and its clusters are, only when nothing on the
// disk leads to them any more.
namespace ntfs {

// New records and index blocks, data, and bits of what is taken go first. Then follow:
using WriteOrder = FileSystemDriver::WriteOrder;
// The table's own record, since the others may lie in its new part, and the others that have a
// copy. Each of these is only changed by itself. Right before it those that continue it, which
// can't be read without each other.
inline constexpr WriteOrder kWriteTableParts{WriteOrder(31)};
inline constexpr WriteOrder kWriteTable{WriteOrder(32)};
inline constexpr WriteOrder kWriteTableCopy{WriteOrder(33)};
// On a full disk, an index block that gains entries where it lies.
inline constexpr WriteOrder kWriteGrownBlock{WriteOrder(34)};
// All other records go normally, and behind them that of a directory that shows a further name of a
// file. A file's own record must know such a name first: who then removes another one would remove
// the contents with it.
inline constexpr WriteOrder kWriteNewNames{WriteOrder(66)};
// The bits of what has become free, when the record that had it is gone.
inline constexpr WriteOrder kWriteFreedBits{WriteOrder(67)};
// The record that waits for all others: of a directory that files were moved out of, or the
// volume's own one when it says that nobody uses the volume.
inline constexpr WriteOrder kWriteLastRecord{WriteOrder(69)};
// Where a record that waits has a copy, that goes right before it.
static_assert(kWriteNewNames - 1 > FileSystemDriver::kWriteNormally &&
              kWriteLastRecord - 1 > kWriteFreedBits);
// On a full disk, a block without others below it that loses entries where it lies.
inline constexpr WriteOrder kWriteShrunkBlock{WriteOrder(70)};

// What is freed later. Index blocks are free already where their index tells it, but mustn't be
// taken before: they're known by where they lie on the volume.
enum FreedKind : uint32_t { kFreedClusters, kFreedRecords, kFreedIndexBlocks };

}  // namespace ntfs
