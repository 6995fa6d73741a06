/*
 * Presents one XFS directory to the file system framework, with the inode loaded on construction
 * and kept for all later lookups.
 */
#pragma once

#include "core/file/filesys/xfs/inode.h"

// Entries are found by walking the directory; its hashes aren't read.
class XFSDriver::Directory : public DirectoryObject {
 public:
  // An `id` of 0 means the root; an inode that isn't a directory raises an error.
  Directory(XFSDriver& driver, uint64_t id);

  std::unique_ptr<IteratorObject> GetIterator() override;
  std::unique_ptr<IteratorObject> GetIterator(const std::u16string& name) override;
  std::unique_ptr<IteratorObject> GetIterator(const file_identifier& id) override;
  uint64_t FindSubdir(const std::u16string& name) override;
  uint64_t FindSubdir(IteratorObject& entry) override;
  // `entry` must come from this driver, as it's cast to StatIterator unchecked.
  FilePtr Open(IteratorObject* entry) override;
  FilePtr Open(const file_identifier& id) override;
  std::unique_ptr<BackupObject> Backup(IteratorObject* entry, uint32_t options) override;

 private:
  // Stands before the first entry.
  std::unique_ptr<StatIterator> DoGetIterator();

  XFSDriver& driver_;
  const InodeRef inode_;
};
