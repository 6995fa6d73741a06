#pragma once

#include "core/file/filesys/ntfs/index.h"

namespace ntfs {

// A descriptor is stored in a block of 256 KiB, behind a header.
inline constexpr uint32_t kMaxDescriptorSize = 0x40000 - 20;

// The security descriptors of all files. Each is stored once, and files know it by its number.
class SecureStorage {
 public:
  explicit SecureStorage(FileRecordRef record);

  std::vector<uint8_t> ReadSecurityDescriptor(uint32_t id);
  // Stores a descriptor unless it's there already. Returns its id.
  uint32_t WriteSecurityDescriptor(Bytes descriptor);

 private:
  const FileRecordRef record_;
  const AttributeRef data_;
  ITreeT by_id_;
  ITreeT by_hash_;
};

}  // namespace ntfs
