#pragma once

#include <span>
#include <string>

#include "core/file/filesys/hfsplus/format.h"

// Names as a volume stores them are up to 255 UTF-16 units, any of them "/", but none ":". Callers
// see it the other way round.
namespace hfsplus {

using NameUnits = std::span<const big_uint16_t>;

inline constexpr uint32_t kLongestName = 255;

std::u16string ToText(NameUnits name);

// A path component to the name as it's stored. Raises kNotSupported when it's too long.
std::u16string ConvertFrom(const std::u16string& component);
// The way back.
std::u16string ConvertToComponent(std::u16string name);

// Below 0 when `a` comes first, 0 when they are the same name.
int CompareNamesBinary(NameUnits a, NameUnits b);
int CompareNamesCaseFolding(NameUnits a, NameUnits b);
// The unit that stands for it when case doesn't count, or 0 when it's passed over.
uint16_t FoldCharacter(uint16_t unit);

// The folder in the root that keeps the files behind hard links, and the name of such a file.
std::u16string MakePrivateDataDirectoryName();
std::u16string MakeINodeName(uint32_t number);

// The two files in the root that belong to the journal, if there is one.
bool IsJournalFileName(const std::u16string& name, uint32_t parent_id);

}  // namespace hfsplus
