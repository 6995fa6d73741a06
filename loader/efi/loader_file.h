#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "loader/efi/efi_file.h"
#include "platform/uefi/uefi.h"

// These open files on the device that the loader was started from. Failures are thrown. The
// firmware's file systems take only "\" as separator and begin at the volume's root, also without a
// leading one.
namespace EfiLoader {

// Opens the file for reading, by whatever way the device offers: a download when the loader came
// over the network, else the firmware's file system, else its Load File protocol.
std::unique_ptr<ri_file> OpenLoaderFile(const std::u16string& path);

// Opens the file through the firmware's file system only, the one way to write. A file that exists
// keeps its content and attributes with every mode.
inline constexpr uint64_t kReadFile = efi::kFileModeRead;
inline constexpr uint64_t kUpdateFile = efi::kFileModeRead | efi::kFileModeWrite;
inline constexpr uint64_t kCreateFile = kUpdateFile | efi::kFileModeCreate;
std::unique_ptr<EfiFile> OpenLoaderEfiFile(const std::u16string& path, uint64_t mode,
                                           uint64_t attributes = 0);

// Answers false only when the volume says that there is none; any other doubt is thrown.
bool FileExists(const std::u16string& path);

}  // namespace EfiLoader
