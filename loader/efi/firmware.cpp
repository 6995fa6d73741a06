#include "loader/efi/firmware.h"

#include <new>

#include "core/common/file_errors.h"
#include "core/fdisk/efi_status.h"

namespace EfiLoader {

void CheckStatus(efi::Status status, const Common::ErrorLocation& at,
                 const Common::Failure& failure) {
  if (efi::IsError(status)) throw Common::Error(at, failure, EfiStatus2FdiskError(status));
}

void CheckObject(efi::Status status, const void* object, const Common::ErrorLocation& at,
                 const Common::Failure& failure) {
  CheckStatus(status, at, failure);
  if (!object) throw Common::Error(at, failure);
}

std::unique_ptr<unsigned char[]> AllocateBuffer(uint64_t size, const Common::ErrorLocation& at,
                                                const Common::Failure& failure) {
  std::unique_ptr<unsigned char[]> memory;
  if (size <= UINT32_MAX) memory.reset(new (std::nothrow) unsigned char[size]);
  if (!memory) throw Common::Error(at, failure, Common::Error(at, Common::kNotEnoughMemory));
  return memory;
}

}  // namespace EfiLoader
