// Numbers in text, sorting and the environment, as the C library has them.
#include <errno.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <charconv>
#include <iterator>
#include <limits>
#include <string>
#include <type_traits>

#include "platform/system.h"

namespace {

template <typename Number>
Number Parse(const char* text, char** end, int base) {
  const char* at = text + strspn(text, " \t\n\v\f\r");
  const bool negative = *at == '-';
  if (*at == '-' || *at == '+') at++;
  using Magnitude = std::make_unsigned_t<Number>;
  Magnitude magnitude = 0;
  if ((base == 0 || base == 16) && at[0] == '0' && (at[1] == 'x' || at[1] == 'X') &&
      std::from_chars(at + 2, at + 3, magnitude, 16).ec == std::errc()) {
    at += 2;
    base = 16;
  } else if (base == 0) {
    base = *at == '0' ? 8 : 10;
  }

  const auto [behind, error] = std::from_chars(at, at + strlen(at), magnitude, base);
  if (end) *end = const_cast<char*>(error == std::errc::invalid_argument ? text : behind);
  using Limits = std::numeric_limits<Number>;
  const bool below_zero = negative && std::is_signed_v<Number>;
  if (error == std::errc::result_out_of_range ||
      magnitude > Magnitude(Limits::max()) + below_zero) {
    errno = ERANGE;
    return below_zero ? Limits::min() : Limits::max();
  }
  return Number(negative ? -magnitude : magnitude);
}

}  // namespace

extern "C" {

long strtol(const char* text, char** end, int base) {
  return Parse<long>(text, end, base);
}

unsigned long strtoul(const char* text, char** end, int base) {
  return Parse<unsigned long>(text, end, base);
}

long long strtoll(const char* text, char** end, int base) {
  return Parse<long long>(text, end, base);
}

unsigned long long strtoull(const char* text, char** end, int base) {
  return Parse<unsigned long long>(text, end, base);
}

int atoi(const char* text) {
  return int(strtol(text, nullptr, 10));
}

// A heap sort: it needs neither a deep stack nor memory.
void qsort(void* base, size_t count, size_t size, int (*compare)(const void*, const void*)) {
  const auto at = [&](size_t i) { return static_cast<char*>(base) + i * size; };
  const auto swap = [&](size_t a, size_t b) { std::swap_ranges(at(a), at(a) + size, at(b)); };
  size_t sorted_from = count;
  size_t unordered = count / 2;
  while (sorted_from > 1) {
    if (unordered > 0) {
      unordered--;
    } else {
      swap(0, --sorted_from);
    }
    for (size_t parent = unordered, child; (child = 2 * parent + 1) < sorted_from; parent = child) {
      if (child + 1 < sorted_from && compare(at(child), at(child + 1)) < 0) child++;
      if (compare(at(parent), at(child)) >= 0) break;
      swap(parent, child);
    }
  }
}

// The environment is the UEFI shell's: variables of the firmware's under a vendor of their own.
// Each call overwrites the text that the last one gave, as C allows.
char* getenv(const char* name) {
  static char text[128];
  const std::u16string wide_name(name, name + strlen(name));
  char16_t value[std::size(text)] = {};  // the shell leaves out the terminator
  efi::Uintn size = sizeof value - sizeof value[0];
  if (Platform::runtime_services->GetVariable(wide_name.c_str(), &efi::kShellVariableGuid, nullptr,
                                              &size, value) != efi::kSuccess)
    return nullptr;
  for (size_t i = 0; i < std::size(text); i++) text[i] = char(value[i]);
  return text;
}

}  // extern "C"
