#include "core/file/filesys/hfsplus/catalog_file.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/catalog_file"};

FileTypeCode TypeOf(const CatalogRecord& record) {
  return PosixFileType(record.permissions.file_mode);
}

}  // namespace

CatalogFile::CatalogFile(HFSPlusDriver& driver) : BTree(driver, kCatalogFileId) {
  Require(extents_.TotalBlocks() != 0, kHere.At());
  case_sensitive_ = driver.Header()->signature == kCaseSensitiveSignature &&
                    Header().key_compare_type == kPlainNameOrder;
}

int CatalogFile::CompareKeys(Bytes a, Bytes b) const {
  const auto& in_a = StartOf<CatalogKey>(a);
  const auto& in_b = StartOf<CatalogKey>(b);
  if (in_a.parent_id != in_b.parent_id) return in_a.parent_id < in_b.parent_id ? -1 : 1;
  const auto compare = case_sensitive_ ? CompareNamesBinary : CompareNamesCaseFolding;
  return compare(NameBehind(in_a), NameBehind(in_b));
}

bool CatalogFile::IsKeyValid(Bytes key) const {
  if (key.size() < sizeof(CatalogKey)) return false;
  const NameUnits name = NameBehind(StartOf<CatalogKey>(key));
  return name.size() <= kLongestName && sizeof(CatalogKey) + name.size_bytes() <= key.size();
}

std::vector<uint8_t> MakeCatalogKey(uint32_t parent_id, const std::u16string& name) {
  return MakeNamedKey(CatalogKey{{}, big_uint32_t(parent_id), {}}, name);
}

CatalogFileRecord CopyRecord(const RecordPosition& position) {
  CatalogFileRecord record{};
  const uint16_t type = position.As<big_uint16_t>();
  Require(type == kFolderRecord || type == kFileRecord, kHere.At());
  const size_t size = type == kFolderRecord ? sizeof(CatalogRecord) : sizeof(record);
  position.CheckSize(size);
  memcpy(&record, position.Data().data(), size);
  return record;
}

bool CatalogFile::IsName(const std::u16string& name) const {
  return CompareKeys(MakeCatalogKey(0, name), MakeCatalogKey(0, u"")) != 0;
}

RecordPosition CatalogFile::FindByName(uint32_t parent_id, const std::u16string& name) {
  // A search without a name would find the folder's own thread record.
  return IsName(name) ? FindRecord(MakeCatalogKey(parent_id, name)) : RecordPosition();
}

RecordPosition CatalogFile::FindEntryBehind(uint32_t folder_id, const std::u16string& name) {
  const std::vector<uint8_t> key = MakeCatalogKey(folder_id, name);
  const RecordPosition position = FindPositionByKey(key);
  return position && CompareKeys(position.Key(), key) == 0 ? GetNextFor(position) : position;
}

CatalogPlace CatalogFile::FindPlace(uint32_t id) {
  const RecordPosition position = FindRecord(MakeCatalogKey(id, u""));
  if (!position) throw Common::Error(kHere.At(), Common::kFileNotFound);
  const auto& record = position.As<ThreadRecord>();
  Require(record.record_type == kFolderThread || record.record_type == kFileThread, kHere.At());
  const NameUnits name = NameBehind(record);
  Require(name.size() <= kLongestName, kHere.At());
  position.CheckSize(sizeof(record) + name.size_bytes());
  return {record.parent_id, ToText(name)};
}

RecordPosition CatalogFile::FindRecordPositionByFileID(uint32_t id) {
  const CatalogPlace place = FindPlace(id);
  const RecordPosition position = FindByName(place.parent_id, place.name);
  if (!position) throw Common::Error(kHere.At(), Common::kFileNotFound);
  return position;
}

CatalogFileRecord CatalogFile::FindByFileID(uint32_t id) {
  return CopyRecord(FindRecordPositionByFileID(id));
}

std::optional<uint32_t> CatalogFile::PrivateDataDirectoryID() {
  const RecordPosition position = FindByName(kRootFolderId, MakePrivateDataDirectoryName());
  if (!position) return {};
  const CatalogFileRecord record = CopyRecord(position);
  Require(IsFolder(record), kHere.At());
  return record.id;
}

std::optional<CatalogFileRecord> CatalogFile::FindFileBehind(const CatalogFileRecord& record) {
  if (!IsHardLinkFile(record)) return {};
  const std::optional<uint32_t> folder = PrivateDataDirectoryID();
  const std::u16string name = MakeINodeName(record.permissions.special);
  const RecordPosition position = folder ? FindByName(*folder, name) : RecordPosition();
  if (!position) return {};
  const CatalogFileRecord file = CopyRecord(position);
  Require(!IsFolder(file) && !IsHardLinkFile(file), kHere.At());
  return file;
}

CatalogFileRecord CatalogFile::FindIndirectNodeFileFor(const CatalogFileRecord& link) {
  const std::optional<CatalogFileRecord> file = FindFileBehind(link);
  if (!file) throw Common::Error(kHere.At(), Common::kFileNotFound);
  return *file;
}

// The mode of a hard link may be 0, as Linux leaves it, which counts as a plain file.
bool IsHardLinkFile(const CatalogRecord& record) {
  return record.record_type == kFileRecord && TypeOf(record) == kPlainFile &&
         record.finder_type == kHardLinkType && record.finder_creator == kHardLinkCreator;
}

bool IsSymbolicLink(const CatalogRecord& record) {
  return record.record_type == kFileRecord && TypeOf(record) == kSymbolicLink;
}

bool IsDeviceNode(const CatalogRecord& record) {
  const FileTypeCode type = TypeOf(record);
  return record.record_type == kFileRecord &&
         (type == kBlockDevice || type == kCharacterDevice || type == kSocket || type == kFifo);
}

}  // namespace hfsplus
