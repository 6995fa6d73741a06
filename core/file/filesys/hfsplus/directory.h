#pragma once

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/hfsplus/catalog_file.h"

namespace hfsplus {

// An open folder. It looks up and changes its entries by name.
class HFSPlusDirectoryObject : public FileSystemDriver::DirectoryObject {
 public:
  HFSPlusDirectoryObject(HFSPlusDriver& driver, uint64_t id);

  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator() override;
  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(
      const std::u16string& name) override;
  uint64_t FindSubdir(const std::u16string& name) override;
  FilePtr Open(const std::u16string& name) override;
  FilePtr Open(FileSystemDriver::IteratorObject* entry) override;

  std::unique_ptr<FileSystemDriver::BackupObject> Backup(FileSystemDriver::IteratorObject* entry,
                                                         uint32_t options) override;

  FilePtr Create(const std::u16string& name) override;
  void Remove(const std::u16string& name) override;
  void RemoveDir(const std::u16string& name) override;
  void CreateDir(const std::u16string& name) override;
  void Rename(const std::u16string& name, DirectoryObject* target,
              const std::u16string& new_name) override;
  void Replace(const std::u16string& name, DirectoryObject* target,
               const std::u16string& new_name) override;
  void CreateHardLink(const std::u16string& new_name, DirectoryObject* directory,
                      const std::u16string& existing) override;
  void CreateSymLink(const std::u16string& name, const std::u16string& target) override;
  void SetDOSAttributes(const std::u16string& name, uint32_t attributes) override;
  void SetRawSecurity(const std::u16string& name, const void* data, uint32_t size) override;
  void SetUnixPermissions(const std::u16string& name, uint32_t mode) override;
  void SetUnixOwner(const std::u16string& name, uint32_t user, uint32_t group) override;
  void SetTime(const std::u16string& name, int64_t modification, int64_t creation,
               int64_t access) override;

 private:
  std::optional<CatalogFileRecord> FindEntry(const std::u16string& name);
  CatalogPlace PlaceOf(const std::u16string& name, const Common::Failure& failure);
  bool IsOpen(const CatalogFileRecord& record);
  void RemoveFile(const std::u16string& name, const CatalogPlace* heir);
  void SetAccessDate();
  template <class Change>
  void ChangeEntry(const std::u16string& name, Change&& change);

  // Returns the record of the entry with this name. Raises kFileNotFound when there is none.
  CatalogFileRecord GetEntry(const std::u16string& name);

  HFSPlusDriver& driver_;
  const uint32_t folder_id_;
};

}  // namespace hfsplus
