#pragma once

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/hfsplus/catalog_file.h"

namespace hfsplus {

class HFSPlusDirectoryObject : public FileSystemDriver::DirectoryObject {
 public:
  HFSPlusDirectoryObject(HFSPlusDriver& driver, uint64_t id);

  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator() override;
  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(
      const std::u16string& name) override;
  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(const file_identifier& id) override;
  uint64_t FindSubdir(const std::u16string& name) override;
  FilePtr Open(const std::u16string& name) override;
  FilePtr Open(FileSystemDriver::IteratorObject* entry) override;
  FilePtr Open(const file_identifier& id) override;

 private:
  // Raises kFileNotFound when there is none.
  CatalogFileRecord GetEntry(const std::u16string& name);

  HFSPlusDriver& driver_;
  const uint32_t folder_id_;
};

}  // namespace hfsplus
