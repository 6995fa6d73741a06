#pragma once

#include <cstddef>
#include <cstdint>

// The firmware's basic types, as IA32 firmware has them. Native words have 32 bits in the tests on
// a 64-bit machine as well, so that what overflows on the firmware overflows there too. Pointers
// and handles keep the size of the build: count a handle buffer in units of sizeof(Handle).
//
// Firmware functions use the C calling convention, which is what both compilers do unasked.
namespace efi {

using Uintn = uint32_t;
using Status = uint32_t;
using Boolean = uint8_t;  // a byte of the firmware's choice: everything but 0 is true
using Handle = void*;
using Event = void*;
using PhysicalAddress = uint64_t;

struct Guid {
  uint32_t data1;
  uint16_t data2;
  uint16_t data3;
  uint8_t data4[8];

  friend bool operator==(const Guid&, const Guid&) = default;
};
static_assert(sizeof(Guid) == 16);

// For assertions on the layout of structures that hold pointers: true in a 64-bit test build, where
// pointers are wider than the firmware's.
constexpr bool LiesAt(size_t offset, size_t on_firmware) {
  return sizeof(void*) != 4 || offset == on_firmware;
}

}  // namespace efi
