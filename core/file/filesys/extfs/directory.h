#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/file/filesys/extfs/inode.h"
#include "core/file/filesys/framework/directory_names.h"

namespace extfs {

inline std::string_view NameOf(const EntryHeader& entry) {
  return {reinterpret_cast<const char*>(&entry + 1), entry.name_length};
}

// The place where an entry lies, and can be changed.
struct EntryPlace {
  FileSystemBufferHolder::BufferRef block;
  uint32_t index;  // of the block in the directory
  uint32_t offset;

  const EntryHeader& Header() const { return block.At<EntryHeader>(offset); }
  EntryHeader& Change() { return block.Change<EntryHeader>(offset); }
  uint64_t Position() const { return index * block.Size() + offset; }
  bool operator==(const EntryPlace& other) const {
    return block.FirstBlock() == other.block.FirstBlock() && offset == other.offset;
  }
};

// A copy of an entry that was found, which doesn't hold the entry's block.
struct DirectoryEntry {
  uint32_t inode_index;
  FileTypeCode type;  // kUnknownType when only the inode tells
  uint32_t block;     // of the directory
  uint32_t offset;    // in the block
  std::string name;   // as stored
};

// Walks the entries of a directory as they lie, and checks them and their blocks on the way. Free
// entries and those of hidden inodes are passed over.
class EntryScan {
 public:
  // Walks the directory's blocks from `first` to before `end`, as far as there are any.
  EntryScan(ExtfsDriver& driver, const InodeRef& directory, uint64_t first = 0,
            uint64_t end = UINT64_MAX);

  bool Next(bool skip_dots);  // false at the end
  bool NextRecord();          // passes over nothing
  // These tell of the entry that the scan stands on.
  const EntryHeader& Header() const { return *header_; }
  std::string_view Name() const { return NameOf(Header()); }
  DirectoryEntry Entry() const;
  EntryPlace Place() const { return {block_, uint32_t(next_block_ - 1), offset_}; }
  bool IsLastInBlock() const { return next_offset_ == block_.Size(); }

 private:
  void ReadBlock();
  void CheckEntry() const;

  ExtfsDriver& driver_;
  const InodeRef directory_;
  const uint64_t end_;  // the block before which the walk ends
  uint64_t next_block_;
  FileSystemBufferHolder::BufferRef block_;
  const EntryHeader* header_ = nullptr;
  uint32_t offset_ = 0;
  uint32_t next_offset_;  // of the next entry in the block, or the block's end
  bool is_checked_ = false;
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

  std::unique_ptr<FileSystemDriver::BackupObject> Backup(FileSystemDriver::IteratorObject* entry,
                                                         uint32_t options) override;

  FilePtr Create(const std::u16string& name) override;
  void Remove(const std::u16string& name) override { RemoveEntry(GetEntry(name), false); }
  void RemoveDir(const std::u16string& name) override { RemoveEntry(GetEntry(name), true); }
  void RemoveEntry(FileSystemDriver::IteratorObject& entry) override {
    RemoveEntry(GetEntry(&entry), entry.FileType() == kDirectory);
  }
  void CreateDir(const std::u16string& name) override;
  void Rename(const std::u16string& name, DirectoryObject* target,
              const std::u16string& new_name) override;
  void Replace(const std::u16string& name, DirectoryObject* target,
               const std::u16string& new_name) override;
  void CreateHardLink(const std::u16string& new_name, DirectoryObject* directory,
                      const std::u16string& existing) override;
  void CreateSymLink(const std::u16string& name, const std::u16string& target) override;
  void CreateDeviceNode(const std::u16string& name, uint32_t type, uint32_t mode, uint32_t major,
                        uint32_t minor) override;
  void SetUnixPermissions(const std::u16string& name, uint32_t mode) override;
  void SetUnixOwner(const std::u16string& name, uint32_t user, uint32_t group) override;
  void SetTime(const std::u16string& name, int64_t modification, int64_t creation,
               int64_t access) override;
  void SetDOSAttributes(const std::u16string& name, uint32_t attributes) override;

 private:
  static size_t HashOf(std::string_view name) { return std::hash<std::string_view>()(name); }
  std::optional<DirectoryEntry> FindEntry(std::string_view name);
  std::optional<DirectoryEntry> FindEntry(const file_identifier& id);
  std::optional<DirectoryEntry> ScanBlock(std::string_view name, uint64_t block);
  // Notes where the names in the next block lie. False when all blocks are known.
  bool LearnNames();
  // Raises kFileNotFound when no entry has the name.
  DirectoryEntry GetEntry(const std::u16string& name);
  // Finds the entry that a cursor over this directory stands on.
  DirectoryEntry GetEntry(FileSystemDriver::IteratorObject* entry);
  uint64_t SubdirectoryId(const DirectoryEntry& entry);
  FilePtr OpenEntry(const DirectoryEntry& entry);

  // Returns a free entry with room for the name, which must be a new one. It may also be the place
  // of the entry that is renamed.
  EntryPlace InsertEntry(const std::string& name, const EntryPlace* renamed = nullptr);
  EntryPlace FindRoom(uint32_t length);
  EntryPlace SplitRecord(EntryPlace place);
  void FillEntry(EntryPlace& place, const std::string& name, const ExtfsInode& inode);
  void ClearEntry(EntryPlace& place);
  // Checks the entry's block before the entry changes there.
  EntryPlace PlaceOf(const DirectoryEntry& entry);
  void DropIndex();
  InodeRef CreateInode(const std::string& name, const NewInode& what,
                       const std::string& target = {});
  void CheckProject(const ExtfsInode& inode, const Common::Failure& failure) const;
  void RemoveEntry(const DirectoryEntry& entry, bool directory);
  InodeRef OpenToRemove(const DirectoryEntry& entry, bool directory);

  ExtfsDriver& driver_;
  const InodeRef inode_;

  // What is known of a directory that has no index on the disk, from its first block on.
  DirectoryNames names_;        // and where they lie, in bytes from the directory's start
  std::vector<uint32_t> room_;  // by block: none of its records has more to spare
};

}  // namespace extfs
