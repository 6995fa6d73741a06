/*
 * Keeps the variables in a vector and answers with status codes, as UEFI's variable services do.
 * Get, GetNextName and Set look variables up through Find. Sizes needed go back through the
 * caller's pointers, also when the room was too small.
 */
#include "tests/simulated/variables.h"

#include <algorithm>
#include <cstring>

namespace Simulated {

// The pointer goes into the vector, so it holds only until a variable is added or erased.
Variable* Variables::Find(std::u16string_view name, const efi::Guid& vendor) {
  const auto found = std::find_if(all.begin(), all.end(), [&](const Variable& variable) {
    return variable.name == name && variable.vendor == vendor;
  });
  return found == all.end() ? nullptr : &*found;
}

efi::Status Variables::Get(const char16_t* name, const efi::Guid* vendor, uint32_t* attributes,
                           efi::Uintn* data_size, void* data) {
  const Variable* const variable = Find(name, *vendor);
  if (!variable) return efi::kNotFound;
  // Kept because *data_size is overwritten next. A caller who only asks for the size may pass no
  // room and null data.
  const efi::Uintn room = *data_size;
  *data_size = efi::Uintn(variable->value.size());
  if (attributes) *attributes = variable->attributes;
  if (room < *data_size) return efi::kBufferTooSmall;
  if (!data) return efi::kInvalidParameter;
  std::memcpy(data, variable->value.data(), variable->value.size());
  return efi::kSuccess;
}

efi::Status Variables::GetNextName(efi::Uintn* name_size, char16_t* name, efi::Guid* vendor) {
  const Variable* next = all.data();
  // An empty name starts the enumeration; otherwise name and vendor must be those of a variable
  // still in the store.
  if (*name) {
    next = Find(name, *vendor);
    if (!next) return efi::kInvalidParameter;
    ++next;
  }
  if (next == all.data() + all.size()) return efi::kNotFound;
  // Sizes are in bytes and include the terminator: a name of 4 characters takes 10.
  const efi::Uintn room = *name_size;
  *name_size = efi::Uintn((next->name.size() + 1) * sizeof(char16_t));
  if (room < *name_size) return efi::kBufferTooSmall;
  std::memcpy(name, next->name.c_str(), *name_size);
  *vendor = next->vendor;
  return efi::kSuccess;
}

efi::Status Variables::Set(const char16_t* name, const efi::Guid* vendor, uint32_t attributes,
                           efi::Uintn data_size, const void* data) {
  if (!*name || (attributes && !(attributes & efi::kVariableBootserviceAccess))) {
    return efi::kInvalidParameter;
  }
  Variable* const variable = Find(name, *vendor);
  // Not even a deletion may name other attributes than the variable has, except none at all.
  if (variable && attributes && attributes != variable->attributes) return efi::kInvalidParameter;
  // Either one alone means deletion, and there must be something to delete.
  if (data_size == 0 || attributes == 0) {
    if (!variable) return efi::kNotFound;
    all.erase(all.begin() + (variable - all.data()));
    return efi::kSuccess;
  }
  std::string value(static_cast<const char*>(data), data_size);
  if (variable) {
    variable->value = std::move(value);
  } else {
    all.push_back({name, *vendor, attributes, std::move(value)});
  }
  return efi::kSuccess;
}

}  // namespace Simulated
