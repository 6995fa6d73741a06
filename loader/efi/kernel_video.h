#pragma once

#include <string>

#include "loader/efi/video.h"

namespace EfiLoader {

// Answers the mode that the last "vga=" of a kernel's command line asks for, by its VESA number.
VideoMode ParseVgaMode(const std::string& command_line);

// Gives the kernel a picture no larger than the request. When there is no way to one, the user is
// told, `screen` is empty, and the answer false: the kernel then has only its other consoles.
bool SetupKernelVideo(ScreenInfo& screen, const VideoMode& request);

}  // namespace EfiLoader
