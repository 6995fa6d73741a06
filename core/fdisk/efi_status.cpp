#include "core/fdisk/efi_status.h"

#include <algorithm>
#include <iterator>

#include "platform/uefi/status.h"

namespace {

constexpr Common::SourceFile kHere{0x2831B12FC3D5C170, "core/fdisk/ver2/arch/efi/efi_inc"};

constexpr uint32_t kErrors = 24;
constexpr uint32_t kWarnings = 4;

// The firmware's errors in their order, then its warnings.
constexpr Common::Failure kStatuses[] = {
    {0x10D001, u"The image has an unknown format or is corrupted."},
    {0x10D002, u"One of the parameters has an invalid value."},
    {0x10D003, u"The image type is not supported."},
    {0x10D004, u"An invalid buffer size."},
    {0x10D005, u"The allocated buffer size is smaller than necessary."},
    {0x10D006, u"The device is not ready."},
    {0x10D007, u"A device error."},
    {0x10D008, u"Write protected."},
    {0x10D009, u"Out of resources."},
    {0x10D00A, u"The volume is corrupted."},
    {0x10D00B, u"The volume is full."},
    {0x10D00C, u"There is no media."},
    {0x10D00D, u"Media has been changed."},
    {0x10D00E, u"Failed to find."},
    {0x10D00F, u"Access is denied."},
    {0x10D010, u"There is no response."},
    {0x10D011, u"There is no mapping."},
    {0x10D012, u"Timeout."},
    {0x10D013, u"Not started."},
    {0x10D014, u"Already started."},
    {0x10D015, u"The operation has been aborted."},
    {0x10D016, u"ICMP error."},
    {0x10D017, u"TFTP error."},
    {0x10D018, u"Protocol error."},
    {0x10D019, u"Warning: Unknown glyph."},
    {0x10D01A, u"Warning: Deletion failure."},
    {0x10D01B, u"Warning: Writing failure."},
    {0x10D01C, u"Warning: Buffer is too small."},
};
static_assert(std::size(kStatuses) == kErrors + kWarnings);

constexpr Common::Failure kUnknownError{0x10D01D, u"An unknown error."};

}  // namespace

namespace Fdisk {

uint32_t EfiStatusToCode(efi::Status status) {
  const uint32_t number = status & ~efi::kErrorBit;
  const bool error = efi::IsError(status);
  if (number == 0 || number > (error ? kErrors : kWarnings)) return kUnknownError.code;
  return kStatuses[number - 1 + (error ? 0 : kErrors)].code;
}

const char16_t* DiskErrorMessage(uint32_t code) {
  const auto* failure = std::ranges::find(kStatuses, code, &Common::Failure::code);
  return Common::LocalizeMessage(
      (failure != std::end(kStatuses) ? *failure : kUnknownError).message);
}

const char16_t* EfiStatusToMessage(efi::Status status) {
  return DiskErrorMessage(EfiStatusToCode(status));
}

Common::Error StatusError(const Common::ErrorLocation& at, efi::Status status) {
  return Common::Error(at, EfiStatusToCode(status), EfiStatusToMessage(status));
}

}  // namespace Fdisk

Common::Error EfiStatus2FdiskError(efi::Status status) {
  return Fdisk::StatusError(kHere.Stored(146), status);
}
