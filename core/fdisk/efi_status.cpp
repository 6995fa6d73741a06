#include "core/fdisk/efi_status.h"

#include <iterator>

#include "platform/uefi/status.h"

namespace {

constexpr Common::SourceFile kHere{0x2831B12FC3D5C170, "core/fdisk/ver2/arch/efi/efi_inc"};

constexpr uint32_t kFirstCode = 0x10D001;
constexpr uint32_t kErrors = 24;
constexpr uint32_t kWarnings = 4;

// By code: the firmware's errors in their order, then its warnings.
constexpr const char16_t* kMessages[] = {
    u"The image has an unknown format or is corrupted.",
    u"One of the parameters has an invalid value.",
    u"The image type is not supported.",
    u"An invalid buffer size.",
    u"The allocated buffer size is smaller than necessary.",
    u"The device is not ready.",
    u"A device error.",
    u"Write protected.",
    u"Out of resources.",
    u"The volume is corrupted.",
    u"The volume is full.",
    u"There is no media.",
    u"Media has been changed.",
    u"Failed to find.",
    u"Access is denied.",
    u"There is no response.",
    u"There is no mapping.",
    u"Timeout.",
    u"Not started.",
    u"Already started.",
    u"The operation has been aborted.",
    u"ICMP error.",
    u"TFTP error.",
    u"Protocol error.",
    u"Warning: Unknown glyph.",
    u"Warning: Deletion failure.",
    u"Warning: Writing failure.",
    u"Warning: Buffer is too small.",
};
static_assert(std::size(kMessages) == kErrors + kWarnings);

}  // namespace

namespace Fdisk {

uint32_t EfiStatusToCode(efi::Status status) {
  const uint32_t number = status & ~efi::kErrorBit;
  const bool error = efi::IsError(status);
  if (number == 0 || number > (error ? kErrors : kWarnings)) {
    return kFirstCode + std::size(kMessages);
  }
  return kFirstCode + number - 1 + (error ? 0 : kErrors);
}

const char16_t* DiskErrorMessage(uint32_t code) {
  const uint32_t index = code - kFirstCode;
  return Common::LocalizeMessage(index < std::size(kMessages) ? kMessages[index]
                                                              : u"An unknown error.");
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
