#include "core/file/filesys/hfsplus/directory.h"

#include "core/file/filesys/hfsplus/backup.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "core/file/filesys/hfsplus/file.h"
#include "core/file/filesys/hfsplus/iterator.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/directory"};

}  // namespace

HFSPlusDirectoryObject::HFSPlusDirectoryObject(HFSPlusDriver& driver, uint64_t id)
    : DirectoryObject(driver, id), driver_(driver), folder_id_(id ? uint32_t(id) : kRootFolderId) {
  // After a power cut the thread record may be missing, or tell another place.
  if (driver.WasCutOff()) return;
  if (!IsFolder(driver.Catalog().FindByFileID(folder_id_))) {
    throw Common::Error(kHere.At(), Common::kOpenFailed);
  }
}

std::optional<CatalogFileRecord> HFSPlusDirectoryObject::FindEntry(const std::u16string& name) {
  const RecordPosition position = driver_.Catalog().FindByName(folder_id_, ConvertFrom(name));
  if (!position) return {};
  return CopyRecord(position);
}

CatalogFileRecord HFSPlusDirectoryObject::GetEntry(const std::u16string& name) {
  const auto record = FindEntry(name);
  if (!record) throw Common::Error(kHere.At(), Common::kFileNotFound);
  return *record;
}

std::unique_ptr<FileSystemDriver::IteratorObject> HFSPlusDirectoryObject::GetIterator() {
  auto iterator = std::make_unique<HFSPlusIteratorObject>(driver_, folder_id_);
  if (!iterator->Next()) return nullptr;
  return iterator;
}

std::unique_ptr<FileSystemDriver::IteratorObject> HFSPlusDirectoryObject::GetIterator(
    const std::u16string& name) {
  return std::make_unique<HFSPlusIteratorObject>(driver_, folder_id_, name, GetEntry(name));
}

uint64_t HFSPlusDirectoryObject::FindSubdir(const std::u16string& name) {
  const CatalogFileRecord record = GetEntry(name);
  if (!IsFolder(record)) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return record.id;
}

FilePtr HFSPlusDirectoryObject::Open(const std::u16string& name) {
  const CatalogFileRecord record = GetEntry(name);
  if (IsFolder(record)) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return driver_.OpenFileObject(record);
}

FilePtr HFSPlusDirectoryObject::Open(FileSystemDriver::IteratorObject* entry) {
  return Open(entry->FileName());
}

std::unique_ptr<FileSystemDriver::BackupObject> HFSPlusDirectoryObject::Backup(
    FileSystemDriver::IteratorObject* entry, uint32_t options) {
  const uint32_t id = entry ? uint32_t(entry->InodeId()) : folder_id_;
  return std::make_unique<HFSPlusBackupObject>(driver_, id, options);
}

}  // namespace hfsplus
