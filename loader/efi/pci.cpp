#include "loader/efi/pci.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "loader/efi/errors.h"
#include "loader/efi/firmware.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/pci"};

constexpr uint32_t kIoSpace = 1;  // bits of a base address
constexpr uint32_t kTypeMask = 6;
constexpr uint32_t k64Bit = 4;
constexpr uint32_t kPrefetchable = 8;
constexpr uint32_t kFlags = 0xF;

constexpr uint8_t kMultiFunction = 0x80;  // header_type

// An ACPI resource descriptor with a range of numbers.
struct AddressSpace {
  uint8_t tag;
  little_uint16_t length;
  uint8_t resource_type;
  uint8_t unused_04[10];
  little_uint32_t minimum;
  uint8_t unused_12[4];
  little_uint32_t maximum;
};
static_assert(offsetof(AddressSpace, maximum) == 0x16);
constexpr uint8_t kEndTag = 0x79;
constexpr uint8_t kLargeDescriptor = 0x80;
constexpr uint8_t kQwordAddressSpace = 0x8A;
constexpr uint8_t kBusNumbers = 2;

const uint8_t* NextDescriptor(const uint8_t* descriptor) {
  if (*descriptor & kLargeDescriptor)
    return descriptor + 3 + reinterpret_cast<const AddressSpace*>(descriptor)->length;
  return descriptor + 1 + (*descriptor & 7);
}

class BusScan {
 public:
  BusScan(efi::PciRootBridgeIo* bridge, std::map<uint64_t, PciDevice>& devices)
      : bridge_(bridge), devices_(devices) {}

  void Scan(uint32_t first_bus, uint32_t last_bus) {
    for (uint32_t bus = first_bus; bus <= std::min(last_bus, 255u); bus++) {
      for (uint32_t device = 0; device < 32; device++) {
        const PciDevice* const first = Read(bus, device, 0);
        if (!first || !(first->header_type & kMultiFunction)) continue;
        for (uint32_t function = 1; function < 8; function++) Read(bus, device, function);
      }
    }
  }

 private:
  // Answers null when there is no such function.
  const PciDevice* Read(uint32_t bus, uint32_t device, uint32_t function) {
    const uint64_t address = uint64_t{bus} << 24 | device << 16 | function << 8;
    PciDevice found;
    const auto read = [&](efi::PciWidth width, efi::Uintn count) {
      return !efi::IsError(bridge_->Pci.Read(bridge_, width, address, count, &found)) &&
             found.vendor_id != 0xFFFF;
    };
    if (!read(efi::kPciUint16, 1) || !read(efi::kPciUint32, sizeof(found) / 4)) return nullptr;
    return &(devices_[address] = found);
  }

  efi::PciRootBridgeIo* bridge_;
  std::map<uint64_t, PciDevice>& devices_;
};

void GetBridgeIOResources(efi::Handle handle, std::map<uint64_t, PciDevice>& devices) {
  auto* const bridge = GetProtocol<efi::PciRootBridgeIo>(handle, efi::kPciRootBridgeIoGuid,
                                                         kHere.At(), kRuntimeError);
  BusScan buses(bridge, devices);
  void* resources = nullptr;
  const efi::Status status = bridge->Configuration(bridge, &resources);
  if (status == efi::kUnsupported) return buses.Scan(0, 255);
  CheckObject(status, resources, kHere.At(), kRuntimeError);
  for (auto* next = static_cast<const uint8_t*>(resources); *next != kEndTag;
       next = NextDescriptor(next)) {
    const auto& range = *reinterpret_cast<const AddressSpace*>(next);
    if (range.tag == kQwordAddressSpace && range.resource_type == kBusNumbers)
      buses.Scan(range.minimum, range.maximum);
  }
}

}  // namespace

void PciDevice::AddPrefetchableMemory(std::set<uint32_t>& addresses) const {
  const size_t count = std::size(base_addresses);
  for (size_t i = 0; i < count; i++) {
    const uint32_t base = base_addresses[i];
    if (base == 0 || (base & kIoSpace)) continue;
    // Of a 64-bit address, the next register holds the upper half.
    const bool is_reachable =
        (base & kTypeMask) != k64Bit || (++i < count && base_addresses[i] == 0);
    if ((base & kPrefetchable) && is_reachable) addresses.insert(base & ~kFlags);
  }
}

std::map<uint64_t, PciDevice> GetPciConfiguration() {
  const auto locate = [](efi::Uintn* size, efi::Handle* bridges) {
    return Platform::boot_services->LocateHandle(efi::kByProtocol, &efi::kPciRootBridgeIoGuid,
                                                 nullptr, size, bridges);
  };
  efi::Uintn size = 0;
  efi::Status status = locate(&size, nullptr);
  std::vector<efi::Handle> bridges(size / sizeof(efi::Handle));
  if (status == efi::kBufferTooSmall) status = locate(&size, bridges.data());
  CheckStatus(status, kHere.At(), kRuntimeError);

  std::map<uint64_t, PciDevice> devices;
  for (const efi::Handle bridge : bridges) GetBridgeIOResources(bridge, devices);
  return devices;
}

}  // namespace EfiLoader
