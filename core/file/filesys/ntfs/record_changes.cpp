/*
 * Changes a file's records and gives the file up at its end. A change is prepared apart from the
 * live state, either as a copy of one record for StoreRecord or as a new layout that FileLayout
 * builds inside MakeChange. TakeRecords then swaps in a new set of records and tells the attribute
 * objects in use where they now lie. The end goes in order: PrepareToEnd reads what will be
 * needed, LeaveLists removes the list entries, and Delete hands clusters and records to the
 * driver.
 */
#include "core/file/filesys/framework/errors.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/extend_index.h"
#include "core/file/filesys/ntfs/file_layout.h"
#include "core/file/filesys/ntfs/mft.h"
#include "core/file/filesys/ntfs/write_order.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/record_changes"};

}  // namespace

const RecordBytes* BaseFileRecord::FindRecordBytes(uint64_t number) const {
  if (number == number_) return &base_;
  const auto found = extensions_.find(number);
  return found == extensions_.end() ? nullptr : &found->second;
}

uint32_t BaseFileRecord::GetRoom(uint32_t type, const std::u16string& name) {
  const Key key{type, name};
  const Place& place = attributes_.at(key).places[0];
  // The result isn't used. The call comes first because FindRecordBytes knows only records that
  // are in memory, and gives null for others.
  GetAttributeRecord(key, place);
  const RecordBytes& record = *FindRecordBytes(place.record);
  // All attributes in the record share this room: with 1024 bytes, of which 416 are used, it's
  // 608.
  return uint32_t(record.size()) - HeaderOf(record).used;
}

void BaseFileRecord::StoreRecord(uint64_t number, RecordBytes bytes) {
  // The table is written first, so when that raises, the copy in memory still matches what was
  // stored before.
  driver_.Table().Write(number, bytes);
  (number == number_ ? base_ : extensions_.at(number)) = std::move(bytes);
}

// Takes over the file's records as they're stored after a change, and where its attributes lie
// there.
void BaseFileRecord::TakeRecords(std::map<uint64_t, RecordBytes> records,
                                 const std::vector<StoredPart>& parts) {
  // Moving keeps the buffers where they are, so headers in `parts` that point into these records
  // stay good.
  base_ = std::move(records[number_]);
  records.erase(number_);
  extensions_ = std::move(records);
  // Only the places go. The entries stay, since somebody may hold their attribute objects.
  for (auto& [key, entry] : attributes_) entry.places.clear();
  for (const StoredPart& part : parts) {
    const AttributeHeader& header = *part.header;
    // The order of `parts` becomes the order of places, and places[0] is used elsewhere as the
    // attribute's first part.
    attributes_[{header.type, GetAttributeName(header)}].places.push_back(
        {LowestVcnOf(header), part.record, header.instance});
  }
  for (const auto& [key, entry] : attributes_) {
    if (entry.object) entry.object->Refresh(GetAttributeRecord(key, entry.places[0]));
  }
}

AttributeRef BaseFileRecord::CreateAttribute(uint32_t type, const std::u16string& name,
                                             Bytes value) {
  const AttributeDefinition* const definition = driver_.FindDefinition(type);
  if (!definition) throw Common::Error(kHere.At(), Common::kNotSupported);
  if (value.size() > definition->largest_size) throw Common::Error(kHere.At(), Common::kDiskFull);
  std::vector<uint8_t> stored(value.begin(), value.end());
  // A value below the least size is filled up with zeros: 20 bytes become 48 if that is the least.
  stored.resize(std::max<size_t>(stored.size(), size_t(definition->least_size)));
  driver_.MakeChange(*this, [&](Placement& placement) {
    FileLayout layout(placement, *this);
    layout.Replace(type, name, 0, {MakeResident(type, name, 0, stored)});
    layout.Store();
  });
  return NeedAttribute(type, name);
}

void BaseFileRecord::SetFileNames(const std::vector<std::vector<uint8_t>>& names) {
  driver_.MakeChange(*this, [&](Placement& placement) {
    FileLayout layout(placement, *this);
    layout.SetFileNames(names);
    layout.Store();
  });
  // Reached only when the change went through. A file with names must outlast its last holder.
  ends_ = false;
}

void BaseFileRecord::PrepareToEnd() {
  // What Find returns is dropped, and so are the clusters below: both run for what they read and
  // check, while raising is still possible.
  for (const auto& [list, key] : FindListEntries()) list->Find(key);
  Require(!driver_.IsFreedLater(kFreedRecords, number_), kHere.At());
  FindClusters();
}

void BaseFileRecord::SetFlags(uint16_t flags) {
  if (Header().flags == flags) return;
  RecordBytes bytes = base_;
  reinterpret_cast<RecordHeader&>(*bytes.data()).flags = flags;
  StoreRecord(number_, std::move(bytes));
}

// Finds the file's entries in the volume's lists, where other systems would look for it.
std::vector<std::pair<ExtendIndex*, std::vector<uint8_t>>> BaseFileRecord::FindListEntries() {
  std::vector<std::pair<ExtendIndex*, std::vector<uint8_t>>> entries;
  if (Attribute* const id = FindAttribute({kObjectId, {}})) {
    ExtendIndex* const ids = driver_.ObjectIds();
    std::vector<uint8_t> key(kObjectIdSize);
    // Without the list, or with a value too short for a key, there is no entry to look for.
    if (ids && id->Read(0, kObjectIdSize, key.data()) == kObjectIdSize) {
      entries.emplace_back(ids, std::move(key));
    }
  }
  if (Attribute* const data = FindAttribute({kReparsePoint, {}})) {
    ExtendIndex* const links = driver_.ReparsePoints();
    little_uint32_t tag;
    if (links && data->Read(0, sizeof(tag), &tag) == sizeof(tag)) {
      entries.emplace_back(links, MakeReparseKey(tag, GetFileReference()));
    }
  }
  return entries;
}

// Finds the clusters of all attributes. Each must lie on the volume, and belong to no other that is
// given up.
SpaceToFree BaseFileRecord::FindClusters() {
  SpaceToFree clusters;
  for (const auto& [key, entry] : attributes_) {
    RunList runs;
    for (const Place& place : entry.places) {
      const AttributeHeader& header = GetAttributeRecord(key, place);
      if (!header.nonresident) continue;
      const auto& part = static_cast<const NonresidentHeader&>(header);
      // The runs of all parts gather in one list. The end is exclusive: a part whose highest
      // cluster is 7 ends at 8.
      runs.Decode(MappingPairsOf(part), part.highest_vcn + 1, driver_.ClusterCount());
    }
    driver_.PlanToFree(clusters, runs.Runs());
  }
  return clusters;
}

// Takes the file out of the volume's lists. They are read for that, so it goes before Delete, which
// must do without.
void BaseFileRecord::LeaveLists() {
  const Common::Error error = driver_.RunAtEnd([&] {
    for (const auto& [list, key] : FindListEntries()) list->Remove(key);
  });
  // A failure isn't raised here but left with the driver, so the caller can go on to Delete.
  if (error.Code() == 0) return;
  driver_.RequireCheck();
  driver_.KeepFailure(error);
}

// Gives up the file and all that it holds. What fails stops none of the rest.
void BaseFileRecord::Delete() {
  Common::FirstFailure failure;
  // This goes first because it asks for every attribute's records, and the loop below frees only
  // those that extensions_ holds.
  failure.Try([&] { driver_.FreeClustersLater(FindClusters()); });
  for (const auto& [number, bytes] : extensions_) {
    failure.Try([&] { driver_.FreeLater(kFreedRecords, number); });
  }
  failure.Try([&] { driver_.FreeLater(kFreedRecords, number_); });
  failure.Raise();
}

}  // namespace ntfs
