#pragma once

#include <string>

// These change the files on the device that the loader was started from, with paths as for opening
// them. Failures are thrown.
namespace EfiLoader {

void DeleteFile(const std::u16string& path);

// Gives a file another path, in place of a file that has it already. The source stays until the
// target is whole on the disk. If the power fails before the end, the same call at the next start
// goes on.
void MoveFile(const std::u16string& source, const std::u16string& target);

}  // namespace EfiLoader
