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
  // Directories of the system count as not existing, except for the root.
  NTFSDirectory(NTFSDriver& driver, uint64_t id);

  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator() override;
  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(
      const std::u16string& name) override;
  uint64_t FindSubdir(const std::u16string& name) override;
  FilePtr Open(const std::u16string& name) override;
  FilePtr Open(FileSystemDriver::IteratorObject* entry) override;
  uint32_t GetReparsePoint(const char16_t* name, void* buffer, uint32_t size) override;
  std::unique_ptr<FileSystemDriver::BackupObject> Backup(FileSystemDriver::IteratorObject* entry,
                                                         uint32_t options) override;
  std::unique_ptr<file_restore_object> Restore(uint32_t options) override;

  FilePtr Create(const std::u16string& name) override;
  void Remove(const std::u16string& name) override;
  void RemoveDir(const std::u16string& name) override;
  void CreateDir(const std::u16string& name) override;
  void Rename(const std::u16string& name, FileSystemDriver::DirectoryObject* target,
              const std::u16string& new_name) override;
  void Replace(const std::u16string& name, FileSystemDriver::DirectoryObject* target,
               const std::u16string& new_name) override;
  void CreateHardLink(const std::u16string& new_name, FileSystemDriver::DirectoryObject* directory,
                      const std::u16string& existing) override;
  // Makes a junction: an empty directory that stands for another.
  void CreateSymLink(const std::u16string& name, const std::u16string& target) override;
  void SetDOSAttributes(const std::u16string& name, uint32_t attributes) override;
  void SetRawSecurity(const std::u16string& name, const void* data, uint32_t size) override;
  void SetTime(const std::u16string& name, int64_t modification, int64_t creation,
               int64_t access) override;
  void SetShortName(const std::u16string& name, const char16_t* short_name) override;

  // Renews what the directory tells beside the name of a file that has changed.
  void UpdateIndexEntry(const NTFSFileObject& file, const NameValue& name);

  // --- For cursors

  ITreeT& Tree();
  // Finds any of a file's names, a short one too; the exact spelling is preferred. Raises 0x40011.
  ITreeT::Position FindFile(const std::u16string& name);

 private:
  FilePtr OpenAsFile(const IndexEntry& entry);
  void CheckNewName(const std::u16string& name) const;
  void AddMissingNames(BaseFileRecord& file, Bytes key);
  ITreeT::Position FindForChange(const std::u16string& name);
  FileRecordRef OpenRecord(const std::u16string& name);
  FileRecordRef CreateObject(const std::u16string& name, bool is_directory);
  void RemoveLink(const ITreeT::Position& position);
  void Move(const std::u16string& name, NTFSDirectory& target, const std::u16string& new_name,
            bool replaces);

  NTFSDriver& driver_;
  const NameCollation collation_;
  std::optional<ITreeT> tree_;  // opened when it's needed first
};

bool HasEntries(BaseFileRecord& directory);

}  // namespace ntfs
