#include "loader/efi/command_line_editor.h"

#include <algorithm>

#include "core/common/error.h"
#include "core/common/text.h"
#include "platform/system.h"

namespace EfiLoader {
namespace {

constexpr efi::Uintn kMaxColumns = 255;

// Shows a longer text through one row of the screen. The last column stays free for the cursor,
// since a character there would scroll the screen.
class LineEditor {
 public:
  LineEditor(efi::SimpleTextOutput* output, efi::Uintn columns, std::u16string text)
      : output_(output), width_(columns - 1), row_(output->Mode->CursorRow), text_(text) {
    GoToEnd();
  }

  const std::u16string& Text() const { return text_; }

  void GoToEnd() {
    cursor_ = text_.size();
    first_ = cursor_ - std::min(cursor_, width_);
  }

  // Takes a key that doesn't end the editing.
  void Edit(const efi::InputKey& key) {
    switch (key.ScanCode) {
      case 0:
        break;
      case efi::kScanRight:
        cursor_ = std::min(cursor_ + 1, text_.size());
        return;
      case efi::kScanLeft:
        if (cursor_ > 0) cursor_--;
        return;
      case efi::kScanHome:
        cursor_ = 0;
        return;
      case efi::kScanEnd:
        GoToEnd();
        return;
      case efi::kScanDelete:
        if (cursor_ < text_.size()) text_.erase(cursor_, 1);
        return;
      default:
        return;
    }
    switch (key.UnicodeChar) {
      case 0:
      case u'\t':
      case u'\n':
        return;
      case u'\b':
        if (cursor_ > 0) text_.erase(--cursor_, 1);
        return;
      default:
        text_.insert(cursor_++, 1, key.UnicodeChar);
    }
  }

  void Draw() {
    first_ = std::min(first_, cursor_);
    if (cursor_ - first_ > width_) first_ = cursor_ - width_;
    std::u16string line = text_.substr(first_, width_);
    line.resize(width_, u' ');
    output_->SetCursorPosition(output_, 0, row_);
    output_->OutputString(output_, line.c_str());
    output_->SetCursorPosition(output_, efi::Uintn(cursor_ - first_), row_);
  }

 private:
  efi::SimpleTextOutput* output_;
  size_t width_;
  efi::Uintn row_;
  std::u16string text_;
  size_t cursor_;  // stands before this character
  size_t first_;   // that is visible
};

bool ReadKey(efi::SimpleTextInput* input, efi::InputKey& key) {
  for (;;) {
    efi::Uintn index = 0;
    if (efi::IsError(Platform::boot_services->WaitForEvent(1, &input->WaitForKey, &index)))
      return false;
    const efi::Status status = input->ReadKeyStroke(input, &key);
    // The event also comes for a key that makes no key stroke, such as Shift.
    if (status != efi::kNotReady) return !efi::IsError(status);
  }
}

}  // namespace

bool EditKernelCommandLine(std::string& command_line) {
  efi::SimpleTextInput* const input = Platform::system_table->ConIn;
  efi::SimpleTextOutput* const output = Platform::system_table->ConOut;
  if (!input || !output || !output->Mode) return false;
  efi::InputKey key{};
  if (efi::IsError(input->ReadKeyStroke(input, &key))) return false;
  if (key.UnicodeChar != u'e' && key.UnicodeChar != u'E') return false;
  input->Reset(input, false);
  Platform::Print(u"%s\n", Common::LocalizeMessage(
                               u"Press <Enter> to confirm changes, <Esc> - to keep unchanged"));

  efi::Uintn columns = 0, rows = 0;
  if (efi::IsError(output->QueryMode(output, output->Mode->Mode, &columns, &rows)) || columns < 2)
    return false;
  const bool cursor_was_visible = output->Mode->CursorVisible;
  output->EnableCursor(output, true);

  LineEditor editor(output, std::min(columns, kMaxColumns), WidenBytes(command_line));
  bool confirmed = false;
  for (;;) {
    editor.Draw();
    if (!ReadKey(input, key) || key.ScanCode == efi::kScanEsc) break;
    confirmed = key.UnicodeChar == u'\r';
    if (confirmed) break;
    editor.Edit(key);
  }
  editor.GoToEnd();
  editor.Draw();
  Platform::Print(u"\n");
  if (!cursor_was_visible) output->EnableCursor(output, false);
  if (confirmed) command_line = WideToNarrow(editor.Text());
  return confirmed;
}

}  // namespace EfiLoader
