#include "core/file/filesys/framework/errors.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/extend_index.h"
#include "core/file/filesys/ntfs/file_layout.h"
#include "core/file/filesys/ntfs/mft.h"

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
  GetAttributeRecord(key, place);
  const RecordBytes& record = *FindRecordBytes(place.record);
  return uint32_t(record.size()) - HeaderOf(record).used;
}

void BaseFileRecord::StoreRecord(uint64_t number, RecordBytes bytes) {
  std::map<uint64_t, RecordBytes> records;
  records[number] = std::move(bytes);
  driver_.Table().Write(records);
  (number == number_ ? base_ : extensions_.at(number)) = std::move(records[number]);
}

void BaseFileRecord::ReadAllRuns() {
  for (const auto& [key, entry] : attributes_) {
    if (entry.object) entry.object->ReadAllRuns();
  }
}

// After a change: the file's records as they're stored now, and where its attributes lie.
void BaseFileRecord::TakeRecords(std::map<uint64_t, RecordBytes> records,
                                 const std::vector<StoredPart>& parts) {
  base_ = std::move(records[number_]);
  records.erase(number_);
  extensions_ = std::move(records);
  for (auto& [key, entry] : attributes_) entry.places.clear();
  for (const StoredPart& part : parts) {
    const AttributeHeader& header = *part.header;
    attributes_[{header.type, GetAttributeName(header)}].places.push_back(
        {LowestVcnOf(header), part.record, header.instance});
  }
  for (auto entry = attributes_.begin(); entry != attributes_.end();) {
    auto& [places, object] = entry->second;
    if (places.empty()) {
      if (object) removed_.push_back(std::move(object));
      entry = attributes_.erase(entry);
      continue;
    }
    if (object) object->Refresh(GetAttributeRecord(entry->first, places[0]), places.size());
    ++entry;
  }
}

AttributeRef BaseFileRecord::CreateAttribute(uint32_t type, const std::u16string& name,
                                             Bytes value) {
  const AttributeDefinition* const definition = driver_.FindDefinition(type);
  if (!definition) throw Common::Error(kHere.At(), Common::kNotSupported);
  if (value.size() > definition->largest_size) throw Common::Error(kHere.At(), Common::kDiskFull);
  std::vector<uint8_t> stored(value.begin(), value.end());
  stored.resize(std::max<size_t>(stored.size(), size_t(definition->least_size)));
  FileLayout layout(*this);
  layout.Replace(type, name, 0, {MakeResident(type, name, 0, stored)});
  layout.Store();
  return NeedAttribute(type, name);
}

void BaseFileRecord::RemoveAttribute(uint32_t type, const std::u16string& name) {
  FileLayout layout(*this);
  layout.FreeLater(type, name);
  layout.Replace(type, name, 0, {});
  layout.Store();
}

void BaseFileRecord::SetFileNames(const std::vector<std::vector<uint8_t>>& names) {
  FileLayout layout(*this);
  std::vector<AttributeRecord> records;
  for (const std::vector<uint8_t>& name : names) {
    records.push_back(MakeResident(kFileName, {}, 0, name));
  }
  layout.Replace(kFileName, {}, 0, std::move(records));
  layout.SetHeader(uint16_t(names.size()), Header().flags);
  layout.Store();
  ends_ = names.empty();
}

void BaseFileRecord::SetFlags(uint16_t flags) {
  if (Header().flags == flags) return;
  RecordBytes bytes = base_;
  reinterpret_cast<RecordHeader&>(*bytes.data()).flags = flags;
  StoreRecord(number_, std::move(bytes));
}

// The file and all that it holds. What fails stops none of the rest.
void BaseFileRecord::Delete() {
  std::vector<Run> runs;
  std::vector<uint64_t> records{number_};
  for (const auto& [key, entry] : attributes_) {
    RunList list;
    for (const Place& place : entry.places) {
      const AttributeHeader& header = GetAttributeRecord(key, place);
      if (!header.nonresident) continue;
      const auto& part = static_cast<const NonresidentHeader&>(header);
      const auto* start = reinterpret_cast<const uint8_t*>(&header);
      list.Decode({start + part.pairs_offset, start + header.length}, part.highest_vcn + 1);
    }
    runs.insert(runs.end(), list.Runs().begin(), list.Runs().end());
  }
  for (const auto& [number, bytes] : extensions_) records.push_back(number);
  FirstFailure failure;
  // In these lists other systems would look for it.
  failure.Try([&] {
    Attribute* const id = FindAttribute({kObjectId, {}});
    ExtendIndex* const ids = id ? driver_.ObjectIds() : nullptr;
    std::vector<uint8_t> key(kObjectIdSize);
    if (ids && id->Read(0, kObjectIdSize, key.data()) == kObjectIdSize) ids->Remove(key);
  });
  failure.Try([&] {
    Attribute* const data = FindAttribute({kReparsePoint, {}});
    ExtendIndex* const links = data ? driver_.ReparsePoints() : nullptr;
    little_uint32_t tag;
    if (links && data->Read(0, sizeof(tag), &tag) == sizeof(tag)) {
      links->Remove(MakeReparseKey(tag, GetFileReference()));
    }
  });
  for (const uint64_t record : records) {
    failure.Try([&] { driver_.Table().Free(record); });
  }
  failure.Try([&] { driver_.FreeClusters(runs); });
  failure.Raise();
}

}  // namespace ntfs
