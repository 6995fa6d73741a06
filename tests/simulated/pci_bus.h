#pragma once

#include <cstring>
#include <map>
#include <string>

#include "platform/uefi/uefi.h"

namespace Simulated {

// A PCI root bridge with its devices, which are the first bytes of their configuration space.
class PciBus : public efi::PciRootBridgeIo {
 public:
  PciBus() : efi::PciRootBridgeIo{} {
    Pci.Read = [](efi::PciRootBridgeIo* self, efi::PciWidth width, uint64_t address,
                  efi::Uintn count, void* buffer) {
      auto& bus = *static_cast<PciBus*>(self);
      const size_t size = size_t{count} << width;
      memset(buffer, 0xFF, size);
      bus.reads++;
      if (const auto device = bus.devices.find(address); device != bus.devices.end())
        device->second.copy(static_cast<char*>(buffer), size);
      return efi::kSuccess;
    };
    Configuration = [](efi::PciRootBridgeIo* self, void** resources) {
      auto& bus = *static_cast<PciBus*>(self);
      if (bus.resources.empty()) return efi::kUnsupported;
      *resources = bus.resources.data();
      return efi::kSuccess;
    };
  }
  PciBus(const PciBus&) = delete;

  // Puts a device of one function there. `base_addresses` are up to six numbers.
  void Add(uint32_t bus, uint32_t device, uint8_t base_class,
           std::initializer_list<uint32_t> base_addresses) {
    std::string bytes(64, '\0');
    bytes[0] = 1;
    bytes[0x0B] = char(base_class);
    size_t at = 0x10;
    for (const uint32_t base : base_addresses) {
      memcpy(&bytes[at], &base, sizeof(base));
      at += sizeof(base);
    }
    devices[uint64_t{bus} << 24 | device << 16] = bytes;
  }

  std::map<uint64_t, std::string> devices;  // by address
  std::string resources;                    // ACPI descriptors; none: the call isn't supported
  size_t reads = 0;
};

}  // namespace Simulated
