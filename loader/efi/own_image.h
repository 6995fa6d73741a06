#pragma once

#include <memory>
#include <string>

#include "platform/system.h"

// Where the loader itself came from.
namespace EfiLoader {

// Gives memory from the firmware's pool back.
struct PoolDeleter {
  void operator()(void* memory) const { Platform::boot_services->FreePool(memory); }
};
using OwnedDevicePath = std::unique_ptr<efi::DevicePath, PoolDeleter>;

// The firmware's record of a loaded image, the loader's own unless another one is asked for.
efi::LoadedImage* GetImageProtocol(efi::Handle image = Platform::image_handle);

// The path of the loader's image on its device: the boot file name when it came over the network.
// Found out once.
const std::u16string& GetSelfPath();

// A device path of file nodes for a path with "\" as separator.
OwnedDevicePath MakeDevicePath(const std::u16string& path);

}  // namespace EfiLoader
