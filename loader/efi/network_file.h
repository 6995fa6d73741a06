#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "core/file/file.h"
#include "platform/uefi/uefi.h"

// A loader that came over the network takes this from there. Failures are thrown; 0x4000E tells
// that the device has no network boot behind it.
namespace EfiLoader {

efi::PxeBaseCode* GetPxeBaseCodeProtocol(efi::Handle device);

// Finds the answer that named the boot file and its server.
const efi::PxeDhcpv4Packet& GetDhcpv4Packet(const efi::PxeBaseCode* network);

inline constexpr uint8_t kBootFileNameOption = 67;

// Answers an option's data, wherever the packet keeps it, and nothing when there is none.
std::span<const uint8_t> GetDhcpOption(const efi::PxeDhcpv4Packet& packet, uint8_t code);

// Gets the whole file from the server that the loader came from, and holds it in memory.
std::unique_ptr<ri_file> DownloadFile(efi::Handle device, const std::u16string& path);

}  // namespace EfiLoader
