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

}  // namespace ntfs
