#pragma once

#include <functional>
#include <optional>

#include "core/file/filesys/hfsplus/btree.h"

namespace hfsplus {

struct CatalogPlace {
  uint32_t parent_id;
  std::u16string name;
};

// All files and folders of the volume. Each has a record under its parent's number and its name,
// and a thread record under its own number. Names are spelled as they're stored.
class CatalogFile : public BTree {
 public:
  explicit CatalogFile(HFSPlusDriver& driver);

  // False for a name of which nothing counts, such as an empty one. No entry can have it.
  bool IsName(const std::u16string& name) const;
  // The record of that name, or none.
  RecordPosition FindByName(uint32_t parent_id, const std::u16string& name);
  // The first record behind that of the folder's entry with this name, which may be gone, or behind
  // the folder's thread record without a name. The folder's entries follow each other.
  RecordPosition FindEntryBehind(uint32_t folder_id, const std::u16string& name);
  // These raise kFileNotFound when nothing has the number.
  CatalogPlace FindPlace(uint32_t id);
  RecordPosition FindRecordPositionByFileID(uint32_t id);
  CatalogFileRecord FindByFileID(uint32_t id);

  // The folder that keeps the files behind hard links, if there is one.
  std::optional<uint32_t> PrivateDataDirectoryID();
  // The file behind a hard link, or nothing when it's missing. Other files have none.
  std::optional<CatalogFileRecord> FindFileBehind(const CatalogFileRecord& record);
  // The same, but raises kFileNotFound.
  CatalogFileRecord FindIndirectNodeFileFor(const CatalogFileRecord& link);

  // --- Changes. Whoever asks for one has looked whether it may be made, and the names are free. So
  // they fail before anything changes, for want of room; or on a damaged volume, which then stays
  // marked as in use.

  // Gives the record the next free number.
  void Create(const CatalogPlace& place, CatalogFileRecord& record);
  // Removes the entry with contents and attributes. Of several hard links, only this one goes. The
  // file at `heir` takes its name, under which the disk then always shows the one or the other.
  void Remove(const CatalogPlace& place, const CatalogFileRecord& record,
              const CatalogPlace* heir = nullptr);
  void Move(const CatalogPlace& from, const CatalogPlace& to, const CatalogFileRecord& record);
  // One more link to the file or link at `target`.
  void CreateHardLink(const CatalogPlace& link, const CatalogPlace& target,
                      CatalogFileRecord record);
  // Writes the record over the one with the same number.
  void UpdateRecordFor(const CatalogFileRecord& record);

 private:
  using Entry = std::pair<CatalogPlace, CatalogFileRecord>;
  struct Step {
    std::function<void()> change;
    std::function<void()> undo = {};
  };

  int CompareKeys(Bytes a, Bytes b) const override;
  bool IsKeyValid(Bytes key) const override;

  void MakeInOrder(const std::vector<Step>& steps);
  uint32_t DefineNextFreeID();
  void CompleteRecord(CatalogFileRecord& record, uint32_t parent_id);
  void ReserveEntries(const std::vector<Entry>& come, const std::vector<Entry>& go);
  std::vector<NodeRef> HoldEntry(const CatalogPlace& place, uint32_t id);
  std::vector<NodeRef> HoldExisting(const CatalogPlace& place, uint32_t id);
  void AddName(const CatalogPlace& place, const CatalogFileRecord& record);
  void DeleteName(const CatalogPlace& place, const CatalogFileRecord& record);
  void AddThread(const CatalogPlace& place, const CatalogFileRecord& record);
  void DeleteThread(const CatalogFileRecord& record);
  void AddEntry(const CatalogPlace& place, const CatalogFileRecord& record);
  void SetPlace(const CatalogFileRecord& record, const CatalogPlace& place);
  void DeleteEntry(const CatalogPlace& place, const CatalogFileRecord& record);
  void GiveName(const CatalogPlace& place, const CatalogFileRecord& record,
                const CatalogPlace& heir, const std::function<void()>& remove);
  void CountEntry(uint32_t parent_id, const CatalogFileRecord& record, int32_t change);
  void CountLink(CatalogFileRecord file, int32_t change);
  ExtentsArray BlocksOf(const std::vector<Entry>& files);
  std::vector<NodeRef> HoldToRemove(const std::vector<Entry>& files, const CatalogPlace* heir);
  void DeleteContents(CatalogFileRecord record);
  CatalogFileRecord MakeHardLinkRecord(uint32_t number);
  uint32_t MakePrivateDataDirectory();
  CatalogFileRecord PutBehindLink(const CatalogPlace& place, CatalogFileRecord file,
                                  const Entry& another);

  bool case_sensitive_ = false;
};

// A copy of a file's or a folder's record; a folder has no forks. Raises "The file is corrupted."
// for any other record.
CatalogFileRecord CopyRecord(const RecordPosition& position);

// New records, for Create. They belong to nobody in particular.
CatalogFileRecord MakeFileRecord();
CatalogFileRecord MakeFolderRecord();
CatalogFileRecord MakeSymbolicLinkRecord();

// Takes milliseconds since 1970. The date of the record's own change becomes now.
void SetDates(CatalogRecord& record, int64_t modification, int64_t creation, int64_t access);

std::vector<uint8_t> MakeCatalogKey(uint32_t parent_id, const std::u16string& name);

inline bool IsFolder(const CatalogRecord& record) {
  return record.record_type == kFolderRecord;
}
bool IsHardLinkFile(const CatalogRecord& record);
bool IsSymbolicLink(const CatalogRecord& record);
bool IsDeviceNode(const CatalogRecord& record);

}  // namespace hfsplus
