#include "core/file/filesys/ntfs/directory.h"

#include "core/file/filesys/ntfs/backup.h"
#include "core/file/filesys/ntfs/file.h"
#include "core/file/filesys/ntfs/iterator.h"
#include "core/file/filesys/ntfs/restore.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/directory"};

FileRecordRef OpenDirectoryRecord(NTFSDriver& driver, uint64_t id) {
  if (id == 0) return driver.OpenSystemRecord(kRootRecord);
  if ((id & kRecordNumber) < kFirstUserRecord) {
    throw Common::Error(kHere.At(), Common::kFileNotFound);
  }
  return driver.OpenFileRecord(id);
}

}  // namespace

bool IsDirectory(const IndexEntry& entry) {
  return NameOf(KeyOf(entry)).attributes & kDirectoryAttribute;
}

bool BelongsToSystem(const IndexEntry& entry) {
  const uint64_t parent = NameOf(KeyOf(entry)).parent & kRecordNumber;
  return (entry.file_reference & kRecordNumber) < kFirstUserRecord ||
         (parent < kFirstUserRecord && parent != kRootRecord);
}

NTFSDirectory::NTFSDirectory(NTFSDriver& driver, uint64_t id)
    : DirectoryObject(driver, id),
      NTFSFileObject(OpenDirectoryRecord(driver, id)),
      driver_(driver),
      collation_(driver.Upcase()) {}

ITreeT& NTFSDirectory::Tree() {
  if (!tree_) tree_.emplace(Record(), u"$I30", collation_);
  return *tree_;
}

ITreeT::Position NTFSDirectory::FindFile(const std::u16string& name) {
  if (name.size() <= kMaxNameLength) {
    ITreeT::Position position = Tree().FindNode(MakeName({}, name));
    if (position && !driver_.IsExcluded(Tree().Entry(position).file_reference)) return position;
  }
  throw Common::Error(kHere.At(), Common::kFileNotFound);
}

std::unique_ptr<FileSystemDriver::IteratorObject> NTFSDirectory::GetIterator() {
  for (ITreeT::Position position = Tree().Begin(); position; Tree().Next(position)) {
    if (!NTFSIterator::IsHiddenEntry(driver_, Tree().Entry(position))) {
      return std::make_unique<NTFSIterator>(*this, std::move(position));
    }
  }
  return nullptr;
}

std::unique_ptr<FileSystemDriver::IteratorObject> NTFSDirectory::GetIterator(
    const std::u16string& name) {
  ITreeT::Position position = FindFile(name);
  if (NTFSIterator::IsHiddenEntry(driver_, Tree().Entry(position))) {
    throw Common::Error(kHere.At(), Common::kFileNotFound);
  }
  return std::make_unique<NTFSIterator>(*this, std::move(position));
}

uint64_t NTFSDirectory::FindSubdir(const std::u16string& name) {
  const ITreeT::Position position = FindFile(name);
  const IndexEntry& entry = Tree().Entry(position);
  if (!IsDirectory(entry)) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return entry.file_reference;
}

FilePtr NTFSDirectory::Open(const std::u16string& name) {
  const ITreeT::Position position = FindFile(name);
  return OpenAsFile(Tree().Entry(position));
}

FilePtr NTFSDirectory::Open(FileSystemDriver::IteratorObject* entry) {
  return OpenAsFile(static_cast<NTFSIterator*>(entry)->Entry());
}

FilePtr NTFSDirectory::OpenAsFile(const IndexEntry& entry) {
  const uint64_t number = entry.file_reference & kRecordNumber;
  const auto opened = driver_.OpenedObjects().find(number);
  if (opened != driver_.OpenedObjects().end()) return opened->second;

  if (IsDirectory(entry) || driver_.IsExcluded(entry.file_reference) ||
      (BelongsToSystem(entry) && driver_.ProtectsSystemFiles())) {
    throw Common::Error(kHere.At(), Common::kFileNotFound);
  }
  return new NTFSFile(driver_.OpenFileRecord(entry.file_reference));
}

uint32_t NTFSDirectory::GetReparsePoint(const char16_t* name, void* buffer, uint32_t size) {
  const ITreeT::Position position = FindFile(name);
  const FileRecordRef record = driver_.OpenFileRecord(Tree().Entry(position).file_reference);
  const AttributeRef data = record->GetAttribute(kReparsePoint);
  if (!data || data->Size() > size) throw Common::Error(kHere.At(), Common::kReadFailed);
  return data->Read(0, size, buffer);
}

// Of the entries that are neither plain files nor directories, only links can be saved.
std::unique_ptr<FileSystemDriver::BackupObject> NTFSDirectory::Backup(
    FileSystemDriver::IteratorObject* entry, uint32_t options) {
  if (!entry) return std::make_unique<BackupObject>(*this, options);
  if (entry->FileType() != kSymbolicLink) throw Common::Error(kHere.At(), Common::kNotSupported);
  return Open(entry)->Backup(options);
}

std::unique_ptr<file_restore_object> NTFSDirectory::Restore(uint32_t options) {
  return std::make_unique<RestoreObject>(*this, options);
}

}  // namespace ntfs
