#include "core/resizer/errors.h"

#include <iterator>

#include "core/resizer/drive.h"

namespace resizer {
namespace {

constexpr Common::SourceFile kHere{"core/resizer/library/reserror"};

// By number; those without a text are never reported.
constexpr const char16_t* kTexts[] = {
    nullptr,
    nullptr,
    u"Not enough memory.",
    u"Read error.",
    u"Write error.",
    kInvalidFormat.message,
    kInvalidPartitionSize.message,
    u"Formatting is unavailable.",
    u"Resizing is unavailable.",
    u"Cannot set volume label.",
    u"Unsupported file system version.",
    u"FAT is corrupted.",
    nullptr,
    nullptr,
    u"Directory is corrupted.",
    u"Invalid file size.",
    u"Unsupported file system.",
    u"The group descriptor is corrupted.",
    u"I-node is corrupted.",
    u"Inconsistent link count.",
    u"Invalid block list.",
    u"Disk is full.",
    u"Block bitmap is corrupted.",
    u"I-node bitmap is corrupted.",
    u"MFT bitmap is corrupted.",
    u"File record is corrupted.",
    u"Invalid file reference.",
    u"Attribute list is corrupted.",
    u"Run list is corrupted.",
    u"Node is corrupted.",
    u"Journal contains unfinished transactions.",
    u"The backup archive was created by a newer version of Velmora Kestrune.",
    u"The archive is corrupted.",
    kSnapshotFailed.message,
    u"Operation canceled.",
    u"A partition with bad blocks cannot be resized.",
    nullptr,
    u"Index is corrupted.",
    u"File system is too large for 32-bit version.",
    u"Encryption has failed.",
    nullptr,
    u"Deduplicated archives are not supported.",
    nullptr,
    u"Nothing is selected for backup.",
    u"The backup does not contain the sector.",
    u"Sector size mismatch.",
    u"Forced sector-by-sector mode.",
    u"File exclusion is not supported.",
    u"The backup has been created but its data is inconsistent with the source. Backup will be "
    u"automatically restarted.",
    u"Cannot free up space taken by the deleted backups. The operation will be retried during next "
    u"backup deletion.",
    u"The archive has been closed.",
    u"Failed to apply the file exclusions due to disk errors. Please use CHKDSK to fix the errors.",
    nullptr,
    nullptr,
    u"The file system is corrupted. Fast incremental/differential backup is disabled and file "
    u"filters are not effective.",
    u"Fast incremental/differential backup and file filters are not supported for this file "
    u"system.",
    u"CBT validation has failed.",
};
static_assert(std::size(kTexts) == 57);

constexpr Common::Failure FailureOf(uint32_t number) {
  return {0x70000 + number, kTexts[number]};
}

// Made while there is memory.
const NotEnoughMemory not_enough_memory(kHere.At("Handler"));

}  // namespace

Common::Error DecodeResizerError(uint32_t number) {
  if (number == 0) return Common::NoError;
  if (number < std::size(kTexts) && kTexts[number]) {
    return Common::Error(kHere.At(), FailureOf(number));
  }
  return Common::Error(kHere.At(), kInternalError, "Internal error: unknown error");
}

NotEnoughMemory::NotEnoughMemory(const Common::ErrorLocation& at) : Error(at, FailureOf(2)) {}
Canceled::Canceled(const Common::ErrorLocation& at) : Error(at, FailureOf(34)) {}
ResizeImpossible::ResizeImpossible(const Common::ErrorLocation& at) : Error(at, FailureOf(8)) {}
LimitOf32Bit::LimitOf32Bit(const Common::ErrorLocation& at) : Error(at, FailureOf(38)) {}
UnableToSetVolumeLabel::UnableToSetVolumeLabel(const Common::ErrorLocation& at)
    : Error(at, FailureOf(9)) {}

Common::Error CreateSectorSizeMismatch(const Common::ErrorLocation& at, uint32_t source_size,
                                       uint32_t target_size, uint32_t file_system_type) {
  return Common::CreateSectorSizeError(at, FailureOf(45), source_size, target_size,
                                       GetTypeName(file_system_type));
}

void ResizerAllocationGuard::Handler() {
  throw not_enough_memory;
}

}  // namespace resizer
