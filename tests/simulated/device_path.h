/*
 * Builds a UEFI device path as one string of bytes. The methods for particular nodes form the data
 * and hand it to Add, which puts the header before it and returns the path for the next call. The
 * bytes hold the end node from the start, so the path is complete after each step.
 */
#pragma once

#include <cstring>
#include <string>

#include "platform/uefi/uefi.h"

namespace Simulated {

// A complete device path, built node by node:
//   Simulated::DevicePath().HardDrive(2, partition).File(u"\\EFI\\BOOT\\BOOTIA32.EFI")
class DevicePath {
 public:
  // `data` is what follows the node's header.
  DevicePath& Add(uint8_t type, uint8_t subtype, std::string_view data) {
    // The length counts the header too: six bytes of data make a node of 10.
    const efi::DevicePath header{type, subtype, uint16_t(sizeof(header) + data.size())};
    std::string node(reinterpret_cast<const char*>(&header), sizeof(header));
    node += data;
    // The new node goes before the four bytes of the end node, so nodes stand in the order of the
    // calls.
    bytes_.insert(bytes_.size() - sizeof(efi::DevicePath), node);
    return *this;
  }

  DevicePath& File(std::u16string_view name) {
    std::string path(reinterpret_cast<const char*>(name.data()), name.size() * sizeof(char16_t));
    path.append(sizeof(char16_t), '\0');
    return Add(efi::kMediaNode, efi::kFilePathSubType, path);
  }

  DevicePath& HardDrive(uint32_t number, const efi::Guid& partition) {
    efi::HardDriveNode node{};
    node.PartitionNumber = number;
    std::memcpy(node.Signature, &partition, sizeof(partition));
    node.MBRType = efi::kMbrTypeGpt;
    node.SignatureType = efi::kSignatureTypeGuid;
    return Add(efi::kMediaNode, efi::kHardDriveSubType,
               {reinterpret_cast<const char*>(&node) + sizeof(node.Header),
                sizeof(node) - sizeof(node.Header)});
  }

  DevicePath& Sata(char port) {
    const char data[] = {port, 0, '\xFF', '\xFF', 0, 0};
    return Add(efi::kMessagingNode, efi::kSataSubType, {data, sizeof(data)});
  }

  // Both are valid until the path changes.
  efi::DevicePath* Get() { return reinterpret_cast<efi::DevicePath*>(bytes_.data()); }
  const std::string& Bytes() const { return bytes_; }

 private:
  std::string bytes_{"\x7F\xFF\x04\x00", 4};  // the end node
};

}  // namespace Simulated
