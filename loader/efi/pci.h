#pragma once

#include <boost/endian/arithmetic.hpp>
#include <cstdint>
#include <map>
#include <set>

namespace EfiLoader {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;

constexpr uint8_t kPciDisplayController = 3;  // base_class

// The first bytes of a device's configuration space.
struct PciDevice {
  little_uint16_t vendor_id;  // 0xFFFF where there is no device
  uint8_t unused_02[9];
  uint8_t base_class;
  uint8_t unused_0c[2];
  uint8_t header_type;
  uint8_t unused_0f;
  little_uint32_t base_addresses[6];
  uint8_t unused_28[24];

  // Adds the addresses of the device's memory that may be read without side effects.
  void AddPrefetchableMemory(std::set<uint32_t>& addresses) const;
};
static_assert(sizeof(PciDevice) == 64);

// Finds all devices of the machine by their addresses, which order them by bus, device and
// function.
std::map<uint64_t, PciDevice> GetPciConfiguration();

}  // namespace EfiLoader
