#include "core/fdisk/device_path_names.h"

namespace Fdisk {
namespace {

struct NodeName {
  uint8_t type;
  uint8_t subtype;
  const char* category;
  const char* name;
};

constexpr NodeName DevicePathNameTable[] = {
    {1, 1, "HW", "PCI"},
    {1, 2, "HW", "PCCARD"},
    {1, 3, "HW", "MemoryMapped"},
    {1, 4, "HW", "Vendor"},
    {1, 5, "HW", "Controller"},
    {2, 1, "ACPI", "ACPI"},
    {2, 2, "ACPI", "ExpandedACPI"},
    {2, 3, "ACPI", "_ADR"},
    {3, 1, "MSG", "ATAPI"},
    {3, 2, "MSG", "SCSI"},
    {3, 3, "MSG", "FibreChannel"},
    {3, 4, "MSG", "1394"},
    {3, 5, "MSG", "USB"},
    {3, 6, "MSG", "I2O"},
    {3, 9, "MSG", "InfiniBand"},
    {3, 10, "MSG", "Vendor"},
    {3, 11, "MSG", "MACAddress"},
    {3, 12, "MSG", "IPv4"},
    {3, 13, "MSG", "IPv6"},
    {3, 14, "MSG", "UART"},
    {3, 15, "MSG", "USBClass"},
    {3, 16, "MSG", "USBWWID"},
    {3, 17, "MSG", "LUN"},
    {3, 18, "MSG", "SATA"},
    {3, 19, "MSG", "iSCSI"},
    {3, 20, "MSG", "VLAN"},
    {3, 21, "MSG", "FibreChannelEx"},
    {3, 22, "MSG", "SASEx"},
    {3, 23, "MSG", "NVMExpress"},
    {4, 1, "MEDIA", "HDD"},
    {4, 2, "MEDIA", "CDROM \"El Torito\" Format"},
    {4, 3, "MEDIA", "Vendor"},
    {4, 4, "MEDIA", "FilePath"},
    {4, 5, "MEDIA", "MEDIAProtocol"},
    {4, 6, "MEDIA", "PIWGFirmwareFile"},
    {4, 7, "MEDIA", "PIWGFirmwareVolume"},
    {4, 8, "MEDIA", "RelativeOffsetRange"},
    {5, 1, "BIOSBootSpec", "BIOSBootSpecVer1.01"},
    {0x7F, 1, "END", "EndInstance"},
    {0x7F, 0xFF, "END", "EndEntire"},
    {0xFF, 1, "END", "EndInstance"},
    {0xFF, 0xFF, "END", "EndEntire"},
};

const NodeName* Find(uint8_t type, uint8_t subtype) {
  for (const NodeName& node : DevicePathNameTable) {
    if (node.type == type && node.subtype == subtype) return &node;
  }
  return nullptr;
}

}  // namespace

bool IsKnownDevicePathNode(uint8_t type, uint8_t subtype) {
  return Find(type, subtype);
}

bool GetDevicePathNodeNames(uint8_t type, uint8_t subtype, std::string& category,
                            std::string& name) {
  const NodeName* node = Find(type, subtype);
  category = node ? node->category : "";
  name = node ? node->name : "";
  return node;
}

}  // namespace Fdisk
