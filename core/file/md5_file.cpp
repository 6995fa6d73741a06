/*
 * Feeds a stream through MD5 piece by piece until a read comes short, and only then writes the
 * digest.
 */
#include "core/file/md5_file.h"

#include <vector>

#include "core/common/file_errors.h"
#include "core/common/md5.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/md5_file"};

}  // namespace

Common::Error CalcMD5File(i_file* file, uint8_t digest[16], uint32_t buffer_size) {
  if (!file) return Common::Error(kHere.At(), Common::kReadFailed);
  std::vector<uint8_t> buffer(buffer_size);
  MD5Context md5;
  uint32_t got;
  // 8192 bytes in pieces of 4096 take three reads, the last of which gets 0.
  do {
    got = 0;
    file->Read(buffer.data(), buffer_size, &got);
    if (file->HasError()) return file->TakeError();
    md5.Update(buffer.data(), got);
  } while (got == buffer_size);
  md5.Final(digest);
  return Common::NoError;
}
