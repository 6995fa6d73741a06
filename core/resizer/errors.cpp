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
    kNotEnoughMemory.message,
    kReadFailed.message,
    kWriteFailed.message,
    kInvalidFormat.message,
    kInvalidPartitionSize.message,
    u"Formatting is unavailable.",
    kResizeImpossible.message,
    kLabelFailed.message,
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
    kCanceled.message,
    u"A partition with bad blocks cannot be resized.",
    nullptr,
    u"Index is corrupted.",
    kLimitOf32Bit.message,
    u"Encryption has failed.",
    nullptr,
    u"Deduplicated archives are not supported.",
    nullptr,
    u"Nothing is selected for backup.",
    u"The backup does not contain the sector.",
    kSectorSizeMismatch.message,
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

// Made while there is memory.
const NotEnoughMemory not_enough_memory(kHere.At("Handler"));

}  // namespace

Common::Error DecodeResizerError(uint32_t number) {
  if (number == 0) return Common::NoError;
  if (number < std::size(kTexts) && kTexts[number]) {
    return Common::Error(kHere.At(), {0x70000 + number, kTexts[number]});
  }
  return Common::Error(kHere.At(), kInternalError, "Internal error: unknown error");
}

size_t CheckMemorySize(uint64_t size, const Common::ErrorLocation& at) {
  if (size_t(size) != size) throw NotEnoughMemory(at);
  return size_t(size);
}

Common::Error CreateSectorSizeMismatch(const Common::ErrorLocation& at, uint32_t source_size,
                                       uint32_t target_size, uint32_t file_system_type) {
  return Common::CreateSectorSizeError(at, kSectorSizeMismatch, source_size, target_size,
                                       GetTypeName(file_system_type));
}

void ResizerAllocationGuard::Handler() {
  throw not_enough_memory;
}

}  // namespace resizer
