#pragma once

#include <string>
#include <vector>

#include "core/bootvars/bytes.h"
#include "core/bootvars/device_path_node.h"
#include "core/common/error.h"

namespace Uefi {

// What a boot entry starts: a description for people and the device path of an image. A new object
// is an active entry without either.
//
// The path can tell the partition (a Hard Drive node) and the file on it (a File node). A getter
// whose node is missing answers 0x12F0005, one for the other kind of partition table 0x12F0007.
class LoadOptions {
 public:
  const std::u16string& GetDescription() const { return description_; }
  Common::Error GetPath(std::u16string& path) const;
  Common::Error GetPartitionGUID(efi::Guid& guid) const;
  Common::Error GetPartitionStart(uint64_t& start) const;  // in blocks, like the size
  Common::Error GetPartitionSize(uint64_t& size) const;
  Common::Error GetNtSignature(uint32_t& signature) const;
  Common::Error GetPartitionNumber(uint32_t& number) const;
  Common::Error GetDiskType(uint32_t& type) const;

  // New nodes go to the end of the path: set the partition before the file. The first setter
  // decides which kind of partition the node tells, an MBR's for the signature and else a GPT's.
  void SetDescription(const std::u16string& description) { description_ = description; }
  void SetPath(const std::u16string& path);
  void SetPartitionGUID(const efi::Guid& guid);
  void SetNtSignature(uint32_t signature);
  void SetPartitionStart(uint64_t start);
  void SetPartitionSize(uint64_t size);
  void SetPartitionNumber(uint32_t number);
  // Takes over all that the other object tells about the partition.
  Common::Error FixHardDriveDevicePathFromTemplate(const LoadOptions& other);

  // These read and write the stored form. `Fill` is for a new object and leaves the reader at the
  // entry's additional info.
  Common::Error Fill(ByteReader& reader);
  Common::Error Serialize(Bytes& record) const;
  // Tells whether the firmware could start this.
  Common::Error Verify() const;

  void Dump(std::u16string& text) const;

 private:
  const EfiDevicePathNode* FindNode(uint8_t subtype) const;  // the first media node of this kind
  const efi::HardDriveNode* FindHardDrive() const;
  // Answers the path's own node of this kind, or puts the given one before the path's end.
  EfiDevicePathNode& GetOrAddNode(const EfiDevicePathNode& node);
  efi::HardDriveNode& GetOrAddHardDrive(uint8_t mbr_type, uint8_t signature_type);
  efi::HardDriveNode& GetOrAddGptHardDrive();

  uint32_t attributes_ = efi::kLoadOptionActive;
  std::u16string description_;
  std::vector<EfiDevicePathNode> nodes_;
  Bytes extra_path_bytes_;  // behind a complete path, still part of its list
};

inline constexpr uint32_t kMbrDisk = 2;
inline constexpr uint32_t kGptDisk = 8;
inline constexpr uint32_t kOtherDisk = 0x8000;

}  // namespace Uefi
