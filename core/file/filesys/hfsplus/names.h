#pragma once

#include <span>
#include <string>

#include "core/file/filesys/hfsplus/format.h"

// A volume stores names of up to 255 UTF-16 units. They may hold a "/", but no ":". Callers of the
// driver see each of these two in the place of the other.
namespace hfsplus {

using NameUnits = std::span<const big_uint16_t>;

inline constexpr uint32_t kLongestName = 255;

std::u16string ToText(NameUnits name);

// Converts a component of a path to the name as it's stored. Raises kNotSupported when it's too
// long.
std::u16string ConvertFrom(const std::u16string& component);
// Converts a stored name to the component of a path.
std::u16string ConvertToComponent(std::u16string name);

// These compare names as they are, and without regard to case. The result is below 0 when `a` comes
// first, and 0 when both are the same name.
int CompareNamesBinary(NameUnits a, NameUnits b);
int CompareNamesCaseFolding(NameUnits a, NameUnits b);
// Returns the unit that stands for this one when case doesn't count, or 0 for one that doesn't
// count itself.
uint16_t FoldCharacter(uint16_t unit);

// These make the name of the folder in the root that keeps the files behind hard links, and the
// name of such a file.
std::u16string MakePrivateDataDirectoryName();
std::u16string MakeINodeName(uint32_t number);

// Whether a journal would have this name: two files in the root belong to it.
bool IsJournalFileName(const std::u16string& name, uint32_t parent_id);

}  // namespace hfsplus
