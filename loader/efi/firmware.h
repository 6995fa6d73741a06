#pragma once

#include <memory>

#include "core/common/error.h"
#include "platform/system.h"

// The loader calls the firmware through these: a failure is raised with the firmware's reason
// inside, and what the firmware hands out is given back.
namespace EfiLoader {

void CheckStatus(efi::Status status, const Common::ErrorLocation& at,
                 const Common::Failure& failure);

// Checks a call that hands out an object: a success without one is a failure too, without a reason.
void CheckObject(efi::Status status, const void* object, const Common::ErrorLocation& at,
                 const Common::Failure& failure);

template <typename Protocol>
Protocol* GetProtocol(efi::Handle handle, const efi::Guid& guid, const Common::ErrorLocation& at,
                      const Common::Failure& failure) {
  void* protocol = nullptr;
  const efi::Status status = Platform::boot_services->HandleProtocol(handle, &guid, &protocol);
  CheckObject(status, protocol, at, failure);
  return static_cast<Protocol*>(protocol);
}

struct PoolDeleter {
  void operator()(void* memory) const { Platform::boot_services->FreePool(memory); }
};
template <typename Type>
using PoolPointer = std::unique_ptr<Type, PoolDeleter>;

// Allocates memory of a size that comes from outside. What can't be had, 4 GiB and more included,
// is a failure.
std::unique_ptr<unsigned char[]> AllocateBuffer(uint64_t size, const Common::ErrorLocation& at,
                                                const Common::Failure& failure);

}  // namespace EfiLoader
