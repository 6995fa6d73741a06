#pragma once

#include <cstdarg>

namespace Platform {

// Where formatted text goes, one character at a time.
class TextOutput {
 public:
  virtual void Put(char16_t unit) = 0;

 protected:
  ~TextOutput() = default;
};

// What printf makes of %d %i %u %x %X %p %c %s %f and %%, with the flags "-", "0", "+" and " ",
// width, precision and the sizes h, l, ll, j, t and z. %s takes text of the format's own kind, %hs
// 8-bit and %ls 16-bit text. Any other conversion stops the program.
void Format(TextOutput& output, const char* format, va_list arguments);
void Format(TextOutput& output, const char16_t* format, va_list arguments);

}  // namespace Platform
