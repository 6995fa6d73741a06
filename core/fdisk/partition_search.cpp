#include "core/fdisk/partition_search.h"

#include <cstring>
#include <vector>

#include "core/fdisk/block_device.h"
#include "core/fdisk/device_path_names.h"
#include "core/fdisk/efi_status.h"
#include "platform/system.h"

namespace {

constexpr Common::SourceFile kHere{0x0EC492506F42E466, "core/fdisk/volume_efi"};

// Calls `visit` with each node before the one that ends the path. Answers false without a path, as
// of a device that has just gone, and for one that isn't a path: a node can't be shorter than its
// own header.
template <class Visit>
bool WalkNodes(const efi::DevicePath* node, Visit visit) {
  if (!node) return false;
  while ((node->Type & 0x7F) != efi::kEndNode || node->SubType != efi::kEndEntireSubType) {
    if (node->Length < sizeof(*node)) return false;
    visit(*node);
    node = reinterpret_cast<const efi::DevicePath*>(reinterpret_cast<const char*>(node) +
                                                    node->Length);
  }
  return true;
}

// Answers the node as a partition's, or null.
const efi::HardDriveNode* AsPartition(const efi::DevicePath& node) {
  const bool matches = node.Type == efi::kMediaNode && node.SubType == efi::kHardDriveSubType &&
                       node.Length >= sizeof(efi::HardDriveNode);
  return matches ? reinterpret_cast<const efi::HardDriveNode*>(&node) : nullptr;
}

const efi::DevicePath* GetDevicePath(efi::Handle handle) {
  void* path = nullptr;
  const efi::Status status =
      Platform::boot_services->HandleProtocol(handle, &efi::kDevicePathGuid, &path);
  return status == efi::kSuccess ? static_cast<efi::DevicePath*>(path) : nullptr;
}

// Tells whether the handle is a partition, or a whole disk with a medium protocol.
bool IsBlockDevice(efi::Handle handle) {
  const efi::DevicePath* path = GetDevicePath(handle);
  const efi::DevicePath* last = path;  // of an empty path, the node that ends it
  if (!WalkNodes(path, [&](const efi::DevicePath& node) { last = &node; })) return false;
  if (!Fdisk::IsKnownDevicePathNode(last->Type, last->SubType)) return false;
  if (const efi::HardDriveNode* partition = AsPartition(*last)) {
    return partition->PartitionNumber != 0;
  }
  Fdisk::ProtocolHolder block_io(efi::kBlockIoGuid, handle);
  if (!block_io.Open()) return false;
  block_io.Close();
  return true;
}

// Finds all devices that have a device path, in the firmware's order.
efi::Status FindDevices(std::vector<efi::Handle>& devices) {
  efi::Uintn size = 0;
  efi::Status status;
  do {  // again when a device has just come
    devices.resize(size / sizeof(efi::Handle));
    status = Platform::boot_services->LocateHandle(efi::kByProtocol, &efi::kDevicePathGuid, nullptr,
                                                   &size, devices.data());
  } while (status == efi::kBufferTooSmall && size > devices.size() * sizeof(efi::Handle));
  devices.resize(status == efi::kSuccess ? size / sizeof(efi::Handle) : 0);
  return status;
}

efi::Status FindBlockDevices(std::vector<efi::Handle>& devices) {
  const efi::Status status = FindDevices(devices);
  std::erase_if(devices, [](efi::Handle device) { return !IsBlockDevice(device); });
  return status;
}

// Lets the firmware's drivers look after all devices.
void ConnectDevices() {
  std::vector<efi::Handle> devices;
  FindDevices(devices);
  for (const efi::Handle device : devices)
    Platform::boot_services->ConnectController(device, nullptr, nullptr, true);
}

Common::Error SearchError(uint32_t line, const char* function, efi::Status status) {
  return Common::Error(kHere.Stored(line, function), {0x10D023, u"Cannot enumerate block devices."},
                       Fdisk::StatusError(kHere.Stored(line + 1, function), status));
}

Common::Error OpenDevice(efi::Handle handle, std::unique_ptr<Fdisk::SimpleDisk>& disk) {
  Common::Error error;
  disk = std::make_unique<Fdisk::BlockDevice>(handle, error);
  if (error.Code() == 0) return Common::NoError;
  disk.reset();
  return Common::Error(kHere.Stored(65, "SbOpenVolume"),
                       {0x10D020, u"Failed to create the device object."}, error);
}

}  // namespace

Common::Error SbGetVolumeCnt(uint32_t& count) {
  std::vector<efi::Handle> devices;
  const efi::Status status = FindBlockDevices(devices);
  count = uint32_t(devices.size());
  return status == efi::kSuccess ? Common::NoError : SearchError(30, "SbGetVolumeCnt", status);
}

Common::Error SbOpenVolume(uint32_t index, std::unique_ptr<Fdisk::SimpleDisk>& disk) {
  disk.reset();
  std::vector<efi::Handle> devices;
  const efi::Status status = FindBlockDevices(devices);
  if (status != efi::kSuccess) return SearchError(49, "SbOpenVolume", status);
  if (index == 0 || index > devices.size()) {
    return Common::Error(kHere.Stored(56), 0x10D01F, u"Index is out of range.");
  }
  return OpenDevice(devices[index - 1], disk);
}

Common::Error OpenVolumeByGuid(const efi::Guid& guid, std::unique_ptr<Fdisk::SimpleDisk>& disk) {
  // To start fast, firmware may know no other disk yet than the one that it boots from.
  for (const bool connect : {false, true}) {
    if (connect) ConnectDevices();
    std::vector<efi::Handle> devices;
    const efi::Status status = FindBlockDevices(devices);
    if (status != efi::kSuccess) return SearchError(86, "OpenVolumeByGuid", status);
    for (const efi::Handle device : devices) {
      bool found = false;
      WalkNodes(GetDevicePath(device), [&](const efi::DevicePath& node) {
        const efi::HardDriveNode* partition = AsPartition(node);
        found |= partition && partition->SignatureType == efi::kSignatureTypeGuid &&
                 memcmp(partition->Signature, &guid, sizeof(guid)) == 0;
      });
      if (found) return OpenDevice(device, disk);
    }
  }
  return Fdisk::StatusError(kHere.Stored(115), efi::kNotFound);
}
