#pragma once

#include "core/common/error.h"
#include "platform/uefi/base.h"

// These turn firmware statuses into errors of the disk layer.
namespace Fdisk {

// Statuses without a code of their own, success included, give 0x10D01D "An unknown error.".
uint32_t EfiStatusToCode(efi::Status status);
const char16_t* DiskErrorMessage(uint32_t code);
const char16_t* EfiStatusToMessage(efi::Status status);

// Gives the error for a status that isn't success.
Common::Error StatusError(const Common::ErrorLocation& at, efi::Status status);

}  // namespace Fdisk

// Gives the same error, raised here.
Common::Error EfiStatus2FdiskError(efi::Status status);
