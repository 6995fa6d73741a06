// The environment is the UEFI shell's: variables of the firmware's under a vendor of their own.
#include <cstdlib>
#include <string>

#include "platform/system.h"

// Each call overwrites the text that the last one gave, as C allows.
extern "C" char* getenv(const char* name) {
  static char text[128];
  const std::u16string wide_name(name, name + std::char_traits<char>::length(name));
  char16_t value[std::size(text)] = {};
  efi::Uintn size = sizeof value - sizeof value[0];
  if (Platform::runtime_services->GetVariable(wide_name.c_str(), &efi::kShellVariableGuid, nullptr,
                                              &size, value) != efi::kSuccess)
    return nullptr;
  for (size_t i = 0; i < std::size(text); i++) text[i] = char(value[i]);
  return text;
}
