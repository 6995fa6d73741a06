/*
 * Gives the stream classes their shared behaviour: one pending error that is handed out and
 * cleared together, refusals for operations a class lacks, and full-count reads and writes built
 * on the counted virtual ones.
 */
#include "core/file/file.h"

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/include/file/file"};
constexpr Common::SourceFile kObject{"core/common/file_object"};

}  // namespace

void file_object::IOCTL(ioctl_request*) {
  FailUnsupported(kObject.At());
}

Common::Error file_object::TakeError() {
  const Common::Error error = lastError;
  lastError = Common::NoError;
  return error;
}

void file_object::FailUnsupported(const Common::ErrorLocation& at) {
  if (!HasError()) lastError = Common::Error(at, Common::kNotSupported);
}

void raccess_file::Rewind() {
  Seek(0);
}

uint64_t raccess_file::GetSize() {
  const uint64_t position = SeekCur(0);
  const uint64_t size = SeekEnd(0);
  // After a failed seek an error is pending, so this one does nothing and `size` is the all ones
  // that SeekEnd answered.
  Seek(position);
  return size;
}

void raccess_file::Unlock() {
  FailUnsupported(kHere.At());
}

void i_file::Read(void* to, uint32_t count) {
  uint32_t got = 0;
  Read(to, count, &got);
  // A failure keeps its own error; a short count without one means that the data ended.
  if (!HasError() && got != count) lastError = Common::Error(kHere.At(), Common::kEndOfFile);
}

void o_file::Write(const void* from, uint32_t count) {
  uint32_t written = 0;
  Write(from, count, &written);
  if (!HasError() && written != count) lastError = Common::Error(kHere.At(), Common::kDiskFull);
}

void ri_file::LockShared() {
  FailUnsupported(kHere.At());
}

void ro_file::LockExclusive() {
  FailUnsupported(kHere.At());
}
