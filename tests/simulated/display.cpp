/*
 * Lets a program under test draw through either of two display protocols into plain memory, where
 * a test can read the pixels back. Each display object is itself the protocol's table: its
 * constructor fills the table with lambdas that capture nothing and cast the table's pointer back
 * to the object. Setting a mode changes the geometry kept in the framebuffer, and each later fill
 * places its pixels by that geometry. The firmware holds the object's own address, so the object
 * must outlive the program's use of it.
 */
#include "tests/simulated/display.h"

#include <algorithm>

namespace Simulated {

Framebuffer::Framebuffer(Firmware& firmware, uint32_t size) : size(size) {
  efi::PhysicalAddress memory = 0;
  firmware.memory.AllocatePages(efi::kAllocateAnyPages, efi::kReservedMemoryType,
                                size / efi::kPageSize, &memory);
  // The field has 32 bits, so the pages must lie below 4 GiB.
  address = uint32_t(memory);
}

// Begins at the top left corner of the picture. The rectangle must lie within the memory for the
// present line length.
void Framebuffer::Fill(const efi::BltPixel& color, uint32_t width, uint32_t height) {
  const uint8_t pixel[] = {red_first ? color.Red : color.Blue, color.Green,
                           red_first ? color.Blue : color.Red, color.Reserved};
  for (uint32_t y = 0; y < height; y++) {
    for (uint32_t x = 0; x < width; x++) {
      // A line in memory may be longer than the picture. With 1024 pixels a line and 4 bytes each,
      // x = 3 and y = 2 give (2 * 1024 + 3) * 4 = 8204 bytes from the start.
      const uintptr_t to = address + uintptr_t{y * line_pixels + x} * pixel_bytes;
      // With 3 bytes a pixel only the colours are copied and the reserved byte is left out.
      std::copy_n(pixel, pixel_bytes, reinterpret_cast<uint8_t*>(to));
    }
  }
}

Gop::Gop(Firmware& firmware, std::vector<Picture> modes)
    : efi::GraphicsOutput{}, framebuffer(firmware, 8 << 20), modes_(std::move(modes)) {
  Mode = &current;
  QueryMode = [](efi::GraphicsOutput* self, uint32_t number, efi::Uintn* size,
                 efi::GraphicsModeInformation** info) {
    void* memory = nullptr;
    // The answer comes from the firmware's pool, so that the caller can give it back with
    // FreePool.
    Platform::boot_services->AllocatePool(efi::kBootServicesData, sizeof(**info), &memory);
    *info = new (memory) efi::GraphicsModeInformation(static_cast<Gop*>(self)->Describe(number));
    *size = sizeof(**info);
    return efi::kSuccess;
  };
  SetMode = [](efi::GraphicsOutput* self, uint32_t number) {
    static_cast<Gop*>(self)->Choose(number);
    return efi::kSuccess;
  };
  Blt = [](efi::GraphicsOutput* self, efi::BltPixel* color, efi::BltOperation operation, efi::Uintn,
           efi::Uintn, efi::Uintn, efi::Uintn, efi::Uintn width, efi::Uintn height, efi::Uintn) {
    if (operation != efi::kBltVideoFill) return efi::kUnsupported;
    static_cast<Gop*>(self)->framebuffer.Fill(*color, width, height);
    return efi::kSuccess;
  };
  current.MaxMode = uint32_t(modes_.size());
  current.Info = &info_;
  current.SizeOfInfo = sizeof(info_);
  current.FrameBufferBase = framebuffer.address;
  current.FrameBufferSize = framebuffer.size;
  // Needs at least one mode, since Describe throws on a number that isn't in the list.
  Choose(0);
  firmware.Install(efi::kGraphicsOutputGuid, static_cast<efi::GraphicsOutput*>(this));
}

void Gop::Choose(uint32_t number) {
  current.Mode = number;
  info_ = Describe(number);
  framebuffer.line_pixels = info_.PixelsPerScanLine;
  framebuffer.red_first = info_.PixelFormat == efi::kPixelRedGreenBlueReserved8BitPerColor;
}

efi::GraphicsModeInformation Gop::Describe(uint32_t number) const {
  const Picture& mode = modes_.at(number);
  return {0,           mode.width, mode.height,
          mode.format, {},         mode.line_pixels ? mode.line_pixels : mode.width};
}

// The mode's default, 640 x 480 with 32 bits, is set before this body runs and agrees with the
// framebuffer's default of 4 bytes a pixel.
Uga::Uga(Firmware& firmware) : efi::UgaDraw{}, framebuffer(firmware, 8 << 20) {
  framebuffer.line_pixels = mode.width;
  GetMode = [](efi::UgaDraw* self, uint32_t* width, uint32_t* height, uint32_t* depth,
               uint32_t* rate) {
    const Mode& mode = static_cast<Uga*>(self)->mode;
    *width = mode.width;
    *height = mode.height;
    *depth = mode.depth;
    *rate = 60;
    return efi::kSuccess;
  };
  SetMode = [](efi::UgaDraw* self, uint32_t width, uint32_t height, uint32_t depth, uint32_t) {
    auto& display = *static_cast<Uga*>(self);
    // Only an exact match counts. While the list is empty, each request is refused and the present
    // mode stays.
    for (const Mode& mode : display.accepted) {
      if (mode.width != width || mode.height != height || mode.depth != depth) continue;
      display.mode = mode;
      display.framebuffer.line_pixels = width;
      display.framebuffer.pixel_bytes = depth / 8;
      return efi::kSuccess;
    }
    return efi::kUnsupported;
  };
  Blt = [](efi::UgaDraw* self, efi::BltPixel* color, efi::BltOperation operation, efi::Uintn,
           efi::Uintn, efi::Uintn, efi::Uintn, efi::Uintn width, efi::Uintn height, efi::Uintn) {
    if (operation != efi::kBltVideoFill) return efi::kUnsupported;
    static_cast<Uga*>(self)->framebuffer.Fill(*color, width, height);
    return efi::kSuccess;
  };
  firmware.Install(efi::kUgaDrawGuid, static_cast<efi::UgaDraw*>(this));
}

}  // namespace Simulated
