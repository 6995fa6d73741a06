#pragma once

#include "core/file/file.h"

// Copies what is left of `from` to `to` in pieces of `buffer_size` bytes, of which one is in memory
// at a time. A failure of either stream is taken out of it and returned. `copied` counts the bytes
// of whole pieces written, also after a failure.
Common::Error SimpleCopyFile(i_file* from, o_file* to, uint64_t* copied, uint32_t buffer_size);
Common::Error CopyFile(i_file* from, o_file* to, uint32_t buffer_size);
