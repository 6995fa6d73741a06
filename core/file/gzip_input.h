#pragma once

#include "core/file/unpacking_file.h"

// Reads the first member of a gzip file from the source's position on. The source stays the
// caller's and must outlive the stream. Throws when the source doesn't begin with a gzip header.
// The 8 bytes of the member's trailer are not looked at and count as unused.
unpacking_file* InputZStream(i_file* source);
