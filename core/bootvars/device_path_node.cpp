#include "core/bootvars/device_path_node.h"

#include <cstring>

#include "core/bootvars/errors.h"

namespace Uefi {
namespace {

// Answers the line that names what is wrong with the node, or 0.
uint32_t FindFault(const efi::DevicePath& header, std::span<const uint8_t> node) {
  if (header.Type == efi::kEndNode) return node.size() < sizeof(efi::DevicePath) ? 190 : 0;
  if (header.Type == efi::kMediaNode && header.SubType == efi::kHardDriveSubType) {
    return node.size() < sizeof(efi::HardDriveNode) ? 157 : 0;
  }
  if (header.Type == efi::kMediaNode && header.SubType == efi::kFilePathSubType) {
    std::u16string path;
    if (node.size() < sizeof(efi::FilePathNode) + sizeof(char16_t)) return 108;
    return ByteReader(node.subspan(sizeof(efi::FilePathNode))).ReadWideString(path) ? 0 : 114;
  }
  return node.size() < sizeof(efi::DevicePath) ? 212 : 0;
}

}  // namespace

std::u16string EfiDevicePathNode::GetPath() const {
  std::u16string path;
  ByteReader(std::span(bytes_).subspan(sizeof(efi::FilePathNode))).ReadWideString(path);
  return path;
}

EfiDevicePathNode EfiDevicePathNode::File(const std::u16string& path) {
  EfiDevicePathNode node =
      From(efi::DevicePath{efi::kMediaNode, efi::kFilePathSubType, uint16_t(0)});
  AppendWideString(node.bytes_, path.c_str());
  node.As<efi::DevicePath>().Length = uint16_t(node.bytes_.size());
  return node;
}

Common::Error GetEfiDevicePathNode(std::vector<EfiDevicePathNode>& nodes, ByteReader& reader) {
  const std::span<const uint8_t> rest = reader.Rest();
  efi::DevicePath header;
  if (rest.size() < sizeof(header))
    return Common::Error(kLoadOptionsSource.Stored(227), kInvalidEntry);
  memcpy(&header, rest.data(), sizeof(header));
  if (header.Length > rest.size())
    return Common::Error(kLoadOptionsSource.Stored(231), kInvalidEntry);
  if (const uint32_t line = FindFault(header, rest.first(header.Length))) {
    return Common::Error(kLoadOptionsSource.Stored(line, "CreateInstance"), kInvalidEntry);
  }
  Bytes bytes;
  reader.ReadBytes(bytes, header.Length);
  nodes.push_back(EfiDevicePathNode(std::move(bytes)));
  return Common::NoError;
}

}  // namespace Uefi
