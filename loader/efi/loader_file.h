#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/file/file.h"

// Files on the device that the loader was started from. Failures are thrown.
namespace EfiLoader {

// For reading, whatever the device offers: a download when the loader came over the network, else
// the firmware's file system, else its Load File protocol. Downloaded files are held in memory.
// The firmware's file system takes only "\" as separator.
std::unique_ptr<ri_file> OpenLoaderFile(const std::u16string& path);

// How OpenLoaderEfiFile opens a file: the File protocol's mode bits.
inline constexpr uint64_t kUpdateFile = 0x3;
inline constexpr uint64_t kCreateFile = 0x8000000000000003;  // an existing file keeps its content

// Through the firmware's file system only, which is where files can be written.
std::unique_ptr<rio_file> OpenLoaderEfiFile(const std::u16string& path, uint64_t mode);

void DeleteFile(const std::u16string& path);
// Copies the source over the target's start, then deletes the source.
void MoveFile(const std::u16string& source, const std::u16string& target);

// Starts another UEFI image and returns when it has ended well.
void ExecuteFile(const std::u16string& path);

}  // namespace EfiLoader
