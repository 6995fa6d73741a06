#include "core/bootvars/errors.h"

#include "core/common/message.h"
#include "platform/uefi/status.h"

namespace Uefi {
namespace {

constexpr Common::StoredSource kHere = kVariableSource;

}  // namespace

Common::Error CreateNotFoundError(const Common::ErrorLocation& at, const std::u16string& name) {
  Common::FormatMessage message(kNotFound.message);
  message.Arg(name);
  return Common::Error(at, kNotFound.code, message.c_str());
}

Common::Error GetUefiErrorFromEfiStatus(efi::Status status, const std::u16string& variable_name) {
  if (status == efi::kOutOfResources) return Common::Error(kHere.Stored(32), kOutOfResources);
  if (status == efi::kNotFound) return CreateNotFoundError(kHere.Stored(36), variable_name);
  return Common::Error(kHere.Stored(40), kFirmwareFailed);
}

}  // namespace Uefi
