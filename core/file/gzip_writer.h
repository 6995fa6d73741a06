#pragma once

#include <zlib.h>

#include <memory>

#include "core/file/file.h"
#include "core/file/gzip_format.h"

// What writing and extending gzip files share.

namespace Common::inline Vantrel {

// Packs to deflate data without any wrapping. zlib refuses a state that was moved, so the whole
// object is handed over.
struct Deflater {
  Deflater(int level, const ErrorLocation& at);  // where to say that memory is short
  ~Deflater() { deflateEnd(&stream); }
  Deflater(const Deflater&) = delete;
  Deflater& operator=(const Deflater&) = delete;

  z_stream stream = {};
};

// Writes the rest of a member whose beginning is on `output` already. `so_far` describes the data
// packed there.
o_file* ContinueZStream(o_file* output, std::unique_ptr<Deflater> deflater,
                        const GzipTrailer& so_far);

}  // namespace Common::inline Vantrel
