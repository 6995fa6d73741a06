#pragma once

#include <string>
#include <vector>

#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/format.h"

namespace ntfs {

// What stands in a record of the master file table for an attribute, or for a part of one.
using AttributeRecord = std::vector<uint8_t>;

inline const AttributeHeader& AttributeOf(const AttributeRecord& record) {
  return *reinterpret_cast<const AttributeHeader*>(record.data());
}
inline const NonresidentHeader& NonresidentOf(const AttributeRecord& record) {
  return *reinterpret_cast<const NonresidentHeader*>(record.data());
}
inline NonresidentHeader& NonresidentOf(AttributeRecord& record) {
  return *reinterpret_cast<NonresidentHeader*>(record.data());
}

std::u16string GetAttributeName(const AttributeHeader& attribute);
// 0 for resident ones.
uint64_t LowestVcnOf(const AttributeHeader& attribute);
Bytes ResidentValueOf(const AttributeRecord& record);
Bytes MappingPairsOf(const NonresidentHeader& attribute);

// The instance is left for who gives them a place.
AttributeRecord MakeResident(uint32_t type, const std::u16string& name, uint16_t flags,
                             Bytes value);
// How long the next one would be without its mapping pairs.
uint32_t NonresidentStart(const std::u16string& name);
// The sizes are left at 0.
AttributeRecord MakeNonresident(uint32_t type, const std::u16string& name, uint16_t flags,
                                uint64_t lowest_vcn, uint64_t end, Bytes pairs);

}  // namespace ntfs
