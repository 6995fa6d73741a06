#pragma once

#include <string>

namespace EfiLoader {

// What the loader finds out or does once and keeps for the rest of its run.
struct RunState {
  std::u16string self_path;
  std::u16string device_text;
  bool keyboard_was_reset = false;
};
inline RunState run_state;

}  // namespace EfiLoader
