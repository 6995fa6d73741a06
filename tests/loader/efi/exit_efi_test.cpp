#include "loader/efi/exit_efi.h"

#include <cstring>

#include "tests/loader/efi/loader_machine.h"

namespace EfiLoader {
namespace {

constexpr uint64_t kPage = efi::kPageSize;

template <typename Type>
Type& At(uint64_t address) {
  return *reinterpret_cast<Type*>(uintptr_t(address));
}

struct Region {
  uint64_t addr, size;
  uint32_t type;
  bool operator==(const Region&) const = default;
};
void PrintTo(const Region& region, std::ostream* out) {
  *out << std::hex << region.addr << " + " << region.size << ": " << region.type;
}

class ExitEfi : public testing::Test {
 protected:
  // Once the firmware is left, its memory functions are gone for good.
  ExitEfi() {
    static efi::Status (*leave)(efi::Handle, efi::Uintn);
    leave = firmware.boot.ExitBootServices;
    firmware.boot.ExitBootServices = [](efi::Handle image, efi::Uintn key) {
      const efi::Status status = leave(image, key);
      if (!efi::IsError(status)) *Platform::boot_services = {};
      return status;
    };
  }

  // What the kernel knows of the memory.
  std::vector<Region> Exit(bool map_runtime_services = false) {
    ExitEFI(parameters, map_runtime_services);
    std::vector<Region> regions;
    const auto add = [&](const E820Entry* entries, size_t count) {
      for (size_t i = 0; i < count; i++)
        regions.push_back({entries[i].addr, entries[i].size, entries[i].type});
    };
    add(parameters.e820_table, parameters.e820_entries);
    if (parameters.setup_data) {
      const SetupData& record = At<SetupData>(parameters.setup_data);
      EXPECT_EQ(record.next, 0u);
      EXPECT_EQ(record.type, kSetupE820Ext);
      add(reinterpret_cast<const E820Entry*>(&record + 1), record.len / sizeof(E820Entry));
    }
    return regions;
  }

  // The firmware's map as the kernel gets it.
  std::vector<efi::MemoryDescriptor> Map() const {
    const EfiInfo& info = parameters.efi_info;
    std::vector<efi::MemoryDescriptor> map;
    for (uint32_t i = 0; i < info.efi_memmap_size; i += info.efi_memdesc_size)
      map.push_back(At<efi::MemoryDescriptor>(info.efi_memmap + i));
    return map;
  }

  // Regions that can't be joined.
  void FillMap(size_t count) {
    firmware.memory.map.clear();
    for (size_t i = 0; i < count; i++)
      firmware.memory.map.push_back({efi::kReservedMemoryType, i * 2 * kPage, 0, 1, 0});
  }

  Simulated::Firmware firmware;
  BootParameters parameters{};
};

TEST_F(ExitEfi, TranslatesTheMemoryMap) {
  firmware.memory.map = {
      {efi::kBootServicesCode, 0x1000, 0, 1, efi::kMemoryWb},
      {efi::kBootServicesData, 0x2000, 0, 2, efi::kMemoryWb},
      {efi::kConventionalMemory, 0x4000, 0, 1, efi::kMemoryWb},
      {efi::kConventionalMemory, 0x5000, 0, 1, efi::kMemoryUc},
      {efi::kRuntimeServicesCode, 0x6000, 0, 1, efi::kMemoryWb},
      {efi::kUnusableMemory, 0x7000, 0, 1, efi::kMemoryWb},
      {efi::kAcpiReclaimMemory, 0x8000, 0, 1, efi::kMemoryWb},
      {efi::kAcpiMemoryNvs, 0x9000, 0, 1, efi::kMemoryWb},
      {efi::kPersistentMemory, 0xB000, 0, 1, efi::kMemoryWb},
      {efi::kLoaderData, 0x1'0000'0000, 0, 0x100000, efi::kMemoryWb},
      {efi::kLoaderCode, 0, 0, 1, efi::kMemoryWb},
  };
  EXPECT_EQ(Exit(), (std::vector<Region>{{0x1000, 4 * kPage, 1},
                                         {0x5000, 2 * kPage, 2},
                                         {0x7000, kPage, 5},
                                         {0x8000, kPage, 3},
                                         {0x9000, kPage, 4},
                                         {0xB000, kPage, 2},
                                         {0x1'0000'0000, 0x1'0000'0000, 1},
                                         {0, kPage, 1}}));
  EXPECT_EQ(parameters.efi_info.efi_memdesc_size, 48u);
  EXPECT_EQ(parameters.efi_info.efi_memdesc_version, 1u);
  EXPECT_EQ(Map().size(), firmware.memory.map.size());
}

// The firmware's calls return to 32-bit addresses, and a 64-bit kernel goes where the map says that
// memory is free.
TEST_F(ExitEfi, LeavesNoFreeMemoryAbove4GiBInTheFirmwaresMap) {
  firmware.memory.map = {{efi::kConventionalMemory, 0x1000, 0, 1, efi::kMemoryWb},
                         {efi::kConventionalMemory, 0x1'0000'0000, 0, 1, efi::kMemoryWb}};
  EXPECT_EQ(Exit(), (std::vector<Region>{{0x1000, kPage, 1}, {0x1'0000'0000, kPage, 1}}));
  EXPECT_EQ(Map()[0].Type, efi::kConventionalMemory);
  EXPECT_EQ(Map()[1].Type, efi::kLoaderData);
}

// The table that tells which runtime services there are.
void* runtime_properties;

// A 64-bit kernel would die in them when it passes addresses above 4 GiB.
TEST_F(ExitEfi, BansRuntimeServicesWhereA64BitKernelHasMemoryAbove4GiB) {
  firmware.boot.InstallConfigurationTable = [](const efi::Guid* guid, void* table) {
    EXPECT_EQ(*guid, efi::kRuntimePropertiesGuid);
    runtime_properties = table;
    return efi::kSuccess;
  };
  firmware.memory.map = {{efi::kConventionalMemory, 0x1'0000'0000, 0, 1, efi::kMemoryWb}};
  parameters.version = 0x20C;
  parameters.xloadflags = kKernelOf64Bits;
  {
    Simulated::Calls<&efi::BootServices::ExitBootServices> exits(firmware.boot);
    for (int i = 1; i <= 3; i++) exits.Fail(i, efi::kInvalidParameter);
    EXPECT_EQ(ErrorOf([&] { Exit(); }).Code(), 0x1480001u);
    EXPECT_FALSE(runtime_properties) << "another system may start now";
  }
  Exit();
  ASSERT_TRUE(runtime_properties);
  EXPECT_EQ(std::string(static_cast<char*>(runtime_properties), 8),
            std::string("\1\0\x8\0\0\0\0\0", 8));
  firmware.memory.FreePool(runtime_properties);  // the kernel keeps it
}

TEST_F(ExitEfi, LeavesA64BitKernelTheRuntimeServicesOfASmallMachine) {
  Simulated::Calls<&efi::BootServices::InstallConfigurationTable> tables(firmware.boot);
  firmware.memory.map = {{efi::kConventionalMemory, 0x1000, 0, 1, efi::kMemoryWb},
                         {efi::kMemoryMappedIo, 0x1'0000'0000, 0, 1, 0}};
  parameters.version = 0x20C;
  parameters.xloadflags = kKernelOf64Bits;
  Exit();
  EXPECT_TRUE(tables.made.empty());
}

TEST_F(ExitEfi, PutsWhatHasNoRoomIntoAnExtension) {
  FillMap(129);
  EXPECT_EQ(Exit().size(), 129u);
  EXPECT_EQ(parameters.e820_entries, 128);
  EXPECT_EQ(At<SetupData>(parameters.setup_data).len, 20u);
}

TEST_F(ExitEfi, NeedsNoExtensionFor128Regions) {
  FillMap(128);
  EXPECT_EQ(Exit().size(), 128u);
  EXPECT_EQ(parameters.setup_data, 0u);
}

TEST_F(ExitEfi, TriesAgainWhenTheMapHasChanged) {
  Simulated::Calls<&efi::BootServices::ExitBootServices> exits(firmware.boot);
  exits.Fail(1, efi::kInvalidParameter);
  exits.Fail(2, efi::kInvalidParameter);
  EXPECT_EQ(Exit().size(), 5u);
}

TEST_F(ExitEfi, GivesUpWhenTheFirmwareMakesNoSense) {
  const auto code = [&] { return ErrorOf([&] { Exit(); }).Code(); };
  {
    Simulated::Calls<&efi::BootServices::ExitBootServices> exits(firmware.boot);
    for (int i = 1; i <= 3; i++) exits.Fail(i, efi::kInvalidParameter);
    EXPECT_EQ(code(), 0x1480001u);
    EXPECT_EQ(exits.made.size(), 3u);
  }
  {
    Simulated::Calls<&efi::BootServices::GetMemoryMap> maps(firmware.boot);
    maps.Fail(2, efi::kDeviceError);
    EXPECT_EQ(code(), 0x40006u);
    maps.Fail(2, efi::kBufferTooSmall);
    EXPECT_EQ(code(), 0x1480001u);
  }
  firmware.memory.descriptor_size = 39;
  EXPECT_EQ(code(), 0x1480001u);
  firmware.memory.descriptor_size = 40;
  // A map that grows with every look at it.
  static Simulated::Memory* memory;
  memory = &firmware.memory;
  firmware.boot.GetMemoryMap = [](auto... arguments) {
    memory->map.resize(memory->map.size() + 1000);
    return memory->GetMemoryMap(arguments...);
  };
  EXPECT_EQ(code(), 0x1480001u);
  EXPECT_EQ(firmware.memory.PagesInUse(), 0u);
}

std::vector<efi::MemoryDescriptor> announced;

TEST_F(ExitEfi, TellsTheFirmwareWhereSomeKernelsCallIt) {
  constexpr uint64_t kRuntime = efi::kMemoryRuntime;
  firmware.memory.map = {{efi::kRuntimeServicesData, 0x7F80000, 0, 4, kRuntime},
                         {efi::kConventionalMemory, 0x100000, 0, 16, efi::kMemoryWb},
                         {efi::kMemoryMappedIo, 0xFEC00000, 0, 1, kRuntime},
                         {efi::kMemoryMappedIo, 0xFFC00000, 0, 0x400, kRuntime}};
  firmware.runtime.SetVirtualAddressMap = [](efi::Uintn size, efi::Uintn stride, uint32_t,
                                             efi::MemoryDescriptor* map) {
    announced.clear();
    for (uint32_t i = 0; i < size; i += stride)
      announced.push_back(At<efi::MemoryDescriptor>(uintptr_t(map) + i));
    return efi::kUnsupported;  // which doesn't matter
  };
  EXPECT_EQ(Exit(true).size(), 4u);
  ASSERT_EQ(announced.size(), 3u);
  EXPECT_EQ(announced[0].VirtualStart, 0x7F80000u);
  EXPECT_EQ(announced[1].VirtualStart, 0xC0000000 - 0x401 * kPage);
  EXPECT_EQ(announced[2].VirtualStart, 0xC0000000 - 0x400 * kPage);
  EXPECT_EQ(Map().size(), 3u);
}

}  // namespace
}  // namespace EfiLoader
