#pragma once

#include <cstdint>

// The firmware's basic types, as IA32 firmware has them. Native words have 32 bits in the tests on
// a 64-bit machine as well, so that what overflows on the firmware overflows there too.
namespace efi {

using Uintn = uint32_t;
using Status = uint32_t;
using Handle = void*;
using Event = void*;

struct Guid {
  uint32_t data1;
  uint16_t data2;
  uint16_t data3;
  uint8_t data4[8];

  friend bool operator==(const Guid&, const Guid&) = default;
};
static_assert(sizeof(Guid) == 16);

}  // namespace efi
