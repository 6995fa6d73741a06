#include "loader/efi/kernel_video.h"

#include <cstdlib>

#include "core/common/error_text.h"
#include "platform/system.h"

namespace EfiLoader {
namespace {

constexpr VideoMode kDefaultMode{1024, 768, 32};

constexpr struct {
  uint32_t number;
  VideoMode mode;
} kVesaModes[] = {
    {0x301, {640, 480, 8}},    {0x303, {800, 600, 8}},    {0x305, {1024, 768, 8}},
    {0x307, {1280, 1024, 8}},  {0x310, {640, 480, 16}},   {0x311, {640, 480, 16}},
    {0x312, {640, 480, 32}},   {0x313, {800, 600, 16}},   {0x314, {800, 600, 16}},
    {0x315, {800, 600, 32}},   {0x316, {1024, 768, 16}},  {0x317, {1024, 768, 16}},
    {0x318, {1024, 768, 32}},  {0x319, {1280, 1024, 16}}, {0x31A, {1280, 1024, 16}},
    {0x31B, {1280, 1024, 32}},
};

}  // namespace

VideoMode ParseVgaMode(const std::string& command_line) {
  constexpr std::string_view kOption = " vga=";
  const std::string line = " " + command_line;
  const size_t option = line.rfind(kOption);
  if (option == std::string::npos) return kDefaultMode;
  const unsigned long number = strtoul(line.c_str() + option + kOption.size(), nullptr, 0);
  for (const auto& vesa : kVesaModes) {
    if (vesa.number == number) return vesa.mode;
  }
  return kDefaultMode;
}

bool SetupKernelVideo(ScreenInfo& screen, const VideoMode& request) {
  Common::Error first_error;
  for (const auto create : {CreateEfiVideoGop, CreateEfiVideoUga}) {
    screen = {};  // a mixture of two modes would be worse than none
    try {
      create()->ValidateColorSettings(screen, request);
      return true;
    } catch (const Common::Error& error) {
      if (first_error.Code() == 0) first_error = error;
    }
  }
  Platform::Print(Common::LocalizeMessage(
                      u"Video mode setup error: %s\nKernel console may work incorreclty.\n"),
                  Common::FormatErrorChain(first_error).c_str());
  Platform::Sleep(10);
  screen = {};
  return false;
}

}  // namespace EfiLoader
