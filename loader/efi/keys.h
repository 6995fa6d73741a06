#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "platform/uefi/uefi.h"

namespace EfiLoader {

// Answers a key as one number: its character in the high half, its scan code in the low half.
constexpr uint32_t KeyCode(const efi::InputKey& key) {
  return uint32_t(key.UnicodeChar) << 16 | key.ScanCode;
}

// Answers the key that the configuration means by a text: a key's name ("F1", "Esc", "PgUp") or
// else the text's first character. Letter case counts behind the first letter of a name, and a
// longer text that begins with a name is that name. For an empty text the answer is 0.
uint32_t ParseKey(const std::u16string& text);

// Waits for one of the keys, shows that it was accepted and returns its code. Returns 0 when the
// time-out in milliseconds has passed or the firmware can't wait; a negative time-out never passes.
uint32_t WaitForAnyOfKeys(const std::set<uint32_t>& keys, int32_t timeout);

}  // namespace EfiLoader
