#pragma once

#include "core/file/filesys/ntfs/directory.h"

namespace ntfs {

// Walks a directory in the order of its names. Tells what the directory knows of an entry, and
// reads the file's record only for the rest.
class NTFSIterator : public FileSystemDriver::IteratorObject {
 public:
  // Tells whether listings leave the entry out, as they do with files of the system, with those
  // that the driver's filter excludes, and with short names, which files have beside their long
  // ones.
  static bool IsHiddenEntry(NTFSDriver& driver, const IndexEntry& entry);

  NTFSIterator(NTFSDirectory& directory, ITreeT::Position position)
      : directory_(&directory), position_(std::move(position)) {
    KeepEntry();
  }

  // Returns the current entry. When others have changed the directory since, it's as it was when
  // the cursor came to it.
  const IndexEntry& Entry();

  bool Next() override;
  std::unique_ptr<file_identifier> GetIdentifier() override;
  const char16_t* FileName() override;
  uint64_t Size() override { return Name().size; }
  uint64_t SizeOnDisk() override { return Name().allocated; }
  uint32_t FileType() override;
  int64_t ModificationTime() override;
  int64_t StatusChangeTime() override;
  int64_t CreationTime() override;
  int64_t AccessTime() override;
  bool IsHidden() override { return Name().attributes & kHiddenFile; }
  uint64_t InodeId() override { return Entry().file_reference; }
  uint64_t StartSector() override;
  const char16_t* ShortName() override;
  uint32_t DOSAttributes() override;
  uint32_t GetRawSecurity(std::unique_ptr<uint8_t[]>& data) override;
  uint32_t HardLinkCount() override;
  const char16_t* SymbolicLinkTarget() override;

 private:
  const ntfs::FileName& Name() { return NameOf(KeyOf(Entry())); }
  FileRecordRef OpenRecord();
  uint32_t GetReparseTag();
  void KeepEntry();
  bool FindAgain();

  const boost::intrusive_ptr<NTFSDirectory> directory_;
  ITreeT::Position position_;
  uint64_t generation_ = 0;  // of the directory, to which the position belongs
  LooseEntry entry_;
  std::u16string name_;
  std::u16string short_name_;
  std::u16string target_;
};

}  // namespace ntfs
