#pragma once

#include <deque>
#include <string>
#include <vector>

#include "platform/uefi/uefi.h"

namespace Simulated {

// Time passes only when the program waits. In the firmware's units of 100 ns.
struct Clock {
  static constexpr uint64_t kMillisecond = 10'000;

  uint64_t Milliseconds() const { return now / kMillisecond; }

  uint64_t now = 0;
};

// A person at the keyboard, who presses the given keys at their times.
class Keyboard : public efi::SimpleTextInput {
 public:
  explicit Keyboard(const Clock& clock);

  // Each key comes some time after the one before it, the first some time after the start.
  void Press(efi::InputKey key, uint32_t after_ms = 100);
  void Type(std::u16string_view text, uint32_t after_ms = 100);

  // When the next key is or was pressed; the largest number when no more will come.
  uint64_t NextKeyAt() const;

 private:
  struct Stroke {
    efi::InputKey key;
    uint64_t at;
  };

  const Clock& clock_;
  std::deque<Stroke> strokes_;
  uint64_t last_ = 0;
};

// A text screen.
class Screen : public efi::SimpleTextOutput {
 public:
  explicit Screen(efi::Uintn columns = 80, efi::Uintn rows = 25);
  Screen(const Screen&) = delete;

  // Everything that was ever written, in UTF-8 with plain line ends.
  std::string text;

  // What stands there now, without the blanks at the end.
  std::u16string Row(size_t row) const;

  efi::SimpleTextOutputMode mode{1, 0, 7, 0, 0, 1};

 private:
  void Put(char16_t unit);

  efi::Uintn columns_;
  std::vector<std::u16string> rows_;
};

}  // namespace Simulated
