#pragma once

#include <string>

#include "core/bootvars/boot_entry.h"

// These describe boot entries for people. Both append lines of text that end with CR LF.
namespace Uefi {

void DumpLoadOptions(const LoadOptions& options, std::u16string& text);
// Shows the entry's bytes too, as they are stored.
Common::Error DumpBootEntry(BootEntry& entry, std::u16string& text);

}  // namespace Uefi
