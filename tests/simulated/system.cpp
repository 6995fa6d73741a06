// What platform/runtime supplies on the firmware.
#include "platform/system.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>

#include "core/common/text.h"
#include "tests/simulated/firmware.h"

namespace {

// The firmware has no time zones, so that local time is UTC.
[[maybe_unused]] const int no_time_zone = setenv("TZ", "", 1);

}  // namespace

namespace Platform {

efi::Handle image_handle;
efi::SystemTable* system_table;
efi::BootServices* boot_services;
efi::RuntimeServices* runtime_services;

namespace {

template <typename Number>
void AppendNumber(std::u16string& out, const std::string& conversion, Number number) {
  char buffer[128];
  const int length = snprintf(buffer, sizeof(buffer), conversion.c_str(), number);
  out.append(buffer, buffer + length);
}

std::u16string Format(const char16_t* format, va_list arguments) {
  std::u16string out;
  while (*format) {
    if (*format != u'%') {
      out += *format++;
      continue;
    }
    std::string conversion;
    do {
      conversion += char(*format++);
    } while (std::u16string_view(u"-+ #.0123456789hlz").find(*format) != std::u16string_view::npos);
    const char type = char(*format++);
    conversion += type;
    const auto has = [&](const char* size) { return conversion.find(size) != std::string::npos; };
    if (conversion == "%%") {
      out += u'%';
    } else if (conversion == "%c") {
      out += char16_t(va_arg(arguments, int));
    } else if (conversion == "%s") {
      out += va_arg(arguments, const char16_t*);
    } else if (conversion == "%hs") {
      const std::string_view text = va_arg(arguments, const char*);
      out.append(text.begin(), text.end());
    } else if (std::string_view("diuxX").find(type) == std::string_view::npos) {
      throw std::logic_error("Print doesn't know " + conversion);
    } else if (has("ll")) {
      AppendNumber(out, conversion, va_arg(arguments, unsigned long long));
    } else if (has("l") || has("z")) {
      AppendNumber(out, conversion, va_arg(arguments, unsigned long));
    } else {
      AppendNumber(out, conversion, va_arg(arguments, unsigned int));
    }
  }
  return out;
}

}  // namespace

void Print(const char16_t* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::u16string text = Format(format, arguments);
  va_end(arguments);
  std::u16string output;
  for (const char16_t unit : text) {
    if (unit == u'\n') output += u'\r';
    if (unit) output += unit;  // the character of a named key is 0 and shows nothing
  }
  system_table->ConOut->OutputString(system_table->ConOut, output.c_str());
}

void Sleep(uint32_t seconds) {
  boot_services->Stall(seconds * 1'000'000);
}

void EnterKernel(uint32_t entry, uint32_t boot_parameters) {
  throw Simulated::KernelEntry{entry, boot_parameters};
}

}  // namespace Platform
