#pragma once

#include "loader/efi/video.h"
#include "platform/system.h"

// What the two display protocols have in common.
namespace EfiLoader {

template <typename Protocol>
Protocol* LocateDisplay(const efi::Guid& guid, const Common::ErrorLocation& at) {
  void* display = nullptr;
  if (efi::IsError(Platform::boot_services->LocateProtocol(&guid, nullptr, &display)) || !display)
    throw Common::Error(at, kNoGraphics);
  return static_cast<Protocol*>(display);
}

template <typename Protocol>
void FillRectangle(Protocol* display, uint32_t width, uint32_t height, efi::BltPixel color,
                   const Common::ErrorLocation& at) {
  if (efi::IsError(display->Blt(display, &color, efi::kBltVideoFill, 0, 0, 0, 0, width, height, 0)))
    throw Common::Error(at, kNoGraphics);
}

}  // namespace EfiLoader
