#include "core/file/filesys/ntfs/backup.h"

#include <algorithm>
#include <cstring>

#include "core/file/filesys/ntfs/backup_format.h"
#include "core/file/filesys/ntfs/backup_streams.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/encryption.h"
#include "core/file/filesys/ntfs/reparse_format.h"
#include "core/file/filesys/ntfs/times.h"
#include "core/file/filesys/ntfs/wof.h"

namespace ntfs {
namespace {

template <class T>
std::vector<uint8_t> ToBytes(const T& structure) {
  const auto* start = reinterpret_cast<const uint8_t*>(&structure);
  return {start, start + sizeof(structure)};
}

uint32_t GetSavedAttributes(const BaseFileRecord& record, uint32_t attributes, uint32_t options) {
  constexpr uint32_t kSystemFile = 0x4;
  if (record.IsDirectory()) attributes = (attributes & ~kDirectoryAttribute) | kSavedDirectory;
  if (options & kDecrypted) attributes &= ~kSavedEncrypted;
  // On a root directory these attributes only say that it is one.
  if (record.Number() == kRootRecord) attributes &= ~(kHiddenFile | kSystemFile);
  return attributes;
}

}  // namespace

BackupObject::BackupObject(const NTFSFileObject& file, uint32_t options) {
  BaseFileRecord& record = file.Record();
  AddDescription(file, options);
  AddDataStreams(record, options);
  if (!(options & kDecrypted)) AddEFSStreams(record);
  Announce();
}

void BackupObject::AddDescription(const NTFSFileObject& file, uint32_t options) {
  const StandardInformation information = file.GetStandardInformation();
  Add<BackupRecord>(
      kAttributesPiece,
      ToBytes(little_uint32_t(GetSavedAttributes(file.Record(), information.attributes, options))));
  FileTimes times;
  times.modification = uint64_t(ToMilliseconds(information.modification));
  times.creation = uint64_t(ToMilliseconds(information.creation));
  Add<BackupRecord>(kFileTimesPiece, ToBytes(times));
  if (!(options & kWithoutSecurity)) {
    Add<BackupRecord>(kWinStreamsPiece,
                      MakeWinStream(kSecurityData, kHoldsSecurity, file.SecurityDescriptor()));
  }
  AddObjectId(file.Record());
}

// Saves the object id, together with where the file was made first. That is often left out while
// the file is still there.
void BackupObject::AddObjectId(BaseFileRecord& record) {
  NTFSDriver& driver = record.Driver();
  const AttributeRef own = record.GetAttribute(kObjectId);
  if (!own || driver.Version() < kVersion3) return;
  ObjectIdBuffer ids{};
  if (own->Read(0, sizeof(ids), &ids) < sizeof(ids.object)) return;
  constexpr auto kNoBytes = [](uint8_t byte) { return byte == 0; };
  const std::vector<uint8_t> bytes = ToBytes(ids);
  if (own->Size() == sizeof(ids.object) ||
      (own->Size() >= sizeof(ids) &&
       std::all_of(bytes.begin() + sizeof(ids.object), bytes.end(), kNoBytes))) {
    const AttributeRef volume = driver.OpenSystemRecord(kVolumeRecord)->GetAttribute(kObjectId);
    if (volume) volume->Read(0, sizeof(ids.birth_volume), ids.birth_volume);
    memcpy(ids.birth_object, ids.object, sizeof(ids.object));
  }
  Add<BackupRecord>(kWinStreamsPiece, MakeWinStream(kObjectIdData, 0, ToBytes(ids)));
}

void BackupObject::AddDataStreams(BaseFileRecord& record, uint32_t options) {
  const AttributeRef reparse_point = record.GetAttribute(kReparsePoint);
  const AttributeRef compressed =
      reparse_point && !record.IsDirectory() ? record.GetAttribute(kData, kWofStream) : nullptr;
  if (reparse_point && !compressed) {
    Add<BackupRecord>(kWinStreamsPiece,
                      MakeWinStream(kReparseData, 0, reparse_point->ReadAll(kMaxReparseSize)));
  }
  const uint32_t block_size = record.Driver().BlockSize();
  if (compressed && !(options & kWithoutData)) {
    const uint64_t length = record.NeedAttribute(kData)->Size();
    const std::shared_ptr<ResourceReader> reader =
        GetWofResourceReader(*reparse_point, compressed, length);
    Add<BackupDataStream>(u"", length, std::map<uint64_t, uint64_t>{{0, length}}, block_size,
                          [reader](void* to, uint64_t offset, uint32_t count, uint32_t* done) {
                            reader->Read(to, offset, count, done);
                          });
  }
  if (HasKeys(record) && !(options & kDecrypted)) return;
  for (const std::u16string& name : record.GetAttributeNames(kData)) {
    if (name.empty() && (options & kWithoutData || record.IsDirectory())) continue;
    if (compressed && (name.empty() || name == kWofStream)) continue;
    const AttributeRef data = record.NeedAttribute(kData, name);
    Add<BackupDataStream>(name, data->Size(), data->GetAllocationMap(0, data->Size()), block_size,
                          [data](void* to, uint64_t offset, uint32_t count, uint32_t* done) {
                            data->ReadData(to, offset, count, done);
                          });
  }
}

void BackupObject::AddEFSStreams(BaseFileRecord& record) {
  if (!HasKeys(record)) return;
  Add<BackupRecord>(kEFSStreamsPiece, MakeEFSFile(ReadKeys(record)));
  if (record.IsDirectory()) return;
  for (const std::u16string& name : record.GetAttributeNames(kData)) {
    Add<BackupEFSDataStream>(record, name);
  }
}

void BackupObject::Announce() {
  while (!parts_.empty() && parts_.front()->kind == 0) parts_.pop_front();
  kind = 0;
  if (parts_.empty()) return;
  kind = parts_.front()->kind;
  size = parts_.front()->size;
  alignment = parts_.front()->alignment;
}

uint32_t BackupObject::Read(void* buffer, uint32_t argument) {
  const uint32_t done = parts_.front()->Read(buffer, argument);
  Announce();
  return done;
}

}  // namespace ntfs
