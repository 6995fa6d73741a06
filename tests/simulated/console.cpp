/*
 * Plays the keyboard and the text screen behind the firmware's console protocols. Keys wait in a
 * queue with the time of each, and the shared clock decides which have been pressed; the keyboard
 * only reads that clock. Output goes two ways: into a running UTF-8 text, and character by
 * character into a grid of rows with a cursor that wraps and scrolls.
 */
#include "tests/simulated/console.h"

#include <algorithm>

#include "core/common/text.h"

namespace Simulated {

Keyboard::Keyboard(const Clock& clock) : efi::SimpleTextInput{}, clock_(clock) {
  WaitForKey = this;
  Reset = [](efi::SimpleTextInput* self, efi::Boolean) {
    auto& keyboard = *static_cast<Keyboard*>(self);
    while (keyboard.NextKeyAt() <= keyboard.clock_.now) keyboard.strokes_.pop_front();
    return efi::kSuccess;
  };
  ReadKeyStroke = [](efi::SimpleTextInput* self, efi::InputKey* key) {
    auto& keyboard = *static_cast<Keyboard*>(self);
    if (keyboard.NextKeyAt() > keyboard.clock_.now) return efi::kNotReady;
    *key = keyboard.strokes_.front().key;
    keyboard.strokes_.pop_front();
    return efi::kSuccess;
  };
}

void Keyboard::Press(efi::InputKey key, uint32_t after_ms) {
  // A key follows the last one queued, or the present if that is later: at time 0, delays of 3000
  // and 100 ms give 3000 and 3100.
  last_ = std::max(last_, clock_.now) + after_ms * Clock::kMillisecond;
  strokes_.push_back({key, last_});
}

void Keyboard::Type(std::u16string_view text, uint32_t after_ms) {
  for (const char16_t unit : text) Press({0, unit}, after_ms);
}

uint64_t Keyboard::NextKeyAt() const {
  // With no key left this is later than the clock's time, so the comparison in Reset and
  // ReadKeyStroke also keeps them from touching an empty queue.
  return strokes_.empty() ? ~uint64_t{0} : strokes_.front().at;
}

Screen::Screen(efi::Uintn columns, efi::Uintn rows)
    : efi::SimpleTextOutput{}, columns_(columns), rows_(rows, std::u16string(columns, u' ')) {
  Mode = &mode;
  OutputString = [](efi::SimpleTextOutput* self, const char16_t* output) {
    auto& screen = *static_cast<Screen*>(self);
    std::string utf8;
    Common::Utf16ToUtf8(utf8, output);
    std::erase(utf8, '\r');
    screen.text += utf8;
    for (; *output; ++output) screen.Put(*output);
    return efi::kSuccess;
  };
  QueryMode = [](efi::SimpleTextOutput* self, efi::Uintn number, efi::Uintn* columns,
                 efi::Uintn* rows) {
    auto& screen = *static_cast<Screen*>(self);
    if (number != 0) return efi::kUnsupported;
    *columns = screen.columns_;
    *rows = efi::Uintn(screen.rows_.size());
    return efi::kSuccess;
  };
  SetCursorPosition = [](efi::SimpleTextOutput* self, efi::Uintn column, efi::Uintn row) {
    auto& screen = *static_cast<Screen*>(self);
    if (column >= screen.columns_ || row >= screen.rows_.size()) return efi::kUnsupported;
    screen.mode.CursorColumn = int32_t(column);
    screen.mode.CursorRow = int32_t(row);
    return efi::kSuccess;
  };
  EnableCursor = [](efi::SimpleTextOutput* self, efi::Boolean visible) {
    static_cast<Screen*>(self)->mode.CursorVisible = visible;
    return efi::kSuccess;
  };
}

std::u16string Screen::Row(size_t row) const {
  // For a blank row the search returns npos, and adding 1 makes it 0, so the result is empty.
  return rows_.at(row).substr(0, rows_[row].find_last_not_of(u' ') + 1);
}

void Screen::Put(char16_t unit) {
  if (unit == u'\r') {
    mode.CursorColumn = 0;
  } else if (unit == u'\b') {
    mode.CursorColumn = std::max(0, mode.CursorColumn - 1);
  } else if (unit != u'\n') {
    rows_[mode.CursorRow][mode.CursorColumn++] = unit;
  }
  // A line feed always goes down a row and keeps the column. Another character does so only when
  // it filled the row, as the 80th of 80 does.
  if (unit != u'\n' && mode.CursorColumn < int32_t(columns_)) return;
  if (unit != u'\n') mode.CursorColumn = 0;  // the line is full
  if (++mode.CursorRow == int32_t(rows_.size())) {
    --mode.CursorRow;
    rows_.erase(rows_.begin());
    rows_.emplace_back(columns_, u' ');
  }
}

}  // namespace Simulated
