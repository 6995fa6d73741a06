/*
 * Declares what a directory listing hands out: a description of one entry, and a subclass that
 * moves it along a scan. Most getters pass through Fields(), so the first of them for an entry can
 * read from the disk and raise an error, while names and inode numbers come from the entry at
 * hand.
 */
#pragma once

#include <optional>

#include "core/file/filesys/extfs/directory.h"

namespace extfs {

// Describes one entry. Its inode is read when a question needs it, and isn't held: whoever lists a
// directory may remove its files on the way.
class ExtfsBaseIterator : public FileSystemDriver::IteratorObject {
 public:
  ExtfsBaseIterator(ExtfsDriver& driver, uint64_t directory_id, const DirectoryEntry& entry);

  uint64_t DirectoryId() const { return directory_id_; }

  // Raises kNotSupported here, as a single entry has no successor.
  bool Next() override;
  std::unique_ptr<file_identifier> GetIdentifier() override;
  // The pointer holds until Describe() replaces the name.
  const char16_t* FileName() override { return name_.c_str(); }
  uint64_t Size() override { return Fields().GetSize(); }
  uint64_t SizeOnDisk() override { return Fields().GetSizeOnDisk(); }
  uint32_t FileType() override;
  int64_t ModificationTime() override { return Fields().GetModificationTime(); }
  int64_t StatusChangeTime() override { return Fields().GetChangeTime(); }
  int64_t CreationTime() override { return Fields().GetCreationTime(); }
  int64_t AccessTime() override { return Fields().GetAccessTime(); }
  bool IsHidden() override { return entry_.name.starts_with('.'); }
  uint64_t InodeId() override { return entry_.inode_index; }
  uint64_t StartSector() override { return Fields().GetStartSector(); }
  // Cuts off the type bits, which FileType() reports.
  uint32_t UnixPermissions() override { return Fields().Record().mode & 0xFFF; }
  uint32_t HardLinkCount() override { return Fields().GetLinkCount(); }
  uint32_t OwnerID() override { return Fields().GetOwnerId(); }
  uint32_t GroupID() override { return Fields().GetGroupId(); }
  uint32_t DeviceMajor() override { return Fields().GetDeviceMajor(); }
  uint32_t DeviceMinor() override { return Fields().GetDeviceMinor(); }
  const char16_t* SymbolicLinkTarget() override;

 protected:
  // Must be called for each new entry, or the getters would go on answering from the previous
  // inode.
  void Describe(const DirectoryEntry& entry);

 private:
  const InodeFields& Fields();

  ExtfsDriver& driver_;
  const uint64_t directory_id_;
  DirectoryEntry entry_;
  std::u16string name_;
  std::u16string target_;
  // Empty until Fields() is first called for the current entry.
  std::optional<InodeFields> fields_;
};

// Walks a whole directory.
class ExtfsIterator : public ExtfsBaseIterator {
 public:
  // Takes a scan that stands on the first entry.
  ExtfsIterator(ExtfsDriver& driver, uint64_t directory_id, EntryScan scan)
      : ExtfsBaseIterator(driver, directory_id, scan.Entry()), scan_(std::move(scan)) {}

  bool Next() override;

 private:
  // Moved here only after the base class has copied its entry, as bases are initialised before
  // members.
  EntryScan scan_;
};

}  // namespace extfs
