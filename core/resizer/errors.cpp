/*
 * Makes the errors that the engine reports: from a bare failure number, for sizes that memory
 * can't hold, and for sector sizes that don't fit together. Texts come from one table, which is
 * searched by code. The error for a failed allocation is built in advance and merely thrown later.
 */
#include "core/resizer/errors.h"

#include <algorithm>
#include <iterator>

#include "core/resizer/drive.h"

namespace resizer {
namespace {

constexpr Common::SourceFile kHere{"core/resizer/library/reserror"};

// These are all failures that have a text; the others are never reported.
constexpr Common::Failure kFailures[] = {
    kNotEnoughMemory,
    kReadFailed,
    kWriteFailed,
    kInvalidFormat,
    kInvalidPartitionSize,
    {0x70007, u"Formatting is unavailable."},
    kResizeImpossible,
    kLabelFailed,
    {0x7000A, u"Unsupported file system version."},
    {0x7000B, u"FAT is corrupted."},
    {0x7000E, u"Directory is corrupted."},
    {0x7000F, u"Invalid file size."},
    {0x70010, u"Unsupported file system."},
    {0x70011, u"The group descriptor is corrupted."},
    {0x70012, u"I-node is corrupted."},
    {0x70013, u"Inconsistent link count."},
    {0x70014, u"Invalid block list."},
    {0x70015, u"Disk is full."},
    {0x70016, u"Block bitmap is corrupted."},
    {0x70017, u"I-node bitmap is corrupted."},
    {0x70018, u"MFT bitmap is corrupted."},
    {0x70019, u"File record is corrupted."},
    {0x7001A, u"Invalid file reference."},
    {0x7001B, u"Attribute list is corrupted."},
    {0x7001C, u"Run list is corrupted."},
    {0x7001D, u"Node is corrupted."},
    {0x7001E, u"Journal contains unfinished transactions."},
    {0x7001F, u"The backup archive was created by a newer version of Velmora Kestrune."},
    {0x70020, u"The archive is corrupted."},
    kSnapshotFailed,
    kCanceled,
    {0x70023, u"A partition with bad blocks cannot be resized."},
    {0x70025, u"Index is corrupted."},
    kLimitOf32Bit,
    {0x70027, u"Encryption has failed."},
    {0x70029, u"Deduplicated archives are not supported."},
    {0x7002B, u"Nothing is selected for backup."},
    {0x7002C, u"The backup does not contain the sector."},
    kSectorSizeMismatch,
    {0x7002E, u"Forced sector-by-sector mode."},
    {0x7002F, u"File exclusion is not supported."},
    {0x70030,
     u"The backup has been created but its data is inconsistent with the source. Backup will be "
     u"automatically restarted."},
    {0x70031,
     u"Cannot free up space taken by the deleted backups. The operation will be retried during "
     u"next backup deletion."},
    {0x70032, u"The archive has been closed."},
    {0x70033,
     u"Failed to apply the file exclusions due to disk errors. Please use CHKDSK to fix the "
     u"errors."},
    {0x70036,
     u"The file system is corrupted. Fast incremental/differential backup is disabled and file "
     u"filters are not effective."},
    {0x70037,
     u"Fast incremental/differential backup and file filters are not supported for this file "
     u"system."},
    {0x70038, u"CBT validation has failed."},
};

// This is made while there is memory.
const NotEnoughMemory not_enough_memory(kHere.At("Handler"));

}  // namespace

// The number is a failure code less 0x70000: 0x15 finds 0x70015, "Disk is full.", and 0 means
// success. A full code must not be passed, as the base would be added twice.
Common::Error DecodeResizerError(uint32_t number) {
  if (number == 0) return Common::NoError;
  // The search is linear and compares codes only, so the order of the table is free, but of two
  // entries with one code the first would win. A number without an entry ends as an internal error
  // that doesn't tell the number.
  const auto* failure = std::ranges::find(kFailures, 0x70000 + number, &Common::Failure::code);
  if (failure != std::end(kFailures)) return Common::Error(kHere.At(), *failure);
  return Common::Error(kHere.At(), kInternalError.code, "Internal error: unknown error");
}

// Meant for use right before an allocation, with the size computed in 64 bits. Where size_t has 32
// bits, 0x100000010 would shrink to 16 and the allocation would succeed with far too small a
// block. Where it has 64 bits the check always passes.
size_t CheckMemorySize(uint64_t size, const Common::ErrorLocation& at) {
  if (size_t(size) != size) throw NotEnoughMemory(at);
  return size_t(size);
}

Common::Error CreateSectorSizeMismatch(const Common::ErrorLocation& at, uint32_t source_size,
                                       uint32_t target_size, uint32_t file_system_type) {
  // The type needs no check before, since GetTypeName answers "UNKNOWN" for numbers outside its
  // table.
  return Common::CreateSectorSizeError(at, kSectorSizeMismatch, source_size, target_size,
                                       GetTypeName(file_system_type));
}

void ResizerAllocationGuard::Handler() {
  // The throw copies the object, so the prepared one remains for later failures. It is a static of
  // this file and can't be relied on while other files still initialise theirs.
  throw not_enough_memory;
}

}  // namespace resizer
