#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/common/error.h"
#include "platform/uefi/uefi.h"

// Files and folders as the firmware's own file systems open them. Failures are thrown as "Error
// occurred while opening the file." with the firmware's reason inside.
namespace EfiLoader {

struct FileCloser {
  void operator()(efi::File* file) const { file->Close(file); }
};
using OwnedFile = std::unique_ptr<efi::File, FileCloser>;

OwnedFile OpenVolume(efi::Handle device, const Common::ErrorLocation& at);  // its root folder

// The attributes are those of a file that this makes.
OwnedFile OpenIn(const OwnedFile& folder, const std::u16string& path, uint64_t mode,
                 const Common::ErrorLocation& at, uint64_t attributes = 0);

struct FileDescription {
  uint64_t attributes;
  uint64_t size;
  std::u16string name;  // without its folder, as the volume has it
};

FileDescription Describe(const OwnedFile& file, const Common::ErrorLocation& at);

// Gives the file the described attributes, size, and name, in the folder where it is.
void Redescribe(const OwnedFile& file, const FileDescription& description,
                const Common::ErrorLocation& at, const Common::Failure& failure);

}  // namespace EfiLoader
