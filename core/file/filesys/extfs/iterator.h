#pragma once

#include "core/file/filesys/extfs/directory.h"

namespace extfs {

// Describes one entry. Its inode is read when a question needs it.
class ExtfsBaseIterator : public FileSystemDriver::IteratorObject {
 public:
  ExtfsBaseIterator(ExtfsDriver& driver, uint64_t directory_id, const DirectoryEntry& entry);

  uint64_t DirectoryId() const { return directory_id_; }

  bool Next() override;
  std::unique_ptr<file_identifier> GetIdentifier() override;
  const char16_t* FileName() override { return name_.c_str(); }
  uint64_t Size() override { return Inode().GetSize(); }
  uint64_t SizeOnDisk() override { return Inode().GetSizeOnDisk(); }
  uint32_t FileType() override;
  int64_t ModificationTime() override { return Inode().GetModificationTime(); }
  int64_t StatusChangeTime() override { return Inode().GetChangeTime(); }
  int64_t CreationTime() override { return Inode().GetCreationTime(); }
  int64_t AccessTime() override { return Inode().GetAccessTime(); }
  bool IsHidden() override { return entry_.name.starts_with('.'); }
  uint64_t InodeId() override { return entry_.inode_index; }
  uint64_t StartSector() override { return Inode().GetStartSector(); }
  uint32_t UnixPermissions() override { return Inode().Record().mode & 0xFFF; }
  uint32_t HardLinkCount() override { return Inode().GetLinkCount(); }
  uint32_t OwnerID() override { return Inode().GetOwnerId(); }
  uint32_t GroupID() override { return Inode().GetGroupId(); }
  uint32_t DeviceMajor() override { return Inode().GetDeviceMajor(); }
  uint32_t DeviceMinor() override { return Inode().GetDeviceMinor(); }
  const char16_t* SymbolicLinkTarget() override;

 protected:
  void Describe(const DirectoryEntry& entry);

 private:
  ExtfsInode& Inode();

  ExtfsDriver& driver_;
  const uint64_t directory_id_;
  DirectoryEntry entry_;
  std::u16string name_;
  std::u16string target_;
  InodeRef inode_;
};

// Walks a whole directory.
class ExtfsIterator : public ExtfsBaseIterator {
 public:
  // The scan stands on the first entry.
  ExtfsIterator(ExtfsDriver& driver, uint64_t directory_id, EntryScan scan)
      : ExtfsBaseIterator(driver, directory_id, scan.Entry()), scan_(std::move(scan)) {}

  bool Next() override;

 private:
  EntryScan scan_;
};

}  // namespace extfs
