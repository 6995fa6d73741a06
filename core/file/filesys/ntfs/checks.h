#pragma once

#include <cstdint>
#include <span>

#include "core/common/file_errors.h"

namespace ntfs {

using Bytes = std::span<const uint8_t>;

// For what a sound volume always fulfils.
inline void Require(bool holds, const Common::ErrorLocation& at) {
  if (!holds) throw Common::Error(at, Common::kFileCorrupted);
}

// The structure that lies `offset` bytes into the data. Raises "The file is corrupted." unless it
// lies there whole.
template <class T>
const T& At(Bytes data, size_t offset, const Common::ErrorLocation& at) {
  static_assert(alignof(T) == 1, "what lies on a disk is made of bytes and boost::endian types");
  Require(offset <= data.size() && sizeof(T) <= data.size() - offset, at);
  return *reinterpret_cast<const T*>(data.data() + offset);
}

}  // namespace ntfs
