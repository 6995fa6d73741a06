#pragma once

#include <string>

#include "loader/efi/firmware.h"

// These tell where the loader itself came from.
namespace EfiLoader {

// Gets the firmware's record of a loaded image, the loader's own unless another one is asked for.
efi::LoadedImage* GetImageProtocol(efi::Handle image = Platform::image_handle);

// Answers the path of the loader's image on its device: the boot file name when it came over the
// network. It's found out once.
const std::u16string& GetSelfPath();

// Names the device that the loader was started from, for a person. Answers nothing when it can't be
// told.
const std::u16string& GetDeviceText();

// Makes a device path of file nodes for a path with "\" as separator.
PoolPointer<efi::DevicePath> MakeDevicePath(const std::u16string& path);

}  // namespace EfiLoader
