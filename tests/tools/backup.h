#pragma once

#include <istream>
#include <ostream>

#include "core/file/directory.h"

// The backup of one entry of a volume as a file: for each stream its kind, a byte, then its pieces,
// each a 32-bit little-endian length and so many bytes, then a length of 0. A byte of 0 ends it.

void SaveEntry(rio_dir& root, const std::string& path, std::ostream& to);  // "": the root itself
void RestoreEntry(rio_dir& root, const std::string& path, std::istream& from);
