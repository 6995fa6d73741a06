#include "loader/efi/video.h"

#include <cstring>
#include <set>

#include "loader/efi/pci.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/video"};

constexpr efi::BltPixel kBlack{0, 0, 0, 0};
constexpr efi::BltPixel kTestColor{0x13, 0x12, 0x11, 0};  // blue, green, red

constexpr uint8_t kEfiFramebuffer = 0x70;  // orig_video_isVGA
constexpr uint32_t kMaxLineLength = 4096;  // in pixels

void SetBitsNoOverlap(uint64_t& mask, uint8_t position, uint8_t size) {
  if (size == 0) return;
  const uint64_t bits = ~uint64_t{0} >> (64 - size) << position;
  Require((mask & bits) == 0, kHere.At(), kBadFramebuffer);
  mask |= bits;
}

const void* At(uint64_t address) {
  return reinterpret_cast<const void*>(uintptr_t(address));
}

bool ShowsTestColor(uint32_t address, uint32_t pixels, uint16_t depth, bool red_first) {
  const char* const color = red_first ? "\x11\x12\x13" : "\x13\x12\x11";
  for (uint32_t i = 0; i < pixels; i++) {
    if (memcmp(At(address + i * (depth / 8u)), color, 3) != 0) return false;
  }
  return true;
}

}  // namespace

void SetColorBytes(ScreenInfo& screen, uint16_t depth, bool red_first) {
  screen.lfb_depth = depth;
  screen.red_size = screen.green_size = screen.blue_size = 8;
  screen.rsvd_size = uint8_t(depth - 24);
  screen.red_pos = red_first ? 0 : 16;
  screen.green_pos = 8;
  screen.blue_pos = red_first ? 16 : 0;
  screen.rsvd_pos = 24;
}

void EfiVideo::ValidateColorSettings(ScreenInfo& screen, const VideoMode& request) {
  SelectBestMode(screen, request);
  if (screen.lfb_base == 0 || screen.lfb_depth == 0 || screen.red_size == 0 ||
      screen.green_size == 0 || screen.blue_size == 0)
    PciDetectFbBegin(screen);

  const uint32_t depth = screen.lfb_depth;
  Require(depth % 8 == 0, kHere.At(), kBadPixelFormat);
  Require(screen.red_size && screen.green_size && screen.blue_size, kHere.At(), kBadFramebuffer);
  Require(
      depth == uint32_t{screen.red_size} + screen.green_size + screen.blue_size + screen.rsvd_size,
      kHere.At(), kBadFramebuffer);
  const struct {
    uint8_t position, size;
  } channels[] = {{screen.red_pos, screen.red_size},
                  {screen.green_pos, screen.green_size},
                  {screen.blue_pos, screen.blue_size},
                  {screen.rsvd_pos, screen.rsvd_size}};
  for (const auto& channel : channels)
    Require(channel.size == 0 || uint32_t{channel.position} + channel.size <= depth, kHere.At(),
            kBadFramebuffer);
  Require(depth <= 64, kHere.At(), kBadPixelFormat);
  uint64_t mask = 0;
  for (const auto& channel : channels) SetBitsNoOverlap(mask, channel.position, channel.size);

  try {
    DetectLineLength(screen);
  } catch (const Common::Error&) {
    if (screen.lfb_linelength == 0) throw;  // else the firmware told it
  }
  screen.ext_mem_k = 0x8000;
  screen.orig_video_isVGA = kEfiFramebuffer;
  screen.lfb_size = uint32_t{screen.lfb_height} * screen.lfb_linelength;
}

// Draws a line and looks for it in the memory of all display controllers.
void EfiVideo::PciDetectFbBegin(ScreenInfo& screen) {
  std::set<uint32_t> addresses;
  for (const auto& [address, device] : GetPciConfiguration()) {
    if (device.base_class == kPciDisplayController) device.AddPrefetchableMemory(addresses);
  }
  Require(!addresses.empty(), kHere.At(), kNoFramebuffer);

  DrawRectangle(screen.lfb_width, screen.lfb_height, kBlack);
  DrawRectangle(screen.lfb_width, 1, kTestColor);
  for (const uint32_t address : addresses) {
    for (const uint16_t depth : {24, 32}) {
      for (const bool red_first : {true, false}) {
        if (!ShowsTestColor(address, screen.lfb_width, depth, red_first)) continue;
        screen.lfb_base = address;
        SetColorBytes(screen, depth, red_first);
        return;
      }
    }
  }
  throw Common::Error(kHere.At(), kBadPixelFormat);
}

// Draws a column and follows it through memory.
void EfiVideo::DetectLineLength(ScreenInfo& screen) {
  uint64_t mask = 0;
  SetBitsNoOverlap(mask, screen.red_pos, screen.red_size);
  SetBitsNoOverlap(mask, screen.green_pos, screen.green_size);
  SetBitsNoOverlap(mask, screen.blue_pos, screen.blue_size);
  const auto read = [&](uint64_t offset) {
    uint64_t pixels;
    memcpy(&pixels, At(screen.lfb_base + offset), sizeof(pixels));
    return pixels & mask;
  };

  DrawRectangle(screen.lfb_width, screen.lfb_height, kBlack);
  const uint64_t before = read(0);
  DrawRectangle(1, screen.lfb_height, kTestColor);
  const uint64_t after = read(0);
  Require(after != before, kHere.At(), kBadFramebuffer);

  uint64_t size = screen.lfb_size;
  if (size == 0) size = (uint64_t{1} << 32) - screen.lfb_base;  // not known
  const uint32_t last_row = screen.lfb_height - 1;
  for (uint32_t length = screen.lfb_width; length <= kMaxLineLength; length++) {
    const uint64_t bytes = length * (screen.lfb_depth / 8);
    if (last_row * bytes + sizeof(uint64_t) > size) break;
    uint32_t row = 1;
    while (row <= last_row && read(row * bytes) == after) row++;
    if (row <= last_row) continue;
    screen.lfb_linelength = uint16_t(bytes);
    return;
  }
  throw Common::Error(kHere.At(), kBadFramebuffer);
}

}  // namespace EfiLoader
