#pragma once

#include <string>

namespace EfiLoader {

// The loader finds this out or does it once, and keeps it for the rest of its run.
struct RunState {
  std::u16string self_path;
  std::u16string device_text;
  bool keyboard_was_reset = false;
};
inline RunState run_state;

}  // namespace EfiLoader
