#pragma once

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/hfsplus/catalog_file.h"

namespace hfsplus {

// Walks the entries of a folder in the catalog's order. A hard link looks like the file behind it,
// and has only its name and number for itself.
class HFSPlusIteratorObject : public FileSystemDriver::IteratorObject {
 public:
  // Begins before the first entry.
  HFSPlusIteratorObject(HFSPlusDriver& driver, uint32_t folder_id);
  // Begins on an entry, with the name that the caller gave it.
  HFSPlusIteratorObject(HFSPlusDriver& driver, uint32_t folder_id, const std::u16string& name,
                        const CatalogFileRecord& record);

  bool Next() override;
  std::unique_ptr<file_identifier> GetIdentifier() override;
  const char16_t* FileName() override { return name_.c_str(); }
  uint64_t Size() override;
  uint64_t SizeOnDisk() override;
  uint32_t FileType() override;
  int64_t ModificationTime() override;
  int64_t StatusChangeTime() override;
  int64_t CreationTime() override;
  int64_t AccessTime() override;
  bool IsHidden() override;
  uint64_t InodeId() override { return record_.id; }
  uint64_t StartSector() override;
  uint32_t UnixPermissions() override { return Target().permissions.file_mode; }
  uint32_t GetRawSecurity(std::unique_ptr<uint8_t[]>& data) override;
  uint32_t HardLinkCount() override;
  uint32_t OwnerID() override { return Target().permissions.owner_id; }
  uint32_t GroupID() override { return Target().permissions.group_id; }
  uint32_t DeviceMajor() override { return DeviceNumbers() >> 16; }
  uint32_t DeviceMinor() override { return DeviceNumbers() & 0xFFFF; }
  const char16_t* SymbolicLinkTarget() override;

 private:
  const CatalogFileRecord& Target();
  uint32_t DeviceNumbers();

  HFSPlusDriver& driver_;
  const uint32_t folder_id_;
  uint64_t changes_ = 0;          // that the catalog counted when the next two were right
  std::optional<uint32_t> left_;  // counts the entries that must follow, while that is known
  RecordPosition position_;       // of the entry; empty until a step needs it
  std::u16string stored_name_;
  std::u16string name_;
  CatalogFileRecord record_{};
  std::optional<CatalogFileRecord> target_;  // the file behind a hard link
  std::u16string link_target_;
};

}  // namespace hfsplus
