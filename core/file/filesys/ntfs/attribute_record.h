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
// Returns 0 for resident attributes, which have no VCNs.
uint64_t LowestVcnOf(const AttributeHeader& attribute);
Bytes ResidentValueOf(const AttributeRecord& record);
Bytes MappingPairsOf(const NonresidentHeader& attribute);

// Makes the record of an attribute that has its value there. It gets its instance number together
// with its place.
AttributeRecord MakeResident(uint32_t type, const std::u16string& name, uint16_t flags,
                             Bytes value);
// Returns how long a record from MakeNonresident is without its mapping pairs.
uint32_t NonresidentStart(const std::u16string& name);
// Makes the record of an attribute, or of a part of one, whose value lies in clusters. Its sizes
// are left at 0.
AttributeRecord MakeNonresident(uint32_t type, const std::u16string& name, uint16_t flags,
                                uint64_t lowest_vcn, uint64_t end, Bytes pairs);

}  // namespace ntfs
