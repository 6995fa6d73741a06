#pragma once

#include <optional>
#include <string>

#include "core/file/filesys/extfs/inode.h"

namespace extfs {

// An entry that was found, free of the block that it lies in.
struct DirectoryEntry {
  uint32_t inode_index;
  FileTypeCode type;  // kUnknownType when only the inode tells
  uint32_t block;     // of the directory; helps to find the entry again
  std::string name;   // as stored
};

// Walks the entries of a directory as they lie, and checks them and their blocks on the way. Free
// entries and those of hidden inodes are passed over.
class EntryScan {
 public:
  // Over the directory's blocks from `first` to before `end`, as far as there are any.
  EntryScan(ExtfsDriver& driver, const InodeRef& directory, uint64_t first = 0,
            uint64_t end = UINT64_MAX);

  bool Next(bool skip_dots);  // false at the end
  // Of the entry that the scan stands on.
  std::string_view Name() const;
  DirectoryEntry Entry() const;

 private:
  void ReadBlock();
  const EntryHeader& Header() const;
  bool ValidEntry(bool skip_dots) const;

  ExtfsDriver& driver_;
  const InodeRef directory_;
  const uint64_t end_;  // in bytes, like the positions
  uint64_t position_;
  uint64_t next_position_;
  FileSystemBufferHolder::BufferRef block_;
};

class ExtfsDirectory : public FileSystemDriver::DirectoryObject {
 public:
  ExtfsDirectory(ExtfsDriver& driver, uint64_t id);

  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator() override;
  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(
      const std::u16string& name) override;
  std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(const file_identifier& id) override;
  uint64_t FindSubdir(const std::u16string& name) override;
  uint64_t FindSubdir(FileSystemDriver::IteratorObject& entry) override;
  FilePtr Open(const std::u16string& name) override;
  FilePtr Open(FileSystemDriver::IteratorObject* entry) override;
  FilePtr Open(const file_identifier& id) override;

 private:
  // The block is looked through first.
  std::optional<DirectoryEntry> FindEntry(std::string_view name, uint32_t likely_block = 0);
  std::optional<DirectoryEntry> FindEntry(const file_identifier& id);
  std::optional<DirectoryEntry> ScanEntries(std::string_view name, uint64_t first, uint64_t end);
  // Raises kFileNotFound when there is none.
  DirectoryEntry GetEntry(const std::u16string& name);
  uint64_t SubdirectoryId(const DirectoryEntry& entry);
  FilePtr OpenEntry(const DirectoryEntry& entry);

  ExtfsDriver& driver_;
  const InodeRef inode_;
};

}  // namespace extfs
