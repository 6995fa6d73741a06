#pragma once

#include <string>

// Paths as Windows writes them, in one normal form: every directory path starts with "C:\",
// "\\server\share\" or "\\?\", has backslashes only and ends with one. The empty path is the place
// above all roots.

// Reads `path`, in which both slashes separate, against the directory `base`. Answers false, with
// `out` unchanged, for a path that can't be one.
bool ResolveWindowsPath(const std::u16string& base, std::u16string& out, const char16_t* path);

// Tells whether an entry may have this name. With `drive` the name must be that of a drive, such as
// "C:".
bool IsValidWindowsFileName(const char16_t* name, bool drive);
