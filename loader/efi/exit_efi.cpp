#include "loader/efi/exit_efi.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>
#include <optional>

#include "core/common/file_errors.h"
#include "loader/efi/errors.h"
#include "loader/efi/firmware.h"
#include "loader/efi/page_memory.h"
#include "platform/system.h"

namespace EfiLoader {
namespace {

constexpr uint32_t kHighestAddress = 0x80000000;
constexpr uint32_t kKernelHalf = 0xC0000000;  // where a 32-bit kernel's own addresses begin

constexpr int kMaxTries = 16;         // to get the memory map
constexpr int kMaxExits = 3;          // refused because the map had changed
constexpr uint32_t kNewRegions = 32;  // room for what allocating the buffers adds to the map

constexpr uint32_t kTableLength = std::size(BootParameters{}.e820_table);

constexpr Common::ErrorLocation AtExit(uint32_t line) {
  return kMemorySource.Stored(line, "ExitEFI");
}

// The firmware's memory map, whose entries may be longer than we know them.
struct MemoryMap {
  uint32_t Length() const { return size / stride; }
  efi::MemoryDescriptor Get(uint32_t index) const {
    efi::MemoryDescriptor region;
    memcpy(&region, memory.Data() + index * stride, sizeof(region));
    return region;
  }
  void Put(uint32_t index, const efi::MemoryDescriptor& region) {
    memcpy(memory.Data() + index * stride, &region, sizeof(region));
  }

  PageAlignedMemory memory;
  efi::Uintn size = 0;
  efi::Uintn stride = 0;
  uint32_t version = 0;
};

bool IsFreeAbove4GiB(const efi::MemoryDescriptor& region) {
  return region.Type == efi::kConventionalMemory && region.PhysicalStart >> 32 != 0;
}

bool HasFreeMemoryAbove4GiB(const MemoryMap& map) {
  for (uint32_t i = 0; i < map.Length(); i++) {
    if (IsFreeAbove4GiB(map.Get(i))) return true;
  }
  return false;
}

// Tells the kernel to call no runtime services, unless it goes before the firmware is left.
class RuntimeServicesBan {
 public:
  RuntimeServicesBan() {
    const auto at = AtExit(110);
    void* memory = nullptr;
    const efi::Status status = Platform::boot_services->AllocatePool(
        efi::kAcpiReclaimMemory, sizeof(efi::RuntimeProperties), &memory);
    CheckObject(status, memory, at, Common::kNotEnoughMemory);
    table_.reset(new (memory) efi::RuntimeProperties{1, sizeof(efi::RuntimeProperties), 0});
    CheckStatus(Install(table_.get()), at, Common::kNotEnoughMemory);
  }
  RuntimeServicesBan(const RuntimeServicesBan&) = delete;
  ~RuntimeServicesBan() {
    if (table_) Install(nullptr);
  }
  void Release() { table_.release(); }

 private:
  static efi::Status Install(efi::RuntimeProperties* table) {
    return Platform::boot_services->InstallConfigurationTable(&efi::kRuntimePropertiesGuid, table);
  }

  PoolPointer<efi::RuntimeProperties> table_;
};

// Gets the memory map and ends the boot services with it. `extension` becomes large enough for the
// entries that don't fit into the boot parameters.
//
// A 64-bit kernel hands this firmware only the low halves of its arguments' addresses. Where they
// may lie above 4 GiB, its first call that writes or reads a variable would be its last.
void LeaveBootServices(MemoryMap& map, PageAlignedMemory& extension, bool is_64_bit_kernel) {
  std::optional<RuntimeServicesBan> ban;
  int exits = 0;
  // An allocation changes the map, so each one is followed by a new try.
  for (int tries = 0; tries < kMaxTries; tries++) {
    efi::Uintn key = 0;
    map.size = map.memory.GetSize();
    const efi::Status status = Platform::boot_services->GetMemoryMap(
        &map.size, reinterpret_cast<efi::MemoryDescriptor*>(map.memory.Data()), &key, &map.stride,
        &map.version);
    if (status == efi::kBufferTooSmall) {
      Require(map.size > map.memory.GetSize(), AtExit(120), kRuntimeError);
      const uint64_t room = kNewRegions * sizeof(efi::MemoryDescriptor);
      map.memory = PageAlignedMemory(map.size + room, kHighestAddress);
      continue;
    }
    Require(!efi::IsError(status), AtExit(130), Common::kNotEnoughMemory);
    Require(map.stride >= sizeof(efi::MemoryDescriptor), AtExit(140), kRuntimeError);

    const auto extension_size = [](uint64_t regions) {
      return sizeof(SetupData) + (regions - kTableLength) * sizeof(E820Entry);
    };
    const uint64_t regions = map.Length();
    if (regions > kTableLength && extension.GetSize() < extension_size(regions)) {
      extension = PageAlignedMemory(extension_size(regions + kNewRegions), kHighestAddress);
      continue;
    }
    if (is_64_bit_kernel && !ban && HasFreeMemoryAbove4GiB(map)) {
      ban.emplace();
      continue;
    }
    if (!efi::IsError(Platform::boot_services->ExitBootServices(Platform::image_handle, key))) {
      if (ban) ban->Release();
      return;
    }
    if (++exits == kMaxExits) break;
  }
  throw Common::Error(AtExit(150), kRuntimeError);
}

E820Type GetE820Type(const efi::MemoryDescriptor& region) {
  switch (region.Type) {
    case efi::kLoaderCode:
    case efi::kLoaderData:
    case efi::kBootServicesCode:
    case efi::kBootServicesData:
    case efi::kConventionalMemory:
      return region.Attribute & efi::kMemoryWb ? kE820Ram : kE820Reserved;
    case efi::kUnusableMemory:
      return kE820Unusable;
    case efi::kAcpiReclaimMemory:
      return kE820Acpi;
    case efi::kAcpiMemoryNvs:
      return kE820Nvs;
    default:
      return kE820Reserved;
  }
}

void FillE820Table(BootParameters& parameters, const MemoryMap& map,
                   const PageAlignedMemory& extension) {
  const auto slot = [&](uint32_t index) {
    if (index < kTableLength) return &parameters.e820_table[index];
    unsigned char* const more = extension.Data() + sizeof(SetupData);
    return reinterpret_cast<E820Entry*>(more) + (index - kTableLength);
  };
  E820Entry* last = nullptr;
  uint32_t count = 0;
  for (uint32_t i = 0; i < map.Length(); i++) {
    const efi::MemoryDescriptor region = map.Get(i);
    const E820Type type = GetE820Type(region);
    const uint64_t size = region.NumberOfPages * efi::kPageSize;
    if (last && last->type == type && last->addr + last->size == region.PhysicalStart) {
      last->size += size;
    } else {
      last = slot(count++);
      *last = {region.PhysicalStart, size, type};
    }
  }
  parameters.e820_entries = uint8_t(std::min(count, kTableLength));
  if (count > kTableLength) {
    const uint32_t length = (count - kTableLength) * sizeof(E820Entry);
    *reinterpret_cast<SetupData*>(extension.Data()) = {0, kSetupE820Ext, length};
    parameters.setup_data = extension.Address();
  }
}

// A 64-bit kernel moves itself to a random place in the memory that the firmware's map calls free.
// Above 4 GiB it would crash in its first call of this firmware, which returns to 32-bit addresses.
// So the map says that we use what lies there; the kernel gets it all the same, by its E820 table.
void KeepKernelBelow4GiB(MemoryMap& map) {
  for (uint32_t i = 0; i < map.Length(); i++) {
    efi::MemoryDescriptor region = map.Get(i);
    if (!IsFreeAbove4GiB(region)) continue;
    region.Type = efi::kLoaderData;
    map.Put(i, region);
  }
}

// Leaves only the runtime services' regions in the map and gives them addresses outside the
// kernel's half. Regions that lie outside it already stay where they are.
void MapRuntimeServices(MemoryMap& map) {
  uint32_t count = 0;
  for (uint32_t i = 0; i < map.Length(); i++) {
    efi::MemoryDescriptor region = map.Get(i);
    if (!(region.Attribute & efi::kMemoryRuntime)) continue;
    region.VirtualStart = region.PhysicalStart;
    map.Put(count++, region);
  }
  map.size = count * map.stride;

  uint64_t base = kKernelHalf;
  while (count-- > 0) {
    efi::MemoryDescriptor region = map.Get(count);
    const uint64_t offset = region.PhysicalStart % efi::kPageSize;
    base -= (region.NumberOfPages + (offset ? 1 : 0)) * efi::kPageSize;
    if (base + offset >= region.PhysicalStart) break;
    region.VirtualStart = base + offset;
    map.Put(count, region);
  }
  Platform::runtime_services->SetVirtualAddressMap(
      map.size, map.stride, map.version,
      reinterpret_cast<efi::MemoryDescriptor*>(map.memory.Data()));
}

}  // namespace

void ExitEFI(BootParameters& parameters, bool map_runtime_services) {
  MemoryMap map;
  PageAlignedMemory extension;
  LeaveBootServices(map, extension, Is64BitKernel(parameters));

  FillE820Table(parameters, map, extension);
  KeepKernelBelow4GiB(map);
  if (map_runtime_services) MapRuntimeServices(map);
  parameters.efi_info.efi_memdesc_size = map.stride;
  parameters.efi_info.efi_memdesc_version = map.version;
  parameters.efi_info.efi_memmap = map.memory.Address();
  parameters.efi_info.efi_memmap_size = map.size;

  map.memory.Release();
  extension.Release();
}

}  // namespace EfiLoader
