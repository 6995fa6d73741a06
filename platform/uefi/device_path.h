#pragma once

#include <boost/endian/arithmetic.hpp>

#include "platform/uefi/base.h"

// Device paths: nodes back to back, each with the same header, up to an end node. Nodes lie at any
// address, and boot entries store them in the same form, so every field here has an alignment of 1.
namespace efi {

// One node's header; as `DevicePath*`, a whole path.
struct DevicePath {
  uint8_t Type;
  uint8_t SubType;
  boost::endian::little_uint16_t Length;  // of the whole node, header included
};
static_assert(sizeof(DevicePath) == 4 && alignof(DevicePath) == 1);

constexpr uint8_t kHardwareNode = 1;
constexpr uint8_t kAcpiNode = 2;
constexpr uint8_t kMessagingNode = 3;
constexpr uint8_t kMediaNode = 4;
constexpr uint8_t kEndNode = 0x7F;

constexpr uint8_t kPciSubType = 1;               // hardware
constexpr uint8_t kVendorHardwareSubType = 4;    // hardware
constexpr uint8_t kAcpiSubType = 1;              // ACPI
constexpr uint8_t kAtapiSubType = 1;             // messaging
constexpr uint8_t kScsiSubType = 2;              // messaging
constexpr uint8_t kUsbSubType = 5;               // messaging
constexpr uint8_t kVendorMessagingSubType = 10;  // messaging
constexpr uint8_t kMacAddressSubType = 11;       // messaging
constexpr uint8_t kIpv4SubType = 12;             // messaging
constexpr uint8_t kSataSubType = 18;             // messaging
constexpr uint8_t kNvmeSubType = 23;             // messaging
constexpr uint8_t kHardDriveSubType = 1;         // media
constexpr uint8_t kCdromSubType = 2;             // media
constexpr uint8_t kVendorMediaSubType = 3;       // media
constexpr uint8_t kFilePathSubType = 4;          // media
constexpr uint8_t kEndInstanceSubType = 1;       // end
constexpr uint8_t kEndEntireSubType = 0xFF;      // end

struct PciNode {
  DevicePath Header;
  uint8_t Function;
  uint8_t Device;
};
static_assert(sizeof(PciNode) == 6);

struct VendorNode {
  DevicePath Header;
  uint8_t Guid[16];
  uint8_t Data[];
};
static_assert(sizeof(VendorNode) == 20);

struct AcpiNode {
  DevicePath Header;
  boost::endian::little_uint32_t HID;  // a compressed EISA identifier
  boost::endian::little_uint32_t UID;
};
static_assert(sizeof(AcpiNode) == 12);

struct AtapiNode {
  DevicePath Header;
  uint8_t PrimarySecondary;
  uint8_t SlaveMaster;
  boost::endian::little_uint16_t Lun;
};
static_assert(sizeof(AtapiNode) == 8);

struct ScsiNode {
  DevicePath Header;
  boost::endian::little_uint16_t Pun;
  boost::endian::little_uint16_t Lun;
};
static_assert(sizeof(ScsiNode) == 8);

struct UsbNode {
  DevicePath Header;
  uint8_t ParentPortNumber;
  uint8_t InterfaceNumber;
};
static_assert(sizeof(UsbNode) == 6);

struct MacAddressNode {
  DevicePath Header;
  uint8_t MacAddress[32];
  uint8_t IfType;
};
static_assert(sizeof(MacAddressNode) == 37);

struct Ipv4Node {
  DevicePath Header;
  uint8_t LocalIpAddress[4];
  uint8_t RemoteIpAddress[4];
  boost::endian::little_uint16_t LocalPort;
  boost::endian::little_uint16_t RemotePort;
  boost::endian::little_uint16_t Protocol;
  uint8_t StaticIpAddress;
};
static_assert(sizeof(Ipv4Node) == 19);

struct SataNode {
  DevicePath Header;
  boost::endian::little_uint16_t HBAPortNumber;
  boost::endian::little_uint16_t PortMultiplierPortNumber;
  boost::endian::little_uint16_t Lun;
};
static_assert(sizeof(SataNode) == 10);

struct NvmeNode {
  DevicePath Header;
  boost::endian::little_uint32_t NamespaceId;
  uint8_t NamespaceUuid[8];
};
static_assert(sizeof(NvmeNode) == 16);

struct HardDriveNode {
  DevicePath Header;
  boost::endian::little_uint32_t PartitionNumber;  // 0 is the whole disk
  boost::endian::little_uint64_t PartitionStart;   // in blocks, like the size
  boost::endian::little_uint64_t PartitionSize;
  uint8_t Signature[16];
  uint8_t MBRType;
  uint8_t SignatureType;
};
static_assert(sizeof(HardDriveNode) == 42 && offsetof(HardDriveNode, Signature) == 24);

constexpr uint8_t kMbrTypePcat = 1;
constexpr uint8_t kMbrTypeGpt = 2;
constexpr uint8_t kSignatureTypeMbr = 1;  // a 32-bit number in the first four bytes
constexpr uint8_t kSignatureTypeGuid = 2;

struct CdromNode {
  DevicePath Header;
  boost::endian::little_uint32_t BootEntry;
  boost::endian::little_uint64_t PartitionStart;
  boost::endian::little_uint64_t PartitionSize;
};
static_assert(sizeof(CdromNode) == 24);

struct FilePathNode {
  DevicePath Header;
  boost::endian::little_uint16_t PathName[];  // UTF-16 with a terminating zero
};
static_assert(sizeof(FilePathNode) == 4);

// Writes paths as a person reads them. The texts belong to the caller, as pool memory.
struct DevicePathToText {
  char16_t* (*ConvertDeviceNodeToText)(const DevicePath* node, Boolean display_only,
                                       Boolean allow_shortcuts);
  char16_t* (*ConvertDevicePathToText)(const DevicePath* path, Boolean display_only,
                                       Boolean allow_shortcuts);
};

constexpr Guid kDevicePathGuid{
    0x09576E91, 0x6D3F, 0x11D2, {0x8E, 0x39, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};
constexpr Guid kDevicePathToTextGuid{
    0x8B843E20, 0x8132, 0x4852, {0x90, 0xCC, 0x55, 0x1A, 0x4E, 0x4A, 0x7F, 0x1C}};

}  // namespace efi
