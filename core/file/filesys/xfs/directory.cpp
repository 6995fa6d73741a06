/*
 * Looks up, opens and backs up the entries of one directory. Lookups by name run through an
 * iterator from DoGetIterator, whose kind depends on whether the entries lie inside the inode or
 * in blocks. An identifier with an inode number skips that walk. Opening and backup then work on
 * the iterator's entry.
 */
#include "core/file/filesys/xfs/directory.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/xfs/backup.h"
#include "core/file/filesys/xfs/file.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/xfs/directory"};

}  // namespace

XFSDriver::Directory::Directory(XFSDriver& driver, uint64_t id)
    : DirectoryObject(driver, id),
      driver_(driver),
      inode_(new Inode(driver, id ? id : driver.GetRootId())) {
  Require(inode_->FileType() == kDirectory, kHere.At());
}

std::unique_ptr<XFSDriver::StatIterator> XFSDriver::Directory::DoGetIterator() {
  if (inode_->Data().format == xfs::ForkFormat::kLocal) {
    return std::make_unique<LocalIterator>(driver_, inode_);
  }
  return std::make_unique<BlockIterator>(driver_, inode_);
}

std::unique_ptr<FileSystemDriver::IteratorObject> XFSDriver::Directory::GetIterator() {
  auto entry = DoGetIterator();
  // A fresh iterator stands before the first entry, so this step makes it usable; an empty
  // directory gives null.
  if (!entry->Next()) return nullptr;
  return entry;
}

std::unique_ptr<FileSystemDriver::IteratorObject> XFSDriver::Directory::GetIterator(
    const std::u16string& name) {
  auto entry = DoGetIterator();
  while (entry->Next()) {
    // Names must match exactly, including case.
    if (entry->FileName() == name) return entry;
  }
  throw Common::Error(kHere.At(), Common::kFileNotFound);
}

std::unique_ptr<FileSystemDriver::IteratorObject> XFSDriver::Directory::GetIterator(
    const file_identifier& id) {
  using Number = boost::endian::little_uint64_t;
  // An identifier too short for an inode number is looked up by its name.
  if (id.Size() < sizeof(Number)) return GetIterator(id.Name());
  auto entry = std::make_unique<StatIterator>(driver_);
  entry->SetCurrent(std::u16string(id.Name()), *static_cast<const Number*>(id.Data()), 0);
  return entry;
}

uint64_t XFSDriver::Directory::FindSubdir(const std::u16string& name) {
  return FindSubdir(*GetIterator(name));
}

uint64_t XFSDriver::Directory::FindSubdir(IteratorObject& entry) {
  if (entry.FileType() != kDirectory) throw Common::Error(kHere.At(), Common::kOpenFailed);
  const uint64_t inode = entry.InodeId();
  // The root goes by 0 here, which the constructor turns back into its inode number, so it doesn't
  // get a second id.
  return inode == driver_.GetRootId() ? 0 : inode;
}

FilePtr XFSDriver::Directory::Open(IteratorObject* entry) {
  return static_cast<StatIterator*>(entry)->OpenFile();
}

FilePtr XFSDriver::Directory::Open(const file_identifier& id) {
  return Open(GetIterator(id).get());
}

std::unique_ptr<FileSystemDriver::BackupObject> XFSDriver::Directory::Backup(IteratorObject* entry,
                                                                             uint32_t) {
  // Without an entry, the directory itself is saved.
  const InodeRef& inode = entry ? static_cast<StatIterator*>(entry)->LoadInode() : inode_;
  return std::make_unique<Backupper>(driver_, inode);
}
