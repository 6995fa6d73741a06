#pragma once

#include <optional>

#include "core/file/filesys/hfsplus/btree.h"

namespace hfsplus {

// Where a file or folder stands, as its thread record tells.
struct CatalogThread {
  CatalogRecordType type;
  uint32_t parent_id;
  std::u16string name;
};

// All files and folders of the volume. Each has a record under its parent's number and its name,
// and a thread record under its own number. Names are spelled as they're stored.
class CatalogFile : public BTree {
 public:
  explicit CatalogFile(HFSPlusDriver& driver);

  // The record of that name, or none.
  RecordPosition FindByName(uint32_t parent_id, const std::u16string& name);
  // The folder's first entry, if it has any. The others follow it.
  RecordPosition FindFirstEntry(uint32_t folder_id);
  // These raise kFileNotFound when nothing has the number.
  CatalogThread FindThread(uint32_t id);
  CatalogFileRecord FindByFileID(uint32_t id);

  // The folder that keeps the files behind hard links, if there is one.
  std::optional<uint32_t> PrivateDataDirectoryID();
  // The file behind a hard link. Raises kFileNotFound when it's missing.
  CatalogFileRecord FindIndirectNodeFileFor(const CatalogFileRecord& link);

 private:
  int CompareKeys(Bytes a, Bytes b) const override;
  bool IsKeyValid(Bytes key) const override;

  bool case_sensitive_ = false;
};

// A copy of a file's or a folder's record; a folder has no forks. Raises "The file is corrupted."
// for any other record.
CatalogFileRecord CopyRecord(const RecordPosition& position);

std::vector<uint8_t> MakeCatalogKey(uint32_t parent_id, const std::u16string& name);

inline bool IsFolder(const CatalogRecord& record) {
  return record.record_type == kFolderRecord;
}
bool IsHardLinkFile(const CatalogRecord& record);
bool IsSymbolicLink(const CatalogRecord& record);
bool IsDeviceNode(const CatalogRecord& record);

}  // namespace hfsplus
