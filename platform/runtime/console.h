#pragma once

#include <cstddef>

#include "platform/runtime/format.h"
#include "platform/uefi/uefi.h"

namespace Platform {

// Text on its way to one of the firmware's text devices, handed over in pieces.
class Console : public TextOutput {
 public:
  explicit Console(efi::SimpleTextOutput* device) : device_(device) {}
  ~Console() { Flush(); }

  void Put(char16_t unit) override;
  int Count() const { return count_; }

 private:
  void Append(char16_t unit);
  void Flush();

  efi::SimpleTextOutput* device_;
  char16_t text_[128];
  size_t length_ = 0;
  int count_ = 0;
};

}  // namespace Platform
