#pragma once

#include <string>

#include "core/common/error.h"
#include "platform/uefi/base.h"

// Failures of the boot variables. Nothing here throws them: every operation that can fail returns
// its error.
namespace Uefi {

inline constexpr Common::Failure kInvalidVariable{0x12F0003, u"State of UEFI variable is invalid."};
inline constexpr Common::Failure kIncorrectBootPath{0x12F0005, u"Incorrect boot path."};
inline constexpr Common::Failure kNotImplemented{0x12F0006, u"Not implemented."};
inline constexpr Common::Failure kIncorrectBootSignature{0x12F0007, u"Incorrect boot signature."};
// This is often an answer, not a failure: there is no such variable, or nothing that was looked
// for. It's raised by CreateNotFoundError, which fills in the name.
inline constexpr Common::Failure kNotFound{0x12F0008, u"Boot entry '{0}' cannot be found."};
inline constexpr Common::Failure kInvalidEntry{0x12F000D, nullptr};
inline constexpr Common::Failure kOutOfResources{0x12F000E, nullptr};
inline constexpr Common::Failure kCopyFailed{0x12F000F, nullptr};
inline constexpr Common::Failure kNoFreeNumber{0x12F0010, nullptr};
inline constexpr Common::Failure kFirmwareFailed{0x1, nullptr};

Common::Error CreateNotFoundError(const Common::ErrorLocation& at, const std::u16string& name);
// Gives the error for a status that isn't success.
Common::Error GetUefiErrorFromEfiStatus(efi::Status status, const std::u16string& variable_name);

// The names under which records know more than one file of this folder.
inline constexpr Common::StoredSource kEntriesSource{
    0xD5428097EF85079D, "core/grub_parser/uefi_bootvars/boot_entries_impl"};
inline constexpr Common::StoredSource kLoadOptionsSource{
    0x5E4F4BF8D3C6D616, "core/grub_parser/uefi_bootvars/load_options_impl"};
inline constexpr Common::StoredSource kVariableSource{
    0xD47A4A0B80A2DDC9, "core/grub_parser/uefi_bootvars/variable_uefi"};

}  // namespace Uefi
