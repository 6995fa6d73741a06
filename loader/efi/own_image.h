#pragma once

#include <string>

#include "loader/efi/firmware.h"

// Where the loader itself came from.
namespace EfiLoader {

// The firmware's record of a loaded image, the loader's own unless another one is asked for.
efi::LoadedImage* GetImageProtocol(efi::Handle image = Platform::image_handle);

// The path of the loader's image on its device: the boot file name when it came over the network.
// Found out once.
const std::u16string& GetSelfPath();

// The device that the loader was started from, as text for a person. Empty when it can't be told.
const std::u16string& GetDeviceText();

// A device path of file nodes for a path with "\" as separator.
PoolPointer<efi::DevicePath> MakeDevicePath(const std::u16string& path);

}  // namespace EfiLoader
