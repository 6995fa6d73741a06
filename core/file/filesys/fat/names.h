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

// The name as it is shown, such as "readme.TXT". It's empty when a character can't be converted.
std::u16string ShortNameToString(const ShortEntry& entry);

// The name without the dots at its end, as other systems look it up. One of dots alone stays.
std::u16string WithoutDotsAtEnd(const std::u16string& name);

// The sum by which the parts of a long name are known to belong to this short one.
uint8_t Checksum(const ShortName& name);

}  // namespace fat
