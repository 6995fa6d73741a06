/*
 * Passes reads and writes on to other streams and takes over their errors after each call, so that
 * a failure stops the stream on top.
 */
#include "core/ramdisk/archive_streams.h"

#include <algorithm>

namespace LinuxEx {

void SkipableIFile::Read(void* to, uint32_t count, uint32_t* got) {
  *got = 0;
  if (HasError()) return;
  uint32_t first = 0;
  // A read of 0 bytes leaves the byte for later.
  if (pushed_back_ && count != 0) {
    static_cast<char*>(to)[first++] = *pushed_back_;
    pushed_back_.reset();
  }
  input_->Read(static_cast<char*>(to) + first, count - first, got);
  *got += first;
  lastError = input_->TakeError();
}

uint64_t SkipableIFile::SkipZeros() {
  for (uint64_t zeros = 0;; ++zeros) {
    char next = 0;
    uint32_t got = 0;
    Read(&next, 1, &got);
    if (got == 0) return zeros;
    if (next != 0) {
      // The input has already given this byte up. Of 0 0 7 9, SkipZeros answers 2 and the next
      // Read starts with 7.
      pushed_back_ = next;
      return zeros;
    }
  }
}

void SizeLimitedIFile::Read(void* to, uint32_t count, uint32_t* got) {
  *got = 0;
  if (HasError() || left_ == 0) return;
  input_->Read(to, uint32_t(std::min<uint64_t>(count, left_)), got);
  // Counts what came, not what was asked for.
  left_ -= *got;
  lastError = input_->TakeError();
}

void MultiWriter::Write(const void* from, uint32_t count, uint32_t* written) {
  *written = 0;
  for (o_file* target : targets_) {
    if (HasError()) return;
    target->Write(from, count);
    lastError = target->TakeError();
  }
  // After a failure `written` is 0, though earlier targets have the bytes.
  if (!HasError()) *written = count;
}

}  // namespace LinuxEx
