#include <cstring>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/hfsplus/dates.h"
#include "core/file/filesys/hfsplus/directory.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "core/file/filesys/hfsplus/file.h"

// Here it's decided what may change in a folder. The catalog then makes the change.

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/directory_changes"};

constexpr uint16_t kTypeBits = 0xF000;

// Returns the mode with the type that the record's own mode has. Where that was never set, the kind
// of the record tells the type.
uint16_t WithType(const CatalogFileRecord& record, uint32_t mode) {
  uint16_t type = record.permissions.file_mode & kTypeBits;
  if (type == 0) type = IsFolder(record) ? 0x4000 : 0x8000;
  return uint16_t(type | (mode & ~kTypeBits));
}

}  // namespace

// Returns the place where the name stands or will stand. Raises the failure for names that nobody
// may give or take, in whatever spelling: the journal's files would lose their blocks to others.
CatalogPlace HFSPlusDirectoryObject::PlaceOf(const std::u16string& name,
                                             const Common::Failure& failure) {
  CatalogPlace place{folder_id_, ConvertFrom(name)};
  const RecordPosition known = driver_.Catalog().FindByName(folder_id_, place.name);
  const std::u16string stored =
      known ? ToText(NameBehind(StartOf<CatalogKey>(known.Key()))) : place.name;
  if (!driver_.Catalog().IsName(place.name) || name == u"." || name == u".." ||
      driver_.IsHiddenRootItem(stored, folder_id_)) {
    throw Common::Error(kHere.At(), failure);
  }
  return place;
}

// Sets the folder's own date of access. Every change looks for a name in the folder, which counts
// as an access even when the change then fails.
void HFSPlusDirectoryObject::SetAccessDate() {
  CatalogFileRecord folder = driver_.Catalog().FindByFileID(folder_id_);
  if (!IsFolder(folder)) throw Common::Error(kHere.At(), Common::kOpenFailed);
  folder.access_date = CurrentHFSTime();
  driver_.Catalog().UpdateRecordFor(folder);
}

// Whether somebody has the file open. An open file is known by its own number, and not by that of a
// hard link to it.
bool HFSPlusDirectoryObject::IsOpen(const CatalogFileRecord& record) {
  return driver_.FindFileObject(driver_.Catalog().FindFileBehind(record).value_or(record).id);
}

FilePtr HFSPlusDirectoryObject::Create(const std::u16string& name) {
  const CatalogPlace place = PlaceOf(name, Common::kCreateFailed);
  SetAccessDate();
  if (auto existing = FindEntry(name)) {
    if (IsHardLinkFile(*existing)) existing = driver_.Catalog().FindIndirectNodeFileFor(*existing);
    // Whoever creates a file writes to it next, which would ruin a link or a device.
    if (IsFolder(*existing) || IsSymbolicLink(*existing) || IsDeviceNode(*existing)) {
      throw Common::Error(kHere.At(), Common::kOpenFailed);
    }
    return driver_.OpenFileObject(*existing);
  }
  CatalogFileRecord record = MakeFileRecord();
  driver_.Catalog().Create(place, record);
  return driver_.OpenFileObject(record);
}

void HFSPlusDirectoryObject::Remove(const std::u16string& name) {
  RemoveFile(name, nullptr);
}

void HFSPlusDirectoryObject::RemoveFile(const std::u16string& name, const CatalogPlace* heir) {
  const CatalogPlace place = PlaceOf(name, Common::kDeleteFailed);
  SetAccessDate();
  const CatalogFileRecord record = GetEntry(name);
  // While a file is open, all links to it may go but the last.
  const auto behind_link = driver_.Catalog().FindFileBehind(record);
  const bool is_last = !behind_link || behind_link->permissions.special == 1;
  if (IsFolder(record) || (is_last && IsOpen(record))) {
    throw Common::Error(kHere.At(), Common::kDeleteFailed);
  }
  driver_.Catalog().Remove(place, record, heir);
}

void HFSPlusDirectoryObject::RemoveDir(const std::u16string& name) {
  const CatalogPlace place = PlaceOf(name, Common::kDeleteFailed);
  SetAccessDate();
  const CatalogFileRecord record = GetEntry(name);
  if (!IsFolder(record) || record.valence != 0) {
    throw Common::Error(kHere.At(), Common::kDeleteFailed);
  }
  driver_.Catalog().Remove(place, record);
}

void HFSPlusDirectoryObject::CreateDir(const std::u16string& name) {
  const CatalogPlace place = PlaceOf(name, Common::kCreateFailed);
  SetAccessDate();
  if (FindEntry(name)) throw Common::Error(kHere.At(), Common::kAlreadyExists);
  CatalogFileRecord record = MakeFolderRecord();
  driver_.Catalog().Create(place, record);
}

void HFSPlusDirectoryObject::Rename(const std::u16string& name, DirectoryObject* target,
                                    const std::u16string& new_name) {
  auto& new_directory = static_cast<HFSPlusDirectoryObject&>(*target);
  const CatalogPlace from = PlaceOf(name, Common::kRenameFailed);
  const CatalogPlace to = new_directory.PlaceOf(new_name, Common::kRenameFailed);
  SetAccessDate();
  const CatalogFileRecord record = GetEntry(name);
  if (const auto existing = new_directory.FindEntry(new_name)) {
    // Two links to one file both stay.
    if (existing->id != record.id && IsHardLinkFile(record) && IsHardLinkFile(*existing) &&
        existing->permissions.special == record.permissions.special) {
      return;
    }
    // The entry may get its own name in another spelling.
    if (existing->id != record.id) throw Common::Error(kHere.At(), Common::kAlreadyExists);
    if (from.name == to.name) return;
  }
  const bool moves = from.parent_id != to.parent_id;
  if (moves && (IsFolder(record) ? record.valence != 0 : IsOpen(record))) {
    throw Common::Error(kHere.At(), Common::kRenameFailed);
  }
  driver_.Catalog().Move(from, to, record);
}

void HFSPlusDirectoryObject::Replace(const std::u16string& name, DirectoryObject* target,
                                     const std::u16string& new_name) {
  auto& new_directory = static_cast<HFSPlusDirectoryObject&>(*target);
  const CatalogPlace from = PlaceOf(name, Common::kRenameFailed);
  if (IsOpen(GetEntry(name)) && folder_id_ != new_directory.folder_id_) {
    throw Common::Error(kHere.At(), Common::kRenameFailed);
  }
  new_directory.RemoveFile(new_name, &from);
}

void HFSPlusDirectoryObject::CreateHardLink(const std::u16string& new_name,
                                            DirectoryObject* directory,
                                            const std::u16string& existing) {
  auto& target_directory = static_cast<HFSPlusDirectoryObject&>(*directory);
  const CatalogPlace link = PlaceOf(new_name, Common::kCreateFailed);
  const CatalogPlace target = target_directory.PlaceOf(existing, Common::kCreateFailed);
  SetAccessDate();
  if (FindEntry(new_name)) throw Common::Error(kHere.At(), Common::kAlreadyExists);
  CatalogFileRecord record = target_directory.GetEntry(existing);
  if (IsFolder(record) || IsDeviceNode(record)) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
  if (HFSPlusFileObject* open = driver_.FindFileObject(record.id)) {
    open->Flush();
    record = target_directory.GetEntry(existing);
  }
  driver_.Catalog().CreateHardLink(link, target, record);
}

void HFSPlusDirectoryObject::CreateSymLink(const std::u16string& name,
                                           const std::u16string& target) {
  const CatalogPlace place = PlaceOf(name, Common::kCreateFailed);
  if (target.empty()) throw Common::Error(kHere.At(), Common::kNotSupported);
  SetAccessDate();
  if (FindEntry(name)) throw Common::Error(kHere.At(), Common::kAlreadyExists);
  std::string text;
  Common::Utf16ToUtf8(text, target.c_str());
  CatalogFileRecord record = MakeSymbolicLinkRecord();
  driver_.Catalog().Create(place, record);
  try {
    const auto file = driver_.OpenFileObject(record);
    uint32_t done = 0;
    file->Write(text.data(), 0, uint32_t(text.size()), &done);
    if (done != text.size()) throw Common::Error(kHere.At(), Common::kDiskFull);
    file->Flush();
  } catch (...) {
    driver_.Catalog().Remove(place, driver_.Catalog().FindByFileID(record.id));
    throw;
  }
}

void HFSPlusDirectoryObject::SetDOSAttributes(const std::u16string&, uint32_t) {
  throw Common::Error(kHere.At(), Common::kNotSupported);
}

// Changes the entry's record. For a hard link, that of the file behind it changes: nobody reads the
// link's own record, and with other dates it would be no link any more.
template <class Change>
void HFSPlusDirectoryObject::ChangeEntry(const std::u16string& name, Change&& change) {
  CatalogFile& catalog = driver_.Catalog();
  PlaceOf(name, Common::kReadOnly);
  SetAccessDate();
  CatalogFileRecord record = GetEntry(name);
  if (IsHardLinkFile(record)) record = catalog.FindIndirectNodeFileFor(record);
  if (HFSPlusFileObject* open = driver_.FindFileObject(record.id)) {
    open->Flush();
    record = catalog.FindByFileID(record.id);
    record.access_date = CurrentHFSTime();
  }
  record.attribute_mod_date = CurrentHFSTime();
  change(record);
  catalog.UpdateRecordFor(record);
}

// Takes the permissions as GetRawSecurity gives them. They hold the file's count of links too,
// which stays.
void HFSPlusDirectoryObject::SetRawSecurity(const std::u16string& name, const void* data,
                                            uint32_t size) {
  Permissions permissions;
  Require(data && size == sizeof(permissions), kHere.At());
  memcpy(&permissions, data, sizeof(permissions));
  ChangeEntry(name, [&](CatalogFileRecord& record) {
    permissions.file_mode = WithType(record, permissions.file_mode);
    permissions.special = record.permissions.special;
    record.permissions = permissions;
  });
}

void HFSPlusDirectoryObject::SetUnixPermissions(const std::u16string& name, uint32_t mode) {
  ChangeEntry(name, [&](CatalogFileRecord& record) {
    record.permissions.file_mode = WithType(record, mode);
  });
}

void HFSPlusDirectoryObject::SetUnixOwner(const std::u16string& name, uint32_t user,
                                          uint32_t group) {
  ChangeEntry(name, [&](CatalogFileRecord& record) {
    record.permissions.owner_id = user;
    record.permissions.group_id = group;
  });
}

void HFSPlusDirectoryObject::SetTime(const std::u16string& name, int64_t modification,
                                     int64_t creation, int64_t access) {
  ChangeEntry(name,
              [&](CatalogFileRecord& record) { SetDates(record, modification, creation, access); });
}

}  // namespace hfsplus
