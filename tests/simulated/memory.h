#pragma once

#include <map>
#include <vector>

#include "platform/uefi/uefi.h"

namespace Simulated {

// The firmware's memory services. Pages are real memory at addresses that fit into 32 bits, full of
// rubbish at first, with a page behind them that nothing may touch.
class Memory {
 public:
  Memory();
  ~Memory();  // takes back what was never freed
  Memory(const Memory&) = delete;

  efi::Status AllocatePages(efi::AllocateType type, efi::MemoryType memory_type, efi::Uintn pages,
                            efi::PhysicalAddress* memory);
  efi::Status FreePages(efi::PhysicalAddress memory, efi::Uintn pages);
  efi::Status AllocatePool(efi::MemoryType type, efi::Uintn size, void** buffer);
  efi::Status FreePool(void* buffer);
  efi::Status GetMemoryMap(efi::Uintn* map_size, efi::MemoryDescriptor* map, efi::Uintn* map_key,
                           efi::Uintn* descriptor_size, uint32_t* descriptor_version);

  size_t PagesInUse() const;

  // What GetMemoryMap answers: a fixed map, whatever is allocated, with the stride of real
  // firmware.
  std::vector<efi::MemoryDescriptor> map;
  efi::Uintn descriptor_size = sizeof(efi::MemoryDescriptor) + 8;
  efi::Uintn map_key = 1;  // changes with every allocation, as on real firmware

 private:
  std::map<efi::PhysicalAddress, efi::Uintn> pages_;  // count by address
};

}  // namespace Simulated
