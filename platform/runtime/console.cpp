#include "platform/runtime/console.h"

#include <iterator>

#include "platform/system.h"

namespace Platform {

void Console::Put(char16_t unit) {
  if (unit == 0) return;  // the character of a named key, which shows nothing
  if (unit == u'\n') Append(u'\r');
  Append(unit);
  count_++;
}

void Console::Append(char16_t unit) {
  text_[length_++] = unit;
  if (length_ == std::size(text_) - 1) Flush();
}

void Console::Flush() {
  text_[length_] = 0;
  if (length_ > 0) device_->OutputString(device_, text_);
  length_ = 0;
}

void Print(const char16_t* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Console console(system_table->ConOut);
  Format(console, format, arguments);
  va_end(arguments);
}

}  // namespace Platform
