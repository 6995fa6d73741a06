#pragma once

#include <string>

// Changes to the files on the device that the loader was started from, with paths as for opening
// them. Failures are thrown.
namespace EfiLoader {

// Whether two existing files are one. Letter case and short names make several paths to a file.
bool IsSameFile(const std::u16string& path, const std::u16string& other);

void DeleteFile(const std::u16string& path);

// Raises "The disk is full." when the volume has no room for the source in the target's place. A
// volume that doesn't tell its free space has it.
void CheckRoom(const std::u16string& source, const std::u16string& target);

// Copies the source to the target, in place of a file that is there, and deletes it once the target
// is on the disk.
void MoveFile(const std::u16string& source, const std::u16string& target);

}  // namespace EfiLoader
