#pragma once

#include "platform/uefi/base.h"

// PCI buses below a root bridge.
namespace efi {

enum PciWidth : uint32_t { kPciUint8, kPciUint16, kPciUint32, kPciUint64 };

struct PciRootBridgeIo;

using PciAccess = Status (*)(PciRootBridgeIo* self, PciWidth width, uint64_t address, Uintn count,
                             void* buffer);
using PciPoll = Status (*)(PciRootBridgeIo* self, PciWidth width, uint64_t address, uint64_t mask,
                           uint64_t value, uint64_t delay, uint64_t* result);

struct PciAccessPair {
  PciAccess Read;
  PciAccess Write;
};

struct PciRootBridgeIo {
  Handle ParentHandle;
  PciPoll PollMem;
  PciPoll PollIo;
  PciAccessPair Mem;
  PciAccessPair Io;
  PciAccessPair Pci;  // configuration space: bus << 24 | device << 16 | function << 8 | register
  Status (*CopyMem)(PciRootBridgeIo* self, PciWidth width, uint64_t destination, uint64_t source,
                    Uintn count);
  Status (*Map)(PciRootBridgeIo* self, uint32_t operation, void* host_address, Uintn* size,
                PhysicalAddress* device_address, void** mapping);
  Status (*Unmap)(PciRootBridgeIo* self, void* mapping);
  Status (*AllocateBuffer)(PciRootBridgeIo* self, uint32_t type, uint32_t memory_type, Uintn pages,
                           void** host_address, uint64_t attributes);
  Status (*FreeBuffer)(PciRootBridgeIo* self, Uintn pages, void* host_address);
  Status (*Flush)(PciRootBridgeIo* self);
  Status (*GetAttributes)(PciRootBridgeIo* self, uint64_t* supports, uint64_t* attributes);
  Status (*SetAttributes)(PciRootBridgeIo* self, uint64_t attributes, uint64_t* resource_base,
                          uint64_t* resource_length);
  Status (*Configuration)(PciRootBridgeIo* self, void** resources);  // ACPI descriptors
  uint32_t SegmentNumber;
};
static_assert(LiesAt(offsetof(PciRootBridgeIo, Pci), 28));
static_assert(LiesAt(offsetof(PciRootBridgeIo, Configuration), 68));

constexpr Guid kPciRootBridgeIoGuid{
    0x2F707EBB, 0x4A1A, 0x11D4, {0x9A, 0x38, 0x00, 0x90, 0x27, 0x3F, 0xC1, 0x4D}};

}  // namespace efi
