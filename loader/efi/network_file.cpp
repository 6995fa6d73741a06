#include "loader/efi/network_file.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/memory_file.h"
#include "loader/efi/firmware.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/network_file"};

constexpr uint8_t kPad = 0;
constexpr uint8_t kOverload = 52;  // tells which other fields of the packet hold options
constexpr uint8_t kServerIdentifier = 54;
constexpr uint8_t kEnd = 255;

constexpr uint8_t kOptionsInFile = 1;  // bits of the overload option
constexpr uint8_t kOptionsInServerName = 2;

constexpr efi::Uintn kBlockSize = 1428;  // a whole TFTP packet in one Ethernet frame

// Readers of stored errors know every way to open a file by the one function.
Common::ErrorLocation At(uint32_t line = __builtin_LINE()) {
  return kHere.Stored(line, "OpenLoaderFile");
}

std::span<const uint8_t> FindOption(std::span<const uint8_t> area, uint8_t code) {
  while (area.size() >= 2 && area[0] != kEnd) {
    if (area[0] == kPad) {
      area = area.subspan(1);
      continue;
    }
    const size_t length = area[1];
    if (length > area.size() - 2) break;
    if (area[0] == code) return area.subspan(2, length);
    area = area.subspan(2 + length);
  }
  return {};
}

efi::IpAddress GetServer(const efi::PxeDhcpv4Packet& packet) {
  static constexpr uint8_t kNone[4] = {};
  const uint8_t* address = packet.BootpSiAddr;
  if (memcmp(address, kNone, sizeof(kNone)) == 0) {
    const auto identifier = GetDhcpOption(packet, kServerIdentifier);
    if (identifier.size() < sizeof(kNone)) throw Common::Error(At(), Common::kOpenFailed);
    address = identifier.data();
  }
  efi::IpAddress server{};
  memcpy(server.v4, address, sizeof(server.v4));
  return server;
}

}  // namespace

efi::PxeBaseCode* GetPxeBaseCodeProtocol(efi::Handle device) {
  return GetProtocol<efi::PxeBaseCode>(device, efi::kPxeBaseCodeGuid, kHere.At(),
                                       Common::kNotSupported);
}

const efi::PxeDhcpv4Packet& GetDhcpv4Packet(const efi::PxeBaseCode* network) {
  const efi::PxeMode* mode = network->Mode;
  if (mode && !mode->UsingIpv6) {
    if (mode->PxeReplyReceived) return mode->PxeReply.Dhcpv4;
    if (mode->ProxyOfferReceived) return mode->ProxyOffer.Dhcpv4;
    if (mode->DhcpAckReceived) return mode->DhcpAck.Dhcpv4;
  }
  throw Common::Error(kHere.At(), Common::kNotSupported);
}

std::span<const uint8_t> GetDhcpOption(const efi::PxeDhcpv4Packet& packet, uint8_t code) {
  static constexpr uint8_t kMagic[] = {99, 130, 83, 99};
  uint8_t overload = 0;
  if (memcmp(packet.DhcpMagik, kMagic, sizeof(kMagic)) == 0) {
    if (const auto data = FindOption(packet.DhcpOptions, code); !data.empty()) return data;
    if (const auto data = FindOption(packet.DhcpOptions, kOverload); !data.empty())
      overload = data[0];
    if (overload & kOptionsInFile)
      if (const auto data = FindOption(packet.BootpBootFile, code); !data.empty()) return data;
    if (overload & kOptionsInServerName)
      if (const auto data = FindOption(packet.BootpSrvName, code); !data.empty()) return data;
  }
  if (code == kBootFileNameOption && !(overload & kOptionsInFile)) return packet.BootpBootFile;
  return {};
}

std::unique_ptr<ri_file> DownloadFile(efi::Handle device, const std::u16string& path) {
  efi::PxeBaseCode* network = GetPxeBaseCodeProtocol(device);
  efi::IpAddress server = GetServer(GetDhcpv4Packet(network));
  std::string name = WideToNarrow(path);
  uint64_t size = 0;
  efi::Uintn block_size = kBlockSize;
  const auto ask = [&](efi::PxeTftpOpcode operation, void* buffer) {
    return network->Mtftp(network, operation, buffer, false, &size, &block_size, &server,
                          name.c_str(), nullptr, false);
  };

  efi::Status status = ask(efi::kTftpGetFileSize, nullptr);
  if (status == efi::kTftpError && name.find('\\') != name.npos) {
    // Unix-like servers take "\" for a letter of the name.
    std::replace(name.begin(), name.end(), '\\', '/');
    size = 0;
    status = ask(efi::kTftpGetFileSize, nullptr);
  }
  CheckStatus(status, At(), Common::kOpenFailed);

  auto content = AllocateBuffer(size, At(), Common::kOpenFailed);
  CheckStatus(ask(efi::kTftpReadFile, content.get()), At(), Common::kOpenFailed);
  return std::make_unique<buf_ifile<unsigned char>>(std::move(content), uint32_t(size));
}

}  // namespace EfiLoader
