#pragma once

#include "core/file/file.h"

// Copies a gzip file with a single member from `input` to `output` and continues the member with
// what is written. The old data is not packed again. In all else it's like OutputZStream, but it
// also throws when the file is damaged or anything follows the member.
o_file* AppendZStream(i_file* input, o_file* output, int level);
