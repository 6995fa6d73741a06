#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "core/file/file.h"
#include "platform/uefi/uefi.h"

// What a loader that came over the network takes from there. Failures are thrown; 0x4000E tells
// that the device has no network boot behind it.
namespace EfiLoader {

efi::PxeBaseCode* GetPxeBaseCodeProtocol(efi::Handle device);

// The answer that named the boot file and its server.
const efi::PxeDhcpv4Packet& GetDhcpv4Packet(const efi::PxeBaseCode* network);

inline constexpr uint8_t kBootFileNameOption = 67;

// An option's data, wherever the packet keeps it; empty when there is none.
std::span<const uint8_t> GetDhcpOption(const efi::PxeDhcpv4Packet& packet, uint8_t code);

// The whole file from the server that the loader came from, held in memory.
std::unique_ptr<ri_file> DownloadFile(efi::Handle device, const std::u16string& path);

}  // namespace EfiLoader
