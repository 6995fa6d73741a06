#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/catalog_file.h"
#include "core/file/filesys/hfsplus/dates.h"
#include "core/file/filesys/hfsplus/driver.h"

// How the catalog changes. A record, its thread record, the count of entries in the folder and the
// counts in the volume header always change together.

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/catalog_changes"};

constexpr uint32_t kNobody = 99;  // owner and group of new files, as on other systems
constexpr uint32_t kLastId = UINT32_MAX;

Bytes DataOf(const CatalogFileRecord& record) {
  return BytesOf(record).first(IsFolder(record) ? sizeof(CatalogRecord) : sizeof(record));
}

std::vector<uint8_t> MakeThread(const CatalogPlace& place, bool is_folder) {
  const size_t size = sizeof(ThreadRecord) + place.name.size() * sizeof(big_uint16_t);
  std::vector<uint8_t> bytes(size);
  auto& thread = *reinterpret_cast<ThreadRecord*>(bytes.data());
  thread.record_type = is_folder ? kFolderThread : kFileThread;
  thread.parent_id = place.parent_id;
  thread.name_length = uint16_t(place.name.size());
  std::copy(place.name.begin(), place.name.end(), reinterpret_cast<big_uint16_t*>(&thread + 1));
  return bytes;
}

CatalogFileRecord MakeRecord(CatalogRecordType type, uint16_t mode) {
  CatalogFileRecord record{};
  record.record_type = type;
  record.flags = type == kFileRecord ? kThreadExists : 0;
  record.create_date = record.content_mod_date = record.attribute_mod_date = record.access_date =
      CurrentHFSTime();
  record.permissions.owner_id = record.permissions.group_id = kNobody;
  record.permissions.file_mode = mode;
  return record;
}

}  // namespace

CatalogFileRecord MakeFileRecord() {
  CatalogFileRecord record = MakeRecord(kFileRecord, 0x81A4);
  record.finder_creator = kHardLinkCreator;
  return record;
}

CatalogFileRecord MakeFolderRecord() {
  return MakeRecord(kFolderRecord, 0x41ED);
}

CatalogFileRecord MakeSymbolicLinkRecord() {
  CatalogFileRecord record = MakeRecord(kFileRecord, 0xA1A4);
  record.finder_type = kSymbolicLinkType;
  record.finder_creator = kSymbolicLinkCreator;
  return record;
}

void SetDates(CatalogRecord& record, int64_t modification, int64_t creation, int64_t access) {
  record.content_mod_date = ToHFSTime(modification);
  record.create_date = ToHFSTime(creation);
  record.access_date = ToHFSTime(access);
  record.attribute_mod_date = CurrentHFSTime();
}

// Makes the record of a hard link to the file with this number. Other systems take it for a link
// only if it has the root's date of creation.
CatalogFileRecord CatalogFile::MakeHardLinkRecord(uint32_t number) {
  CatalogFileRecord record = MakeRecord(kFileRecord, 0x8000);
  record.create_date = record.content_mod_date = record.attribute_mod_date = record.access_date =
      FindByFileID(kRootFolderId).create_date;
  record.permissions.owner_id = record.permissions.group_id = 0;
  record.permissions.special = number;
  record.finder_type = kHardLinkType;
  record.finder_creator = kHardLinkCreator;
  record.finder_flags = kInitialised;
  return record;
}

// Makes changes that the disk must get one after the other, since a power cut can come in between.
// When the disk refuses a step, this and those before it are taken back.
void CatalogFile::MakeInOrder(const std::vector<Step>& steps) {
  for (auto step = steps.begin();;) {
    driver_.Complete(step->change);
    if (++step == steps.end()) return;
    try {
      driver_.FlushBuffers();
    } catch (...) {
      driver_.Complete([&] {
        while (step != steps.begin()) (--step)->undo();
      });
      throw;
    }
  }
}

uint32_t CatalogFile::DefineNextFreeID() {
  uint32_t id = driver_.Header()->next_catalog_id;
  Require(id >= kFirstUserId, kHere.At());
  if (driver_.Header()->attributes & kNumbersReused) {
    if (id == kLastId) id = kFirstUserId;
    while (id != kLastId && FindRecord(MakeCatalogKey(id, u""))) ++id;
  }
  driver_.Header().Change().next_catalog_id = id == kLastId ? id : id + 1;
  if (id == kLastId) throw Common::Error(kHere.At(), Common::kDiskFull);
  return id;
}

void CatalogFile::UpdateRecordFor(const CatalogFileRecord& record) {
  const RecordPosition position = FindRecordPositionByFileID(record.id);
  Require(CopyRecord(position).record_type == record.record_type, kHere.At());
  UpdateRecord(position, DataOf(record));
}

// Counts the entry in its folder's record, as one more, one less, or one that has changed.
void CatalogFile::CountEntry(uint32_t parent_id, const CatalogFileRecord& record, int32_t change) {
  CatalogFileRecord parent = FindByFileID(parent_id);
  Require(IsFolder(parent) && (change > 0 || parent.valence != 0), kHere.At());
  parent.valence += change;
  parent.content_mod_date = parent.attribute_mod_date = parent.access_date = CurrentHFSTime();
  if (IsFolder(record) && parent.flags & kHasFolderCount) parent.subfolder_count += change;
  UpdateRecordFor(parent);
}

// Counts one more link, or one less, in the record of the file behind it.
void CatalogFile::CountLink(CatalogFileRecord file, int32_t change) {
  file.permissions.special += change;
  file.attribute_mod_date = CurrentHFSTime();
  UpdateRecordFor(file);
}

// Reads what a change of the entry needs: its records and its folder's.
void CatalogFile::LoadEntry(const CatalogPlace& place, uint32_t id) {
  const CatalogPlace parent = FindPlace(place.parent_id);
  LoadForChange({MakeCatalogKey(place.parent_id, place.name), MakeCatalogKey(id, u""),
                 MakeCatalogKey(place.parent_id, u""),
                 MakeCatalogKey(parent.parent_id, parent.name)});
}

// Does the same for an entry that is there already. Raises "The file is corrupted." when one of its
// records is missing, since the change would find that out halfway.
void CatalogFile::LoadExisting(const CatalogPlace& place, uint32_t id) {
  Require(FindByName(place.parent_id, place.name) && FindRecord(MakeCatalogKey(id, u"")),
          kHere.At());
  LoadEntry(place, id);
}

// Adds the record under this name, and not the one under its number.
void CatalogFile::AddName(const CatalogPlace& place, const CatalogFileRecord& record) {
  AddRecord(MakeCatalogKey(place.parent_id, place.name), DataOf(record));
  CountEntry(place.parent_id, record, 1);
}

void CatalogFile::DeleteName(const CatalogPlace& place, const CatalogFileRecord& record) {
  DeleteRecord(MakeCatalogKey(place.parent_id, place.name));
  CountEntry(place.parent_id, record, -1);
}

// Adds the record under the number of the file or folder. There is one for each, also while it
// moves, so that the volume header counts these.
void CatalogFile::AddThread(const CatalogPlace& place, const CatalogFileRecord& record) {
  AddRecord(MakeCatalogKey(record.id, u""), MakeThread(place, IsFolder(record)));
  VolumeHeader& header = driver_.Header().Change();
  (IsFolder(record) ? header.folder_count : header.file_count) += 1;
}

void CatalogFile::DeleteThread(const CatalogFileRecord& record) {
  DeleteRecord(MakeCatalogKey(record.id, u""));
  VolumeHeader& header = driver_.Header().Change();
  (IsFolder(record) ? header.folder_count : header.file_count) -= 1;
}

void CatalogFile::AddEntry(const CatalogPlace& place, const CatalogFileRecord& record) {
  AddName(place, record);
  AddThread(place, record);
}

void CatalogFile::DeleteEntry(const CatalogPlace& place, const CatalogFileRecord& record) {
  DeleteName(place, record);
  DeleteThread(record);
}

// Gives a new record what it lacks until it's known which folder it goes to.
void CatalogFile::CompleteRecord(CatalogFileRecord& record, uint32_t parent_id) {
  record.text_encoding = FindByFileID(parent_id).text_encoding;
  if (IsFolder(record) && driver_.Header()->signature == kCaseSensitiveSignature) {
    record.flags |= kHasFolderCount;
  }
  record.id = DefineNextFreeID();
}

// Makes sure that the tree has room for entries that come while others go. An entry that moves is
// among both.
void CatalogFile::ReserveEntries(const std::vector<Entry>& come, const std::vector<Entry>& go) {
  std::vector<RecordChange> changes;
  for (const auto& [place, record] : come) {
    changes.push_back({MakeCatalogKey(place.parent_id, place.name), DataOf(record).size()});
    changes.push_back({MakeCatalogKey(record.id, u""), MakeThread(place, false).size()});
  }
  for (const auto& [place, record] : go) {
    changes.push_back({MakeCatalogKey(place.parent_id, place.name)});
    changes.push_back({MakeCatalogKey(record.id, u"")});
  }
  Reserve(changes);
}

void CatalogFile::Create(const CatalogPlace& place, CatalogFileRecord& record) {
  CompleteRecord(record, place.parent_id);
  ReserveEntries({{place, record}}, {});
  const HeldNodes held(driver_);
  LoadEntry(place, record.id);
  driver_.Complete([&] { AddEntry(place, record); });
}

// Notes the place in the thread record. Other systems find a file by its number too, and so by this
// place.
void CatalogFile::SetPlace(const CatalogFileRecord& record, const CatalogPlace& place) {
  ReplaceRecord(MakeCatalogKey(record.id, u""), MakeThread(place, IsFolder(record)));
}

// Returns the blocks of files that are about to go. Checks that these can be freed.
ExtentsArray CatalogFile::BlocksOf(const std::vector<Entry>& files) {
  ExtentsOverflowFile& overflow = driver_.ExtentsOverflow();
  ExtentsArray blocks;
  for (const auto& [place, record] : files) {
    blocks.Add(overflow.ExtentsForFile(record.id, kDataFork, record.data_fork));
    blocks.Add(overflow.ExtentsForFile(record.id, kResourceFork, record.resource_fork));
  }
  driver_.CheckInUse(blocks);
  return blocks;
}

// Reads what the removal of these files needs in all trees, and makes sure that there's room for
// it. The heir takes over the first one's name.
void CatalogFile::PrepareToRemove(const std::vector<Entry>& files, const CatalogPlace* heir) {
  std::vector<uint32_t> ids;
  for (const auto& [place, record] : files) ids.push_back(record.id);
  driver_.Attributes().PrepareToDeleteAll(ids);
  std::vector<Entry> come, go = files;
  if (heir) {
    const CatalogFileRecord taker = CopyRecord(FindByName(heir->parent_id, heir->name));
    LoadExisting(*heir, taker.id);
    come.emplace_back(files.front().first, taker);
    go.emplace_back(*heir, taker);
  }
  ReserveEntries(come, go);
  for (const auto& [place, record] : files) {
    LoadExisting(place, record.id);
    for (const ForkType fork : {kDataFork, kResourceFork}) {
      driver_.ExtentsOverflow().PrepareToDeleteAll(record.id, fork);
    }
  }
}

// Deletes what other trees know of a file that is gone.
void CatalogFile::DeleteContents(CatalogFileRecord record) {
  driver_.Attributes().DeleteAllNamedForksForFileId(record.id);
  driver_.ExtentsOverflow().SaveExtents(record.id, kDataFork, {}, record.data_fork);
  driver_.ExtentsOverflow().SaveExtents(record.id, kResourceFork, {}, record.resource_fork);
}

// The file behind hard links goes with the last of them. The flush brings to the disk what the name
// is about to lead to, or the file's other names.
void CatalogFile::Remove(const CatalogPlace& place, const CatalogFileRecord& record,
                         const CatalogPlace* heir) {
  if (heir || IsHardLinkFile(record)) driver_.FlushBuffers();
  const HeldNodes held(driver_);
  std::vector<Entry> gone{{place, record}};
  const std::optional<CatalogFileRecord> file = FindFileBehind(record);
  if (file) {
    Require(file->permissions.special != 0, kHere.At());
    const CatalogPlace file_place = FindPlace(file->id);
    LoadEntry(file_place, file->id);
    if (file->permissions.special == 1) gone.emplace_back(file_place, *file);
  }
  const ExtentsArray blocks = BlocksOf(gone);
  PrepareToRemove(gone, heir);
  const auto remove_nameless = [&] {
    if (gone.size() == 2) {
      DeleteEntry(gone[1].first, gone[1].second);
    } else if (file) {
      CountLink(*file, -1);
    }
    for (const auto& [gone_place, gone_record] : gone) DeleteContents(gone_record);
    driver_.FreeBlocksLater(blocks);
  };
  const auto remove_name = [&] { DeleteEntry(place, record); };
  if (heir) {
    GiveName(place, record, *heir, remove_nameless);
  } else if (gone.size() == 2) {
    MakeInOrder({{remove_name, [&] { AddEntry(place, record); }}, {remove_nameless}});
  } else {
    driver_.Complete([&] {
      remove_name();
      remove_nameless();
    });
  }
}

// Puts the heir's record in the place of the old one. That goes together with the heir's own name.
void CatalogFile::GiveName(const CatalogPlace& place, const CatalogFileRecord& record,
                           const CatalogPlace& heir, const std::function<void()>& remove) {
  const CatalogFileRecord taker = CopyRecord(FindByName(heir.parent_id, heir.name));
  const std::vector<uint8_t> key = MakeCatalogKey(place.parent_id, place.name);
  MakeInOrder(
      {{[&] { ReplaceRecord(key, DataOf(taker)); }, [&] { ReplaceRecord(key, DataOf(record)); }},
       {[&] { SetPlace(taker, place); }, [&] { SetPlace(taker, heir); }},
       {[&] {
         DeleteName(heir, taker);
         DeleteThread(record);
         CountEntry(place.parent_id, taker, 0);
         remove();
       }}});
}

void CatalogFile::Move(const CatalogPlace& from, const CatalogPlace& to,
                       const CatalogFileRecord& record) {
  const std::vector<uint8_t> key = MakeCatalogKey(from.parent_id, from.name);
  const std::vector<uint8_t> new_key = MakeCatalogKey(to.parent_id, to.name);
  const HeldNodes held(driver_);
  LoadExisting(from, record.id);
  ReserveEntries({{to, record}}, {{from, record}});
  LoadEntry(to, record.id);
  if (CompareKeys(key, new_key) == 0) {
    return driver_.Complete([&] {
      ReplaceRecord(new_key, DataOf(record));
      SetPlace(record, to);
      CountEntry(to.parent_id, record, 0);
    });
  }
  MakeInOrder({{[&] { AddName(to, record); }, [&] { DeleteName(to, record); }},
               {[&] { SetPlace(record, to); }, [&] { SetPlace(record, from); }},
               {[&] { DeleteName(from, record); }}});
}

uint32_t CatalogFile::MakePrivateDataDirectory() {
  if (const auto known = PrivateDataDirectoryID()) return *known;
  CatalogFileRecord record = MakeFolderRecord();
  record.finder_flags = kInvisible | kNameLocked;
  Create({kRootFolderId, MakePrivateDataDirectoryName()}, record);
  return record.id;
}

// Moves the file itself to the private folder, under a number that its links know, and gives its
// name to the first link, which it returns. The file's number in the catalog stays, so that whoever
// has it open needn't care. Makes sure that there's room for another link too.
CatalogFileRecord CatalogFile::PutBehindLink(const CatalogPlace& place, CatalogFileRecord file,
                                             const Entry& another) {
  const uint32_t folder = MakePrivateDataDirectory();
  uint32_t number = file.id;
  while (FindByName(folder, MakeINodeName(number))) ++number;
  const CatalogPlace new_place{folder, MakeINodeName(number)};
  CatalogFileRecord link = MakeHardLinkRecord(number);
  CompleteRecord(link, place.parent_id);
  file.permissions.special = 1;
  ReserveEntries({{new_place, file}, {place, link}, another}, {{place, file}});
  driver_.FlushBuffers();
  const HeldNodes held(driver_);
  LoadExisting(place, file.id);
  LoadEntry(new_place, link.id);
  MakeInOrder({{[&] {
                  AddName(new_place, file);
                  AddThread(place, link);
                },
                [&] {
                  DeleteThread(link);
                  DeleteName(new_place, file);
                }},
               {[&] { SetPlace(file, new_place); }, [&] { SetPlace(file, place); }},
               {[&] {
                 ReplaceRecord(MakeCatalogKey(place.parent_id, place.name), DataOf(link));
                 CountEntry(place.parent_id, link, 0);
               }}});
  return link;
}

void CatalogFile::CreateHardLink(const CatalogPlace& link, const CatalogPlace& target,
                                 CatalogFileRecord record) {
  CatalogFileRecord another = MakeHardLinkRecord(record.permissions.special);
  CompleteRecord(another, link.parent_id);  // first, since the numbers may have come to an end
  if (IsHardLinkFile(record)) {
    ReserveEntries({{link, another}}, {});
  } else {
    record = PutBehindLink(target, record, {link, another});
    another.permissions.special = record.permissions.special;
    driver_.FlushBuffers();  // so that the disk has the file before another name leads to it
  }
  const CatalogFileRecord file = FindIndirectNodeFileFor(record);
  Require(file.permissions.special != 0, kHere.At());
  const HeldNodes held(driver_);
  LoadEntry(FindPlace(file.id), file.id);
  LoadEntry(link, another.id);
  driver_.Complete([&] {
    AddEntry(link, another);
    CountLink(file, 1);
  });
}

}  // namespace hfsplus
