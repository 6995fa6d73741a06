#include <tuple>

#include "loader/efi/edid.h"
#include "loader/efi/firmware.h"
#include "loader/efi/video_protocol.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/video_gop"};
constexpr uint32_t kDepth = 32;  // of every pixel format with a framebuffer

// The kernel is told the low half of the address alone, and would draw into memory that isn't the
// screen.
void RequireFramebuffer(const efi::GraphicsMode& mode) {
  constexpr uint64_t k4GiB = uint64_t{1} << 32;
  if (mode.FrameBufferBase == 0 || mode.FrameBufferSize == 0 || mode.FrameBufferBase >= k4GiB ||
      mode.FrameBufferBase + mode.FrameBufferSize > k4GiB)
    throw Common::Error(kHere.At(), kNoFramebuffer);
}

bool HasColorBytes(const efi::GraphicsModeInformation& info) {
  return info.PixelFormat == efi::kPixelRedGreenBlueReserved8BitPerColor ||
         info.PixelFormat == efi::kPixelBlueGreenRedReserved8BitPerColor;
}

// Answers the number of the best mode within the request that the monitor can show, or else of the
// current one.
uint32_t FindBestMode(efi::GraphicsOutput* gop, const VideoMode& request) {
  const std::optional<Edid> edid = GetEdid();
  uint32_t best = gop->Mode->Mode;
  std::tuple<bool, uint64_t, uint32_t, uint8_t> best_rank{};
  for (uint32_t number = 0; number < gop->Mode->MaxMode; number++) {
    efi::Uintn size = 0;
    efi::GraphicsModeInformation* found = nullptr;
    if (efi::IsError(gop->QueryMode(gop, number, &size, &found)) || !found) continue;
    const PoolPointer<efi::GraphicsModeInformation> info(found);
    const uint32_t width = info->HorizontalResolution, height = info->VerticalResolution;
    if (size == 0 || !HasColorBytes(*info) || width > request.width || height > request.height ||
        kDepth > request.depth)
      continue;
    const std::optional<ModeRank> monitor = RankMode(edid, width, height);
    if (!monitor) continue;
    const std::tuple rank{monitor->preferred, uint64_t{width} * height, width, monitor->refresh};
    if (rank <= best_rank) continue;
    best = number;
    best_rank = rank;
  }
  return best;
}

class EfiVideoGop : public EfiVideo {
 public:
  const char* GetName() const override { return "GOP"; }

  void SelectBestMode(ScreenInfo& screen, const VideoMode& request) override {
    efi::GraphicsOutput* const gop = GetGop();
    if (!gop->Mode) throw Common::Error(kHere.At(), kNoGraphics);
    RequireFramebuffer(*gop->Mode);
    const uint32_t best = FindBestMode(gop, request);
    if (best != gop->Mode->Mode) gop->SetMode(gop, best);  // when refused, the current one serves

    const efi::GraphicsMode& mode = *gop->Mode;
    if (!mode.Info) throw Common::Error(kHere.At(), kNoGraphics);
    RequireFramebuffer(mode);
    if (!HasColorBytes(*mode.Info)) throw Common::Error(kHere.At(), kBadPixelFormat);
    const bool red_first = mode.Info->PixelFormat == efi::kPixelRedGreenBlueReserved8BitPerColor;
    screen = {};
    screen.lfb_width = uint16_t(mode.Info->HorizontalResolution);
    screen.lfb_height = uint16_t(mode.Info->VerticalResolution);
    screen.lfb_base = uint32_t(mode.FrameBufferBase);
    screen.lfb_size = mode.FrameBufferSize;
    screen.lfb_linelength = uint16_t(mode.Info->PixelsPerScanLine * (kDepth / 8));
    SetColorBytes(screen, kDepth, red_first);
  }

  void DrawRectangle(uint32_t width, uint32_t height, efi::BltPixel color) override {
    FillRectangle(GetGop(), width, height, color, kHere.At());
  }

 private:
  static efi::GraphicsOutput* GetGop() {
    return LocateDisplay<efi::GraphicsOutput>(efi::kGraphicsOutputGuid, kHere.At());
  }
};

}  // namespace

std::unique_ptr<EfiVideo> CreateEfiVideoGop() {
  return std::make_unique<EfiVideoGop>();
}

}  // namespace EfiLoader
