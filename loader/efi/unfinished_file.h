#pragma once

#include <memory>
#include <string>

#include "loader/efi/efi_file.h"

// The firmware takes several steps to overwrite a file or to delete it. After a power cut between
// them, the next start knows by a mark at the file's beginning that the rest is worth nothing, and
// that some of its clusters may be free already.
namespace EfiLoader {

// A file that is too short for the mark needs none: it has one cluster, which can be read even when
// it's free already.
void MarkAsUnfinished(EfiFile& file);
bool IsUnfinished(EfiFile& file);

// Tells whether an unfinished file has lost some of its clusters.
bool IsBroken(const std::u16string& path);

// Compares two files. One that can't be read has no content, and isn't even the same as itself.
bool HaveSameContent(ri_file& file, ri_file& other);

// Puts the content into a file that has another one. That isn't lost before the new one is in
// memory and sure of its room.
void Overwrite(std::unique_ptr<EfiFile> file, const std::u16string& path, ri_file& content);

}  // namespace EfiLoader
