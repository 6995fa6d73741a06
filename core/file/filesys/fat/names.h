#pragma once

#include <optional>
#include <string>

#include "core/file/filesys/fat/format.h"

namespace fat {

// The names of the entries that every subdirectory begins with.
inline constexpr ShortName kSelfName{'.', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
inline constexpr ShortName kParentName{'.', '.', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};

// The form in which an entry would hold the name, or nothing when it can only be a long name.
std::optional<ShortName> ParseShortName(std::u16string name);

// The name as it is shown: "readme.TXT". Empty when a character can't be converted.
std::u16string ShortNameToString(const ShortEntry& entry);

// What other systems look for when they are asked for the name. One that has nothing but dots
// stays.
std::u16string WithoutDotsAtEnd(const std::u16string& name);

// Ties a long name to its short entry.
uint8_t Checksum(const ShortName& name);

}  // namespace fat
