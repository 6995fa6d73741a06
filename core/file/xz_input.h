#pragma once

#include "core/file/unpacking_file.h"

// Reads the first xz stream from the source's position on. The source stays the caller's and must
// outlive the stream. Never throws: the first Read tells when the source holds something else.
unpacking_file* InputXZStream(i_file* source);
