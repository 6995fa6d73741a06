#include "loader/efi/video_protocol.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/video_uga"};

bool SetMode(efi::UgaDraw* uga, const VideoMode& mode) {
  constexpr uint32_t kRefreshRate = 60;
  return !efi::IsError(uga->SetMode(uga, mode.width, mode.height, mode.depth, kRefreshRate));
}

void SetStandardUgaMode(efi::UgaDraw* uga, const VideoMode& request) {
  for (const VideoMode& mode : {VideoMode{1024, 768, 32}, {800, 600, 32}, {800, 600, 24}}) {
    if (mode.width <= request.width && mode.height <= request.height &&
        mode.depth <= request.depth && SetMode(uga, mode))
      return;
  }
  throw Common::Error(kHere.At(), kNoGraphics);
}

class EfiVideoUga : public EfiVideo {
 public:
  const char* GetName() const override { return "UGA"; }

  void SelectBestMode(ScreenInfo& screen, const VideoMode& request) override {
    efi::UgaDraw* const uga = GetUga();
    VideoMode mode{};
    uint32_t refresh_rate = 0;
    const auto get_mode = [&] {
      return !efi::IsError(
          uga->GetMode(uga, &mode.width, &mode.height, &mode.depth, &refresh_rate));
    };
    if (!get_mode() || mode.width < 800 || mode.width > request.width) {
      if (!SetMode(uga, request)) SetStandardUgaMode(uga, request);
      if (!get_mode()) throw Common::Error(kHere.At(), kNoGraphics);
    }
    screen.lfb_width = uint16_t(mode.width);
    screen.lfb_height = uint16_t(mode.height);
    screen.lfb_depth = uint16_t(mode.depth);
    if (screen.lfb_width == 0 || screen.lfb_height == 0 || screen.lfb_depth == 0)
      throw Common::Error(kHere.At(), kNoGraphics);
  }

  void DrawRectangle(uint32_t width, uint32_t height, efi::BltPixel color) override {
    FillRectangle(GetUga(), width, height, color, kHere.At());
  }

 private:
  static efi::UgaDraw* GetUga() {
    return LocateDisplay<efi::UgaDraw>(efi::kUgaDrawGuid, kHere.At());
  }
};

}  // namespace

std::unique_ptr<EfiVideo> CreateEfiVideoUga() {
  return std::make_unique<EfiVideoUga>();
}

}  // namespace EfiLoader
