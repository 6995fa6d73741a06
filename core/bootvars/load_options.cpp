#include "core/bootvars/load_options.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <cstring>

#include "core/bootvars/errors.h"
#include "core/bootvars/text_dump.h"

namespace Uefi {
namespace {

constexpr Common::StoredSource kHere = kLoadOptionsSource;

// The variable begins with this. The description, the path list and whatever else it holds follow.
struct LoadOptionHeader {
  boost::endian::little_uint32_t attributes;
  boost::endian::little_uint16_t path_list_length;
};
static_assert(sizeof(LoadOptionHeader) == 6);

}  // namespace

Common::Error LoadOptions::Fill(ByteReader& reader) {
  Bytes bytes;
  if (!reader.ReadBytes(bytes, sizeof(LoadOptionHeader)) || !reader.ReadWideString(description_)) {
    return Common::Error(kHere.Stored(290), kInvalidEntry);
  }
  LoadOptionHeader header;
  memcpy(&header, bytes.data(), sizeof(header));
  attributes_ = header.attributes;
  size_t left = header.path_list_length;
  while (left != 0) {
    const Common::Error error = GetEfiDevicePathNode(nodes_, reader);
    if (error.Code() != 0) {
      if (nodes_.empty() || !nodes_.back().IsEnd()) return error;
      // A list that the variable cuts short must not come back shorter than it claims to be.
      return reader.ReadBytes(extra_path_bytes_, left)
                 ? Common::NoError
                 : Common::Error(kHere.Stored(290), kInvalidEntry);
    }
    const size_t length = nodes_.back().GetBytes().size();
    if (length > left) return Common::Error(kHere.Stored(298), kIncorrectBootPath);
    left -= length;
  }
  return Common::NoError;
}

Common::Error LoadOptions::Serialize(Bytes& record) const {
  Bytes list;
  for (const EfiDevicePathNode& node : nodes_) {
    list.insert(list.end(), node.GetBytes().begin(), node.GetBytes().end());
  }
  list.insert(list.end(), extra_path_bytes_.begin(), extra_path_bytes_.end());
  // A list that fits has no node whose own length wrapped.
  if (list.size() > UINT16_MAX) return Common::Error(kHere.Stored(316), kInvalidEntry);

  Append(record, LoadOptionHeader{attributes_, uint16_t(list.size())});
  AppendWideString(record, description_.c_str());
  record.insert(record.end(), list.begin(), list.end());
  return Common::NoError;
}

Common::Error LoadOptions::Verify() const {
  if (description_.empty()) return Common::Error(kHere.Stored(350), kInvalidEntry);
  std::u16string path;
  const Common::Error no_path = GetPath(path);
  if (!FindHardDrive() || no_path.Code() != 0) return Common::NoError;
  if (path.empty()) return Common::Error(kHere.Stored(359), kInvalidEntry);

  efi::Guid guid;
  if (GetPartitionGUID(guid).Code() == 0 && guid != efi::Guid{}) return Common::NoError;
  uint32_t signature;
  const Common::Error error = GetNtSignature(signature);
  if (error.Code() == 0) return Common::NoError;
  return Common::Error(kHere.Stored(368), kInvalidEntry, error);
}

Common::Error LoadOptions::GetPath(std::u16string& path) const {
  const EfiDevicePathNode* node = FindNode(efi::kFilePathSubType);
  if (!node) return Common::Error(kHere.Stored(404), kIncorrectBootPath);
  path = node->GetPath();
  return Common::NoError;
}

Common::Error LoadOptions::GetPartitionGUID(efi::Guid& guid) const {
  uint32_t type;
  const Common::Error error = GetDiskType(type);
  if (error.Code() != 0) return error;
  if (type != kGptDisk) return Common::Error(kHere.Stored(418), kIncorrectBootSignature);
  memcpy(&guid, FindHardDrive()->Signature, sizeof(guid));
  return Common::NoError;
}

Common::Error LoadOptions::GetPartitionStart(uint64_t& start) const {
  const efi::HardDriveNode* node = FindHardDrive();
  if (!node) return Common::Error(kHere.Stored(432), kIncorrectBootPath);
  start = node->PartitionStart;
  return Common::NoError;
}

Common::Error LoadOptions::GetPartitionSize(uint64_t& size) const {
  const efi::HardDriveNode* node = FindHardDrive();
  if (!node) return Common::Error(kHere.Stored(442), kIncorrectBootPath);
  size = node->PartitionSize;
  return Common::NoError;
}

Common::Error LoadOptions::GetPartitionNumber(uint32_t& number) const {
  const efi::HardDriveNode* node = FindHardDrive();
  if (!node) return Common::Error(kHere.Stored(452), kIncorrectBootPath);
  number = node->PartitionNumber;
  return Common::NoError;
}

Common::Error LoadOptions::GetNtSignature(uint32_t& signature) const {
  uint32_t type;
  const Common::Error error = GetDiskType(type);
  if (error.Code() != 0) return error;
  if (type != kMbrDisk) return Common::Error(kHere.Stored(466), kIncorrectBootSignature);
  signature = boost::endian::load_little_u32(FindHardDrive()->Signature);
  return Common::NoError;
}

Common::Error LoadOptions::GetDiskType(uint32_t& type) const {
  const efi::HardDriveNode* node = FindHardDrive();
  if (!node) return Common::Error(kHere.Stored(480), kIncorrectBootPath);
  type = node->SignatureType == efi::kSignatureTypeMbr    ? kMbrDisk
         : node->SignatureType == efi::kSignatureTypeGuid ? kGptDisk
                                                          : kOtherDisk;
  return Common::NoError;
}

void LoadOptions::SetPath(const std::u16string& path) {
  const EfiDevicePathNode node = EfiDevicePathNode::File(path);
  GetOrAddNode(node) = node;
}

void LoadOptions::SetPartitionGUID(const efi::Guid& guid) {
  memcpy(GetOrAddGptHardDrive().Signature, &guid, sizeof(guid));
}

void LoadOptions::SetNtSignature(uint32_t signature) {
  boost::endian::store_little_u32(
      GetOrAddHardDrive(efi::kMbrTypePcat, efi::kSignatureTypeMbr).Signature, signature);
}

void LoadOptions::SetPartitionStart(uint64_t start) {
  GetOrAddGptHardDrive().PartitionStart = start;
}

void LoadOptions::SetPartitionSize(uint64_t size) {
  GetOrAddGptHardDrive().PartitionSize = size;
}

void LoadOptions::SetPartitionNumber(uint32_t number) {
  GetOrAddGptHardDrive().PartitionNumber = number;
}

Common::Error LoadOptions::FixHardDriveDevicePathFromTemplate(const LoadOptions& other) {
  const EfiDevicePathNode* node = other.FindNode(efi::kHardDriveSubType);
  if (!node) return Common::Error(kHere.Stored(269), kIncorrectBootPath);
  GetOrAddNode(*node) = *node;
  return Common::NoError;
}

void LoadOptions::Dump(std::u16string& text) const {
  DumpLoadOptions(*this, text);
}

const EfiDevicePathNode* LoadOptions::FindNode(uint8_t subtype) const {
  for (const EfiDevicePathNode& node : nodes_) {
    if (node.Is(efi::kMediaNode, subtype)) return &node;
  }
  return nullptr;
}

const efi::HardDriveNode* LoadOptions::FindHardDrive() const {
  const EfiDevicePathNode* node = FindNode(efi::kHardDriveSubType);
  return node ? &node->As<efi::HardDriveNode>() : nullptr;
}

EfiDevicePathNode& LoadOptions::GetOrAddNode(const EfiDevicePathNode& node) {
  const auto same = std::find_if(nodes_.begin(), nodes_.end(), [&](const EfiDevicePathNode& mine) {
    return mine.Is(node.GetHeader().Type, node.GetHeader().SubType);
  });
  if (same != nodes_.end()) return *same;
  auto end = std::find_if(nodes_.begin(), nodes_.end(),
                          [](const EfiDevicePathNode& mine) { return mine.IsEnd(); });
  if (end == nodes_.end()) {
    end = nodes_.insert(end, EfiDevicePathNode::From(efi::DevicePath{
                                 efi::kEndNode, efi::kEndEntireSubType, sizeof(efi::DevicePath)}));
  }
  return *nodes_.insert(end, node);
}

efi::HardDriveNode& LoadOptions::GetOrAddHardDrive(uint8_t mbr_type, uint8_t signature_type) {
  efi::HardDriveNode node{};
  node.Header = {efi::kMediaNode, efi::kHardDriveSubType, sizeof(node)};
  node.MBRType = mbr_type;
  node.SignatureType = signature_type;
  return GetOrAddNode(EfiDevicePathNode::From(node)).As<efi::HardDriveNode>();
}

efi::HardDriveNode& LoadOptions::GetOrAddGptHardDrive() {
  return GetOrAddHardDrive(efi::kMbrTypeGpt, efi::kSignatureTypeGuid);
}

}  // namespace Uefi
