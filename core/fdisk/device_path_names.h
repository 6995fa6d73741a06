#pragma once

#include <cstdint>
#include <string>

// The kinds of device-path nodes that the system knows.
namespace Fdisk {

bool IsKnownDevicePathNode(uint8_t type, uint8_t subtype);

// Gives names such as "MEDIA" and "HDD". For an unknown kind it answers false, with both texts
// empty.
bool GetDevicePathNodeNames(uint8_t type, uint8_t subtype, std::string& category,
                            std::string& name);

}  // namespace Fdisk
