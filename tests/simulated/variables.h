#pragma once

#include <string>
#include <vector>

#include "platform/uefi/uefi.h"

namespace Simulated {

struct Variable {
  std::u16string name;
  efi::Guid vendor;
  uint32_t attributes;
  std::string value;
};

// The firmware's variable store.
class Variables {
 public:
  efi::Status Get(const char16_t* name, const efi::Guid* vendor, uint32_t* attributes,
                  efi::Uintn* data_size, void* data);
  efi::Status GetNextName(efi::Uintn* name_size, char16_t* name, efi::Guid* vendor);
  efi::Status Set(const char16_t* name, const efi::Guid* vendor, uint32_t attributes,
                  efi::Uintn data_size, const void* data);

  // Null when there is none. Without a vendor: one of the boot manager's.
  Variable* Find(std::u16string_view name, const efi::Guid& vendor = efi::kGlobalVariableGuid);

  // In the order in which they are enumerated. Tests may change them as they like.
  std::vector<Variable> all;
};

}  // namespace Simulated
