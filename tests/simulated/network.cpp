/*
 * Plays the firmware's PXE protocol after a start from the network. The constructor fills in a
 * finished DHCP exchange, and the Mtftp callback answers requests for a size or for contents out
 * of the `files` map, where a file must be before it is asked for.
 */
#include "tests/simulated/network.h"

#include <algorithm>
#include <cstring>

namespace Simulated {

Network::Network(std::string_view boot_file) : efi::PxeBaseCode{} {
  mode.Started = 1;
  mode.DhcpAckReceived = 1;
  efi::PxeDhcpv4Packet& answer = mode.DhcpAck.Dhcpv4;
  answer.BootpOpcode = 2;
  std::memcpy(answer.BootpSiAddr, "\x0A\x00\x02\x02", 4);
  std::copy_n(boot_file.data(), std::min(boot_file.size(), sizeof(answer.BootpBootFile)),
              answer.BootpBootFile);
  std::memcpy(answer.DhcpMagik, "\x63\x82\x53\x63", 4);
  answer.DhcpOptions[0] = 0xFF;
  Mode = &mode;

  Mtftp = [](efi::PxeBaseCode* self, efi::PxeTftpOpcode operation, void* buffer, efi::Boolean,
             uint64_t* size, efi::Uintn*, efi::IpAddress* server, const char* name,
             efi::PxeMtftpInfo*, efi::Boolean) {
    const auto& network = *static_cast<Network*>(self);
    if (!server || !server->Addr[0]) return efi::kInvalidParameter;
    const auto file = network.files.find(name);
    if (file == network.files.end()) return efi::kTftpError;
    // The room is saved before the real size replaces it, so a caller whose buffer is too small
    // still learns what it needs.
    const uint64_t room = *size;
    *size = file->second.size();
    if (operation == efi::kTftpGetFileSize) return efi::kSuccess;
    if (operation != efi::kTftpReadFile) return efi::kUnsupported;
    if (room < *size) return efi::kBufferTooSmall;
    std::memcpy(buffer, file->second.data(), file->second.size());
    return efi::kSuccess;
  };
}

}  // namespace Simulated
