#pragma once

#include <optional>

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/file_object.h"
#include "core/file/filesys/ntfs/index.h"
#include "core/file/filesys/ntfs/names.h"

namespace ntfs {

class NTFSDirectory : public FileSystemDriver::DirectoryObject, public NTFSFileObject {
 public:
  // Directories of the system, which have no id but the root's, count as not existing.
  NTFSDirectory(NTFSDriver& driver, uint64_t id);

  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator() override;
  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(
      const std::u16string& name) override;
  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(const file_identifier& id) override;
  uint64_t FindSubdir(const std::u16string& name) override;
  FilePtr Open(const std::u16string& name) override;
  FilePtr Open(FileSystemDriver::IteratorObject* entry) override;
  FilePtr Open(const file_identifier& id) override;
  uint32_t GetReparsePoint(const char16_t* name, void* buffer, uint32_t size) override;

  // --- For cursors

  ITreeT& Tree();
  // By any of a file's names, a short one too; the exact spelling is preferred. Raises 0x40011.
  ITreeT::Position FindFile(const std::u16string& name);

 private:
  FilePtr OpenAsFile(const IndexEntry& entry);

  NTFSDriver& driver_;
  const NameCollation collation_;
  std::optional<ITreeT> tree_;  // opened when it's needed first
};

}  // namespace ntfs
