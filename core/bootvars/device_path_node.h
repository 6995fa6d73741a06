#pragma once

#include "core/bootvars/bytes.h"
#include "core/common/error.h"
#include "platform/uefi/uefi.h"

namespace Uefi {

// One node of a device path, kept as its bytes, so that what nobody changes comes back as it was.
class EfiDevicePathNode {
 public:
  const efi::DevicePath& GetHeader() const { return As<efi::DevicePath>(); }
  bool Is(uint8_t type, uint8_t subtype) const {
    return GetHeader().Type == type && GetHeader().SubType == subtype;
  }
  bool IsEnd() const { return GetHeader().Type == efi::kEndNode; }  // of a path or of an instance

  // Gives the node as one of the firmware's structures. It must be a node of that kind.
  template <typename Structure>
  Structure& As() {
    return *reinterpret_cast<Structure*>(bytes_.data());
  }
  template <typename Structure>
  const Structure& As() const {
    return *reinterpret_cast<const Structure*>(bytes_.data());
  }

  // Answers the path that a File node holds.
  std::u16string GetPath() const;

  const Bytes& GetBytes() const { return bytes_; }

  template <typename Structure>
  static EfiDevicePathNode From(const Structure& structure) {
    EfiDevicePathNode node{Bytes()};
    Append(node.bytes_, structure);
    return node;
  }
  // Makes a File node. The length in its header wraps when the path is too long for a node.
  static EfiDevicePathNode File(const std::u16string& path);

 private:
  explicit EfiDevicePathNode(Bytes bytes) : bytes_(std::move(bytes)) {}
  friend Common::Error GetEfiDevicePathNode(std::vector<EfiDevicePathNode>& nodes,
                                            ByteReader& reader);

  Bytes bytes_;  // a whole header at least, and the whole structure of a kind that is known here
};

// Reads one node and appends it. On failure the reader stays where it was. What follows the path
// doesn't stop a node: its reader has to add up the lengths.
Common::Error GetEfiDevicePathNode(std::vector<EfiDevicePathNode>& nodes, ByteReader& reader);

}  // namespace Uefi
