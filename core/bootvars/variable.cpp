#include "core/bootvars/variable.h"

#include "platform/system.h"

namespace Uefi {
namespace {

constexpr Common::StoredSource kHere = kVariableSource;

}  // namespace

Common::Error Variable::Load() {
  if (valid_) return Common::NoError;
  Bytes buffer(1024);
  uint32_t attributes = 0;
  auto size = efi::Uintn(buffer.size());
  const auto get = [&] {
    return Platform::runtime_services->GetVariable(name_.c_str(), &efi::kGlobalVariableGuid,
                                                   &attributes, &size, buffer.data());
  };
  efi::Status status = get();
  while (status == efi::kBufferTooSmall && size > buffer.size()) {
    buffer.resize(size);
    status = get();
  }
  if (status != efi::kSuccess) return GetUefiErrorFromEfiStatus(status, name_);
  buffer.resize(size);
  value_ = std::move(buffer);
  if (attributes != 0) attributes_ = attributes;  // writing without any would delete the variable
  valid_ = true;
  return Common::NoError;
}

Common::Error Variable::Write(const Bytes& value) {
  value_ = value;
  valid_ = true;
  return Save();
}

Common::Error Variable::Save() {
  if (!valid_) return Common::Error(kHere.Stored(107), kInvalidVariable);
  // A deletion that names attributes is refused unless they are the variable's own.
  const efi::Status status = Platform::runtime_services->SetVariable(
      name_.c_str(), &efi::kGlobalVariableGuid, value_.empty() ? 0 : attributes_,
      efi::Uintn(value_.size()), value_.data());
  valid_ = status == efi::kSuccess && !value_.empty();
  return status == efi::kSuccess ? Common::NoError : GetUefiErrorFromEfiStatus(status, name_);
}

}  // namespace Uefi
