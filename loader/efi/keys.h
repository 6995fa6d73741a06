#pragma once

#include <cstdint>
#include <set>

#include "platform/uefi/uefi.h"

namespace EfiLoader {

// A key as one number: its character in the high half, its scan code in the low half.
constexpr uint32_t KeyCode(const efi::InputKey& key) {
  return uint32_t(key.UnicodeChar) << 16 | key.ScanCode;
}

// Waits for one of the keys, shows that it was accepted and returns its code. 0 when the time-out
// in milliseconds has passed or the firmware can't wait; a negative time-out never passes.
uint32_t WaitForAnyOfKeys(const std::set<uint32_t>& keys, int32_t timeout);

}  // namespace EfiLoader
