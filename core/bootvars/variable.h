#pragma once

#include <string>

#include "core/bootvars/bytes.h"
#include "core/bootvars/errors.h"
#include "platform/uefi/uefi.h"

namespace Uefi {

// One of the boot manager's variables in the firmware. Its value is read once and kept; after a
// failed write or a deletion it isn't known any more, and the next `Load` asks the firmware again.
class Variable {
 public:
  explicit Variable(const std::u16string& name) : name_(name) {}

  const std::u16string& GetName() const { return name_; }
  const Bytes& GetValue() const { return value_; }  // after a successful Load

  Common::Error Load();
  Common::Error Write(const Bytes& value);  // an empty value deletes the variable
  Common::Error Delete() { return Write({}); }
  Common::Error Save();  // writes the value that was read

 private:
  const std::u16string name_;
  bool valid_ = false;
  Bytes value_;
  // These are the attributes that a new variable gets. One that has been read keeps its own.
  uint32_t attributes_ =
      efi::kVariableNonVolatile | efi::kVariableBootserviceAccess | efi::kVariableRuntimeAccess;
};

}  // namespace Uefi
