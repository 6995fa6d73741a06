/*
 * Moves bytes from one stream to another through a single buffer until a read comes short or
 * empty.
 */
#include "core/file/stream_copy.h"

#include <memory>
#include <new>

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/stream_copy"};

}  // namespace

Common::Error SimpleCopyFile(i_file* from, o_file* to, uint64_t* copied, uint32_t buffer_size) {
  *copied = 0;
  if (!from) return Common::Error(kHere.At(), Common::kReadFailed);
  if (!to) return Common::Error(kHere.At(), Common::kWriteFailed);
  // The nothrow form makes a lack of memory a returned error instead of an exception.
  const std::unique_ptr<char[]> buffer(new (std::nothrow) char[buffer_size]);
  if (!buffer) return Common::Error(kHere.At(), Common::kNotEnoughMemory);
  for (;;) {
    uint32_t got = 0;
    from->Read(buffer.get(), buffer_size, &got);
    // Bytes that came together with an error are neither written nor counted.
    if (from->HasError()) return from->TakeError();
    if (got == 0) return Common::NoError;
    to->Write(buffer.get(), got);
    if (to->HasError()) return to->TakeError();
    *copied += got;
    // A short piece is the last one, which saves a further read.
    if (got < buffer_size) return Common::NoError;
  }
}

Common::Error CopyFile(i_file* from, o_file* to, uint32_t buffer_size) {
  uint64_t copied;
  return SimpleCopyFile(from, to, &copied, buffer_size);
}
