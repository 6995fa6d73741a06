#pragma once

#include <boost/endian/arithmetic.hpp>
#include <span>
#include <string>

#include "core/common/file_errors.h"

// Structures among bytes from a volume, whose sizes and offsets nobody can trust.
namespace refs {

using Bytes = std::span<const uint8_t>;

inline constexpr Common::SourceFile kBytesSource{"core/file/filesys/refs/bytes"};

inline bool Contains(Bytes bytes, uint64_t offset, uint64_t size) {
  return offset <= bytes.size() && size <= bytes.size() - offset;
}

// These raise "The file is corrupted." for what doesn't lie there whole.
inline Bytes Part(Bytes bytes, uint64_t offset, uint64_t size) {
  Require(Contains(bytes, offset, size), kBytesSource.At());
  return bytes.subspan(size_t(offset), size_t(size));
}

template <class T>
const T& At(Bytes bytes, uint64_t offset = 0) {
  static_assert(alignof(T) == 1, "what lies on a disk is made of bytes and boost::endian types");
  return *reinterpret_cast<const T*>(Part(bytes, offset, sizeof(T)).data());
}

inline std::u16string ReadText(Bytes bytes) {
  std::u16string text(bytes.size() / sizeof(char16_t), 0);
  for (size_t i = 0; i < text.size(); ++i) {
    text[i] = At<boost::endian::little_uint16_t>(bytes, i * sizeof(char16_t));
  }
  return text;
}

}  // namespace refs
