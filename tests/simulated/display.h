#pragma once

#include <vector>

#include "platform/uefi/uefi.h"
#include "tests/simulated/firmware.h"

namespace Simulated {

// Memory whose bytes are pixels, as a display controller shows them. Solid rectangles only.
class Framebuffer {
 public:
  // The memory is there as long as the firmware is.
  Framebuffer(Firmware& firmware, uint32_t size);

  uint32_t address;
  uint32_t size;
  uint32_t pixel_bytes = 4;
  uint32_t line_pixels = 0;
  bool red_first = false;

  void Fill(const efi::BltPixel& color, uint32_t width, uint32_t height);
};

// A display with the firmware's current protocol.
class Gop : public efi::GraphicsOutput {
 public:
  struct Picture {
    uint32_t width, height;
    efi::GraphicsPixelFormat format = efi::kPixelBlueGreenRedReserved8BitPerColor;
    uint32_t line_pixels = 0;  // the width unless given
  };

  // Stands at the first mode.
  Gop(Firmware& firmware, std::vector<Picture> modes);
  Gop(const Gop&) = delete;

  Framebuffer framebuffer;
  efi::GraphicsMode current{};

 private:
  void Choose(uint32_t number);
  efi::GraphicsModeInformation Describe(uint32_t number) const;

  std::vector<Picture> modes_;
  efi::GraphicsModeInformation info_{};
};

// A display with the older protocol.
class Uga : public efi::UgaDraw {
 public:
  struct Mode {
    uint32_t width, height, depth;
  };

  explicit Uga(Firmware& firmware);
  Uga(const Uga&) = delete;

  Framebuffer framebuffer;
  Mode mode{640, 480, 32};
  std::vector<Mode> accepted;  // by SetMode
};

}  // namespace Simulated
