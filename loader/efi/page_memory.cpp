#include "loader/efi/page_memory.h"

#include "core/common/file_errors.h"
#include "loader/efi/errors.h"
#include "platform/system.h"

namespace EfiLoader {

PageAlignedMemory::PageAlignedMemory(uint64_t size, uint32_t highest) {
  const auto at = kMemorySource.Stored(52, "PageAlignedMemory");
  if (size > highest) throw Common::Error(at, Common::kNotEnoughMemory);
  const uint32_t pages = uint32_t((size + efi::kPageSize - 1) / efi::kPageSize);
  efi::PhysicalAddress address = highest;
  if (efi::IsError(Platform::boot_services->AllocatePages(efi::kAllocateMaxAddress,
                                                          efi::kLoaderData, pages, &address)))
    throw Common::Error(at, Common::kNotEnoughMemory);
  address_ = uint32_t(address);
  pages_ = pages;
  size_ = uint32_t(size);
}

PageAlignedMemory::~PageAlignedMemory() {
  if (address_) Platform::boot_services->FreePages(address_, pages_);
}

}  // namespace EfiLoader
