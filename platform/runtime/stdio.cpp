// The functions that the compiler's headers turn printf and its kin into, and the console behind
// the standard files.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/runtime/console.h"
#include "platform/runtime/runtime.h"
#include "platform/system.h"

namespace Platform {
namespace {

efi::SimpleTextOutput* error_device;

// The standard files, known by their addresses alone.
FILE files[3];

Console Open(FILE* file) {
  if (file == &files[1]) return Console(system_table->ConOut);
  if (file == &files[2]) return Console(error_device);
  Stop("Only the console can be written to");
}

class Buffer : public TextOutput {
 public:
  Buffer(char* text, size_t capacity) : text_(text), capacity_(capacity) {}

  void Put(char16_t unit) override {
    if (length_ + 1 < capacity_) text_[length_] = unit < 0x100 ? char(unit) : '?';
    length_++;
  }

  int Finish() {
    if (capacity_ > 0) text_[std::min(length_, capacity_ - 1)] = 0;
    return int(length_);
  }

 private:
  char* text_;
  size_t capacity_;
  size_t length_ = 0;
};

}  // namespace

void StartErrorOutput() {
  const char* const wish = getenv("USE_STDERR_DEV");
  error_device = wish && !strcmp(wish, "Y") ? system_table->StdErr : system_table->ConOut;
}

}  // namespace Platform

extern "C" {

FILE* __acrt_iob_func(unsigned index) {
  return &Platform::files[index];
}

int __mingw_vsnprintf(char* text, size_t capacity, const char* format, va_list arguments) {
  Platform::Buffer buffer(text, capacity);
  Platform::Format(buffer, format, arguments);
  return buffer.Finish();
}

int __mingw_vsprintf(char* text, const char* format, va_list arguments) {
  return __mingw_vsnprintf(text, SIZE_MAX, format, arguments);
}

int __mingw_vfprintf(FILE* file, const char* format, va_list arguments) {
  Platform::Console console = Platform::Open(file);
  Platform::Format(console, format, arguments);
  return console.Count();
}

size_t fwrite(const void* data, size_t size, size_t count, FILE* file) {
  Platform::Console console = Platform::Open(file);
  for (size_t i = 0; i < size * count; i++) console.Put(static_cast<const uint8_t*>(data)[i]);
  return count;
}

int fputs(const char* text, FILE* file) {
  return int(fwrite(text, 1, strlen(text), file));
}

int fputc(int character, FILE* file) {
  const char text = char(character);
  fwrite(&text, 1, 1, file);
  return character;
}

}  // extern "C"
