#include "core/file/filesys/ntfs/attribute_record.h"

#include <algorithm>
#include <cstring>

namespace ntfs {
namespace {

constexpr size_t AlignUp(size_t size) {
  return (size + 7) / 8 * 8;
}

template <class T>
AttributeRecord MakeRecord(const T& header, const std::u16string& name, size_t value_offset,
                           Bytes value) {
  AttributeRecord record(header.length);
  memcpy(record.data(), &header, sizeof(header));
  memcpy(&record[sizeof(header)], name.data(), 2 * name.size());
  std::ranges::copy(value, record.begin() + value_offset);
  return record;
}

template <class T>
T MakeHeader(uint32_t type, const std::u16string& name, uint16_t flags, size_t value_offset,
             Bytes value) {
  T header{};
  header.type = type;
  header.length = uint32_t(AlignUp(value_offset + value.size()));
  header.name_length = uint8_t(name.size());
  header.name_offset = sizeof(T);
  header.flags = flags;
  return header;
}

}  // namespace

std::u16string GetAttributeName(const AttributeHeader& attribute) {
  std::u16string name(attribute.name_length, 0);
  memcpy(name.data(), reinterpret_cast<const uint8_t*>(&attribute) + attribute.name_offset,
         2 * name.size());
  return name;
}

uint64_t LowestVcnOf(const AttributeHeader& attribute) {
  return attribute.nonresident
             ? uint64_t(static_cast<const NonresidentHeader&>(attribute).lowest_vcn)
             : 0;
}

Bytes ResidentValueOf(const AttributeRecord& record) {
  const auto& header = static_cast<const ResidentHeader&>(AttributeOf(record));
  return Bytes(record).subspan(header.value_offset, header.value_length);
}

Bytes MappingPairsOf(const NonresidentHeader& attribute) {
  const auto* start = reinterpret_cast<const uint8_t*>(&attribute);
  return {start + attribute.pairs_offset, start + attribute.length};
}

AttributeRecord MakeResident(uint32_t type, const std::u16string& name, uint16_t flags,
                             Bytes value) {
  const size_t value_offset = AlignUp(sizeof(ResidentHeader) + 2 * name.size());
  auto header = MakeHeader<ResidentHeader>(type, name, flags, value_offset, value);
  header.value_length = uint32_t(value.size());
  header.value_offset = uint16_t(value_offset);
  header.indexed = type == kFileName;
  return MakeRecord(header, name, value_offset, value);
}

uint32_t NonresidentStart(const std::u16string& name) {
  return uint32_t(AlignUp(sizeof(NonresidentHeader) + 2 * name.size()));
}

AttributeRecord MakeNonresident(uint32_t type, const std::u16string& name, uint16_t flags,
                                uint64_t lowest_vcn, uint64_t end, Bytes pairs) {
  const size_t pairs_offset = NonresidentStart(name);
  auto header = MakeHeader<NonresidentHeader>(type, name, flags, pairs_offset, pairs);
  header.nonresident = 1;
  header.lowest_vcn = lowest_vcn;
  header.highest_vcn = end - 1;
  header.pairs_offset = uint16_t(pairs_offset);
  return MakeRecord(header, name, pairs_offset, pairs);
}

}  // namespace ntfs
