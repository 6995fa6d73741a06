#pragma once

#include "core/common/error.h"

// Failures and source names of the loader. Readers of stored last-error files know a raise by its
// source's constant and line, so the sources keep their names and constants when code moves to
// another file.
namespace EfiLoader {

inline constexpr Common::SourceFile kMainSource{0xD25E8D437AAD23A3, "loader/efi/main"};
inline constexpr Common::SourceFile kConfigSource{0x76DF0D19C4C85456, "loader/efi/config"};
inline constexpr Common::SourceFile kMiscSource{0xED270A07D75ABCA0, "loader/efi/misc"};
inline constexpr Common::SourceFile kFileSource{0xCE2309C6F8869195, "loader/efi/file"};
inline constexpr Common::SourceFile kMemorySource{"loader/efi/memory"};

inline constexpr Common::Failure kRuntimeError{0x1480001, u"An EFI runtime error."};
inline constexpr Common::Failure kBadConfiguration{
    0x1480009, u"The configuration file has an incorrect format."};
inline constexpr Common::Failure kNoMemory{0x148000F, nullptr};
inline constexpr Common::Failure kWrongSignature{0x1480011, u"An invalid file signature."};
inline constexpr Common::Failure kFileNotRead{0x1480016, u"Failed to read the file."};

// For a `catch (...)`: the error that was thrown. Whatever is no `Common::Error` can only be
// exhausted memory.
Common::Error CaughtError();

}  // namespace EfiLoader
