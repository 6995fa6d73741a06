#pragma once

#include "core/file/file.h"

// Packs what is written into one gzip member on `output`, which stays the caller's and must outlive
// the stream. Flush ends the member; deleting the stream does so too, but then nobody hears of a
// failure. Throws when the header can't be written. `level` is zlib's, 1 to 9 or -1.
o_file* OutputZStream(o_file* output, int level);
