#pragma once

#include <cstdint>
#include <span>

#include "core/common/file_errors.h"

namespace ntfs {

using Bytes = std::span<const uint8_t>;

// The structure that lies `offset` bytes into the data. Raises "The file is corrupted." unless it
// lies there whole.
template <class T>
const T& At(Bytes data, size_t offset, const Common::ErrorLocation& at) {
  static_assert(alignof(T) == 1, "what lies on a disk is made of bytes and boost::endian types");
  Require(offset <= data.size() && sizeof(T) <= data.size() - offset, at);
  return *reinterpret_cast<const T*>(data.data() + offset);
}

// Marks a step as under way as long as it lives. Raises "The file is corrupted." when that is so
// already, since only damage makes such a step need itself.
class StepUnderWay {
 public:
  StepUnderWay(bool& mark, const Common::ErrorLocation& at) : mark_(mark) {
    Require(!mark, at);
    mark = true;
  }
  StepUnderWay(const StepUnderWay&) = delete;
  ~StepUnderWay() { mark_ = false; }

 private:
  bool& mark_;
};

}  // namespace ntfs
