#pragma once

#include <functional>
#include <optional>

#include "core/file/filesys/hfsplus/btree.h"

namespace hfsplus {

// Where a file or folder stands: in which folder, and under which name.
struct CatalogPlace {
  uint32_t parent_id;
  std::u16string name;
};

// All files and folders of the volume. Each has a record under its parent's number and its name,
// and a thread record under its own number. Names are spelled as they're stored.
class CatalogFile : public BTree {
 public:
  explicit CatalogFile(HFSPlusDriver& driver);

  // Whether an entry can have the name. It can't when nothing of the name counts, as in an empty
  // one.
  bool IsName(const std::u16string& name) const;
  // Finds the record of that name, or none.
  RecordPosition FindByName(uint32_t parent_id, const std::u16string& name);
  // Finds the first record behind that of the folder's entry with this name, which may be gone, or
  // without a name behind the folder's thread record. The folder's entries follow each other.
  RecordPosition FindEntryBehind(uint32_t folder_id, const std::u16string& name);
  // Find the place or the record of the file or folder with this number. Raise kFileNotFound when
  // nothing has it.
  CatalogPlace FindPlace(uint32_t id);
  RecordPosition FindRecordPositionByFileID(uint32_t id);
  CatalogFileRecord FindByFileID(uint32_t id);

  // Returns the number of the folder that keeps the files behind hard links, if there is one.
  std::optional<uint32_t> PrivateDataDirectoryID();
  // Finds the file behind a hard link. Returns nothing when it's missing, or for another file.
  std::optional<CatalogFileRecord> FindFileBehind(const CatalogFileRecord& record);
  // Finds the same file, but raises kFileNotFound in place of returning nothing.
  CatalogFileRecord FindIndirectNodeFileFor(const CatalogFileRecord& link);

  // --- Changes. The caller has looked whether the change may be made, and the names are free. So a
  // change fails for want of room, before anything is done; or on a damaged volume, which then
  // stays marked as in use.

  // Adds a file or folder, and gives its record the next free number.
  void Create(const CatalogPlace& place, CatalogFileRecord& record);
  // Removes the entry with its contents and attributes. Of several hard links, only this one goes.
  // If there is an heir, the file at that place takes the name: the disk always shows the one or
  // the other under it.
  void Remove(const CatalogPlace& place, const CatalogFileRecord& record,
              const CatalogPlace* heir = nullptr);
  void Move(const CatalogPlace& from, const CatalogPlace& to, const CatalogFileRecord& record);
  // Makes one more link to the file or link at `target`.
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
  void LoadEntry(const CatalogPlace& place, uint32_t id);
  void LoadExisting(const CatalogPlace& place, uint32_t id);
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
  void PrepareToRemove(const std::vector<Entry>& files, const CatalogPlace* heir);
  void DeleteContents(CatalogFileRecord record);
  CatalogFileRecord MakeHardLinkRecord(uint32_t number);
  uint32_t MakePrivateDataDirectory();
  CatalogFileRecord PutBehindLink(const CatalogPlace& place, CatalogFileRecord file,
                                  const Entry& another);

  bool case_sensitive_ = false;
};

// Copies a file's or a folder's record, of which a folder's has no forks. Raises "The file is
// corrupted." for any other record.
CatalogFileRecord CopyRecord(const RecordPosition& position);

// These make new records for Create, which belong to nobody in particular.
CatalogFileRecord MakeFileRecord();
CatalogFileRecord MakeFolderRecord();
CatalogFileRecord MakeSymbolicLinkRecord();

// Sets the dates to these times, in milliseconds since 1970. The date of the record's own change
// becomes now.
void SetDates(CatalogRecord& record, int64_t modification, int64_t creation, int64_t access);

std::vector<uint8_t> MakeCatalogKey(uint32_t parent_id, const std::u16string& name);

inline bool IsFolder(const CatalogRecord& record) {
  return record.record_type == kFolderRecord;
}
bool IsHardLinkFile(const CatalogRecord& record);
bool IsSymbolicLink(const CatalogRecord& record);
bool IsDeviceNode(const CatalogRecord& record);

}  // namespace hfsplus
