#pragma once

#include <cstdint>
#include <memory>

#include "loader/efi/boot_parameters.h"
#include "loader/efi/errors.h"

// The picture that a kernel starts with: a mode of the screen, and where its pixels lie in memory.
namespace EfiLoader {

// The largest mode that is wanted, in width, height and depth.
struct VideoMode {
  uint32_t width;
  uint32_t height;
  uint32_t depth;  // bits of a pixel
};

// One of the firmware's ways to the screen. All operations throw their failures.
class EfiVideo {
 public:
  virtual ~EfiVideo() = default;

  virtual const char* GetName() const = 0;

  // Sets a mode and describes it as far as the firmware tells about it.
  virtual void SelectBestMode(ScreenInfo& screen, const VideoMode& request) = 0;

  // Fills the rectangle between the screen's upper left corner and the given size.
  virtual void DrawRectangle(uint32_t width, uint32_t height, efi::BltPixel color) = 0;

  // Sets a mode, finds out by drawing what the firmware didn't tell, and checks everything.
  void ValidateColorSettings(ScreenInfo& screen, const VideoMode& request);

 private:
  void PciDetectFbBegin(ScreenInfo& screen);
  void DetectLineLength(ScreenInfo& screen);
};

// Colors of a byte each, in the one order or the other; the rest of the pixel is reserved.
void SetColorBytes(ScreenInfo& screen, uint16_t depth, bool red_first);

std::unique_ptr<EfiVideo> CreateEfiVideoGop();  // over the current protocol
std::unique_ptr<EfiVideo> CreateEfiVideoUga();  // over its predecessor

}  // namespace EfiLoader
