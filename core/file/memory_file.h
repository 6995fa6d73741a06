#pragma once

#include <algorithm>
#include <cstring>
#include <memory>

#include "core/file/file.h"

namespace Common::inline Vantrel {

// A stream over memory that grows as it is written, up to 1 GiB. Reading at or past the end
// delivers nothing; writing past the end fills the gap with zeros.
class MemoryFile : public rio_file {
 public:
  virtual const char* GetData() const = 0;  // until the next change; null when the file is empty
};

MemoryFile* CreateMemoryFile();  // new and empty, owned by the caller

}  // namespace Common::inline Vantrel

// Reads bytes that are in memory already, without copying them. It has no errors of its own, and a
// pending one doesn't stop it.
template <typename Byte>
class buf_ifile : public ri_file {
  static_assert(sizeof(Byte) == 1);

 public:
  // The bytes stay the caller's and must outlive the stream.
  buf_ifile(const Byte* data, uint32_t length) : data_(data), length_(length) {}
  buf_ifile(std::unique_ptr<Byte[]> data, uint32_t length)
      : owned_(std::move(data)), data_(owned_.get()), length_(length) {}

  using i_file::Read;
  void Read(void* to, uint32_t count, uint32_t* got) override {
    *got = 0;
    if (count == 0 || position_ < 0 || position_ >= length_) return;
    *got = uint32_t(std::min<int64_t>(count, length_ - position_));
    memcpy(to, data_ + position_, *got);
    position_ += *got;
  }
  uint64_t Seek(uint64_t position) override { return position_ = int64_t(position); }
  uint64_t SeekCur(int64_t delta) override { return Seek(uint64_t(position_) + uint64_t(delta)); }
  uint64_t SeekEnd(int64_t delta) override { return Seek(length_ + uint64_t(delta)); }

 private:
  std::unique_ptr<Byte[]> owned_;
  const Byte* data_;
  int64_t position_ = 0;  // any value, also past the end or negative
  uint32_t length_;
};
