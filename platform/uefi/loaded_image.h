#pragma once

#include "platform/uefi/tables.h"

namespace efi {

// What the firmware knows of an image that it loaded: where it came from and where it lies.
struct LoadedImage {
  uint32_t Revision;
  Handle ParentHandle;
  efi::SystemTable* SystemTable;
  Handle DeviceHandle;
  DevicePath* FilePath;  // of the file on that device
  void* Reserved;
  uint32_t LoadOptionsSize;
  void* LoadOptions;
  void* ImageBase;
  alignas(8) uint64_t ImageSize;
  MemoryType ImageCodeType;
  MemoryType ImageDataType;
  Status (*Unload)(Handle image);
};
static_assert(LiesAt(offsetof(LoadedImage, DeviceHandle), 12));
static_assert(LiesAt(offsetof(LoadedImage, ImageSize), 40));
static_assert(LiesAt(offsetof(LoadedImage, ImageDataType), 52));

constexpr Guid kLoadedImageGuid{
    0x5B1B31A1, 0x9562, 0x11D2, {0x8E, 0x3F, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};

}  // namespace efi
