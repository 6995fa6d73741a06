#pragma once

#include "platform/uefi/base.h"

// The network boot service: what the DHCP server answered, and files by TFTP.
namespace efi {

union IpAddress {
  uint32_t Addr[4];
  uint8_t v4[4];
  uint8_t v6[16];
};
static_assert(sizeof(IpAddress) == 16);

struct MacAddress {
  uint8_t Addr[32];
};

// Numbers are in network byte order.
struct PxeDhcpv4Packet {
  uint8_t BootpOpcode;
  uint8_t BootpHwType;
  uint8_t BootpHwAddrLen;
  uint8_t BootpGateHops;
  uint32_t BootpIdent;
  uint16_t BootpSeconds;
  uint16_t BootpFlags;
  uint8_t BootpCiAddr[4];
  uint8_t BootpYiAddr[4];
  uint8_t BootpSiAddr[4];
  uint8_t BootpGiAddr[4];
  uint8_t BootpHwAddr[16];
  uint8_t BootpSrvName[64];
  uint8_t BootpBootFile[128];
  uint8_t DhcpMagik[4];  // 99, 130, 83, 99
  uint8_t DhcpOptions[1232];
};
static_assert(offsetof(PxeDhcpv4Packet, BootpSiAddr) == 20);
static_assert(offsetof(PxeDhcpv4Packet, BootpBootFile) == 108);
static_assert(offsetof(PxeDhcpv4Packet, DhcpOptions) == 240);

union PxePacket {
  uint8_t Raw[1472];
  PxeDhcpv4Packet Dhcpv4;
};
static_assert(sizeof(PxePacket) == 1472);

struct PxeIpFilter {
  uint8_t Filters;
  uint8_t IpCnt;
  uint16_t Reserved;
  IpAddress IpList[8];
};

struct PxeArpEntry {
  IpAddress IpAddr;
  MacAddress MacAddr;
};

struct PxeRouteEntry {
  IpAddress IpAddr;
  IpAddress SubnetMask;
  IpAddress GwAddr;
};

struct PxeIcmpError {
  uint8_t Type;
  uint8_t Code;
  uint16_t Checksum;
  uint32_t Value;
  uint8_t Data[494];
};

struct PxeTftpError {
  uint8_t ErrorCode;
  char ErrorString[127];
};

struct PxeMode {
  Boolean Started;
  Boolean Ipv6Available;
  Boolean Ipv6Supported;
  Boolean UsingIpv6;
  Boolean BisSupported;
  Boolean BisDetected;
  Boolean AutoArp;
  Boolean SendGUID;
  Boolean DhcpDiscoverValid;
  Boolean DhcpAckReceived;
  Boolean ProxyOfferReceived;
  Boolean PxeDiscoverValid;
  Boolean PxeReplyReceived;
  Boolean PxeBisReplyReceived;
  Boolean IcmpErrorReceived;
  Boolean TftpErrorReceived;
  Boolean MakeCallbacks;
  uint8_t TTL;
  uint8_t ToS;
  IpAddress StationIp;
  IpAddress SubnetMask;
  PxePacket DhcpDiscover;
  PxePacket DhcpAck;
  PxePacket ProxyOffer;
  PxePacket PxeDiscover;
  PxePacket PxeReply;
  PxePacket PxeBisReply;
  PxeIpFilter IpFilter;
  uint32_t ArpCacheEntries;
  PxeArpEntry ArpCache[8];
  uint32_t RouteTableEntries;
  PxeRouteEntry RouteTable[8];
  PxeIcmpError IcmpError;
  PxeTftpError TftpError;
};
static_assert(offsetof(PxeMode, StationIp) == 20 && offsetof(PxeMode, DhcpDiscover) == 52);
static_assert(offsetof(PxeMode, IpFilter) == 52 + 6 * 1472);

enum PxeTftpOpcode : uint32_t {
  kTftpFirst,
  kTftpGetFileSize,
  kTftpReadFile,
  kTftpWriteFile,
  kTftpReadDirectory,
  kMtftpGetFileSize,
  kMtftpReadFile,
  kMtftpReadDirectory,
};

struct PxeMtftpInfo {
  IpAddress MCastIp;
  uint16_t CPort;
  uint16_t SPort;
  uint16_t ListenTimeout;
  uint16_t TransmitTimeout;
};

struct PxeDiscoverInfo;

struct PxeBaseCode {
  alignas(8) uint64_t Revision;
  Status (*Start)(PxeBaseCode* self, Boolean use_ipv6);
  Status (*Stop)(PxeBaseCode* self);
  Status (*Dhcp)(PxeBaseCode* self, Boolean sort_offers);
  Status (*Discover)(PxeBaseCode* self, uint16_t type, uint16_t* layer, Boolean use_bis,
                     PxeDiscoverInfo* info);
  Status (*Mtftp)(PxeBaseCode* self, PxeTftpOpcode operation, void* buffer, Boolean overwrite,
                  uint64_t* buffer_size, Uintn* block_size, IpAddress* server,
                  const char* file_name, PxeMtftpInfo* info, Boolean dont_use_buffer);
  Status (*UdpWrite)(PxeBaseCode* self, uint16_t flags, IpAddress* to, uint16_t* to_port,
                     IpAddress* gateway, IpAddress* from, uint16_t* from_port, Uintn* header_size,
                     void* header, Uintn* buffer_size, void* buffer);
  Status (*UdpRead)(PxeBaseCode* self, uint16_t flags, IpAddress* to, uint16_t* to_port,
                    IpAddress* from, uint16_t* from_port, Uintn* header_size, void* header,
                    Uintn* buffer_size, void* buffer);
  Status (*SetIpFilter)(PxeBaseCode* self, PxeIpFilter* filter);
  Status (*Arp)(PxeBaseCode* self, IpAddress* address, MacAddress* result);
  Status (*SetParameters)(PxeBaseCode* self, Boolean* auto_arp, Boolean* send_guid, uint8_t* ttl,
                          uint8_t* tos, Boolean* make_callbacks);
  Status (*SetStationIp)(PxeBaseCode* self, IpAddress* station, IpAddress* subnet_mask);
  Status (*SetPackets)(PxeBaseCode* self, Boolean* discover_valid, Boolean* ack_received,
                       Boolean* proxy_received, Boolean* pxe_discover_valid,
                       Boolean* reply_received, Boolean* bis_received, PxePacket* discover,
                       PxePacket* ack, PxePacket* proxy, PxePacket* pxe_discover, PxePacket* reply,
                       PxePacket* bis_reply);
  PxeMode* Mode;
};
static_assert(LiesAt(offsetof(PxeBaseCode, Mtftp), 24) && LiesAt(offsetof(PxeBaseCode, Mode), 56));

constexpr Guid kPxeBaseCodeGuid{
    0x03C4E603, 0xAC28, 0x11D3, {0x9A, 0x2D, 0x00, 0x90, 0x27, 0x3F, 0xC1, 0x4D}};

}  // namespace efi
