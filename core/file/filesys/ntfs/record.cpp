#include "core/file/filesys/ntfs/record.h"

#include <algorithm>
#include <cstring>

#include "core/file/filesys/ntfs/attribute_record.h"
#include "core/file/filesys/ntfs/driver.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/record"};

const AttributeHeader& AttributeAt(const RecordBytes& record, uint32_t offset) {
  return *reinterpret_cast<const AttributeHeader*>(&record[offset]);
}

// Calls `visit` with each attribute record. The record has been checked.
template <class Visit>
void ForEachAttribute(const RecordBytes& record, Visit&& visit) {
  for (uint32_t offset = HeaderOf(record).first_attribute;;) {
    const AttributeHeader& attribute = AttributeAt(record, offset);
    if (attribute.type == kAttributesEnd) return;
    visit(attribute);
    offset += attribute.length;
  }
}

std::u16string NameAt(const void* start, uint32_t offset, uint32_t length) {
  std::u16string name(length, 0);
  memcpy(name.data(), static_cast<const uint8_t*>(start) + offset, 2 * length);
  return name;
}

void CheckAttribute(const AttributeHeader& attribute, uint32_t room) {
  const uint32_t length = attribute.length;
  const uint32_t least = attribute.nonresident ? sizeof(NonresidentHeader) : sizeof(ResidentHeader);
  Require(length % 8 == 0 && length >= least && length <= room, kHere.At());
  Require(
      attribute.name_length == 0 || attribute.name_offset + 2u * attribute.name_length <= length,
      kHere.At());
  if (attribute.nonresident) {
    const auto& nonresident = static_cast<const NonresidentHeader&>(attribute);
    Require(nonresident.pairs_offset < length, kHere.At());
  } else {
    const auto& resident = static_cast<const ResidentHeader&>(attribute);
    Require(
        resident.value_offset <= length && resident.value_length <= length - resident.value_offset,
        kHere.At());
  }
}

}  // namespace

void CheckRecord(const RecordBytes& record, uint64_t base) {
  const RecordHeader& header = HeaderOf(record);
  Require(header.flags & kRecordInUse && header.base_record == base, kHere.At());
  Require(header.used <= record.size(), kHere.At());
  uint32_t offset = header.first_attribute;
  Require(offset % 8 == 0, kHere.At());
  Require(offset >= header.update_sequence_offset + 2u * header.update_sequence_count, kHere.At());
  while (true) {
    Require(offset + sizeof(little_uint32_t) <= header.used, kHere.At());
    const uint32_t room = header.used - offset;
    const auto& type = *reinterpret_cast<const little_uint32_t*>(&record[offset]);
    if (type == kAttributesEnd) return;
    Require(room >= sizeof(ResidentHeader), kHere.At());
    CheckAttribute(AttributeAt(record, offset), room);
    offset += AttributeAt(record, offset).length;
  }
}

BaseFileRecord::BaseFileRecord(NTFSDriver& driver, uint64_t number, RecordBytes base)
    : driver_(driver), number_(number), base_(std::move(base)) {
  ForEachAttribute(base_, [&](const AttributeHeader& attribute) {
    attributes_[{attribute.type, GetAttributeName(attribute)}].places.push_back(
        {LowestVcnOf(attribute), number, attribute.instance});
  });
  if (attributes_.contains({kAttributeList, {}})) ReadAttributeList();
}

BaseFileRecord::~BaseFileRecord() {
  // The driver forgets the file first: while that ends, it may have to be opened anew to free
  // blocks of its index.
  driver_.ForgetRecord(number_);
  if (!ends_) return;
  LeaveLists();
  try {
    driver_.Complete([&] { Delete(); });
  } catch (const Common::Error& error) {
    driver_.KeepFailure(error);
  }
}

// The list names all attributes but itself, also those of the first record.
void BaseFileRecord::ReadAttributeList() {
  std::erase_if(attributes_, [](const auto& entry) { return entry.first.first != kAttributeList; });
  const std::vector<uint8_t> list =
      FindAttribute({kAttributeList, {}})->ReadAll(kMaxAttributeListSize);
  Require(!list.empty(), kHere.At());
  for (uint32_t offset = 0; offset < list.size();) {
    const auto& entry = At<AttributeListEntry>(list, offset, kHere.At());
    Require(entry.name_offset >= sizeof(entry) && entry.length <= list.size() - offset &&
                entry.length >= entry.name_offset + 2u * entry.name_length,
            kHere.At());
    if (entry.type != kAttributeList) {
      const std::u16string name = NameAt(&entry, entry.name_offset, entry.name_length);
      attributes_[{entry.type, name}].places.push_back(
          {entry.lowest_vcn, entry.record & kRecordNumber, entry.instance});
    }
    offset += entry.length;
  }
  for (auto& [key, entry] : attributes_) {
    std::ranges::stable_sort(entry.places, {}, &Place::lowest_vcn);
  }
}

const AttributeHeader& BaseFileRecord::GetAttributeRecord(const Key& key, const Place& place) {
  const RecordBytes* record = &base_;
  if (place.record != number_) {
    auto found = extensions_.find(place.record);
    if (found == extensions_.end()) {
      RecordBytes bytes = driver_.ReadFileRecord(place.record);
      CheckRecord(bytes, GetFileReference());
      found = extensions_.emplace(place.record, std::move(bytes)).first;
    }
    record = &found->second;
  }
  const AttributeHeader* found = nullptr;
  ForEachAttribute(*record, [&](const AttributeHeader& attribute) {
    if (attribute.type == key.first && attribute.instance == place.instance) found = &attribute;
  });
  Require(found && GetAttributeName(*found) == key.second, kHere.At());
  return *found;
}

const AttributeHeader* BaseFileRecord::GetPart(uint32_t type, const std::u16string& name,
                                               size_t index) {
  const Key key{type, name};
  const std::vector<Place>& places = attributes_.at(key).places;
  return index < places.size() ? &GetAttributeRecord(key, places[index]) : nullptr;
}

Attribute* BaseFileRecord::FindAttribute(const Key& key) {
  const auto found = attributes_.find(key);
  if (found == attributes_.end()) return nullptr;
  Entry& entry = found->second;
  if (!entry.object) {
    Require(entry.places[0].lowest_vcn == 0, kHere.At());
    entry.object = std::make_unique<Attribute>(*this, key.first, key.second,
                                               GetAttributeRecord(key, entry.places[0]));
  }
  return entry.object.get();
}

AttributeRef BaseFileRecord::GetAttribute(uint32_t type, const std::u16string& name) {
  Attribute* const attribute = FindAttribute({type, name});
  return attribute ? AttributeRef(shared_from_this(), attribute) : AttributeRef();
}

AttributeRef BaseFileRecord::NeedAttribute(uint32_t type, const std::u16string& name) {
  AttributeRef attribute = GetAttribute(type, name);
  Require(!!attribute, kHere.At());
  return attribute;
}

std::vector<std::u16string> BaseFileRecord::GetAttributeNames(uint32_t type) const {
  std::vector<std::u16string> names;
  for (const auto& [key, entry] : attributes_) {
    if (key.first == type) names.push_back(key.second);
  }
  std::ranges::stable_sort(names, [&](const std::u16string& a, const std::u16string& b) {
    return driver_.Upcase().Compare(a, b, false) < 0;
  });
  return names;
}

void BaseFileRecord::ReadAllAttributes() {
  std::vector<uint8_t> piece(102'400);
  for (const auto& [key, entry] : attributes_) {
    if (key == Key{kData, {}}) continue;
    Attribute& attribute = *FindAttribute(key);
    for (uint64_t offset = 0; offset < attribute.SizeOnDisk(); offset += piece.size()) {
      attribute.Read(offset, uint32_t(piece.size()), piece.data());
    }
  }
}

std::vector<std::vector<uint8_t>> BaseFileRecord::FileNames() {
  std::vector<std::vector<uint8_t>> names;
  if (ends_) return names;
  const Key key{kFileName, {}};
  const auto found = attributes_.find(key);
  if (found == attributes_.end()) return names;
  for (const Place& place : found->second.places) {
    const AttributeHeader& attribute = GetAttributeRecord(key, place);
    Require(!attribute.nonresident, kHere.At());
    const auto& resident = static_cast<const ResidentHeader&>(attribute);
    const auto* value = reinterpret_cast<const uint8_t*>(&attribute) + resident.value_offset;
    names.emplace_back(value, value + resident.value_length);
    const auto& name = At<FileName>(names.back(), 0, kHere.At());
    Require(names.back().size() >= sizeof(name) + 2u * name.length, kHere.At());
  }
  return names;
}

}  // namespace ntfs
