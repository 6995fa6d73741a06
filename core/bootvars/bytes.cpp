#include "core/bootvars/bytes.h"

#include <algorithm>
#include <cstring>

namespace Uefi {

bool ByteReader::ReadBytes(Bytes& out, size_t count) {
  if (count > rest_.size()) return false;
  out.assign(rest_.begin(), rest_.begin() + count);
  rest_ = rest_.subspan(count);
  return true;
}

bool ByteReader::ReadWideString(std::u16string& out) {
  std::u16string text(rest_.size() / sizeof(char16_t), 0);
  memcpy(text.data(), rest_.data(), text.size() * sizeof(char16_t));
  const size_t length = text.find(u'\0');
  if (length == text.npos) return false;
  out = text.substr(0, length);
  rest_ = rest_.subspan((length + 1) * sizeof(char16_t));
  return true;
}

void Append(Bytes& bytes, const void* data, size_t size) {
  const auto* first = static_cast<const uint8_t*>(data);
  bytes.insert(bytes.end(), first, first + size);
}

void AppendWideString(Bytes& bytes, const char16_t* text) {
  Append(bytes, text, (std::char_traits<char16_t>::length(text) + 1) * sizeof(char16_t));
}

bool Contains(std::span<const uint8_t> bytes, std::span<const uint8_t> run) {
  return std::search(bytes.begin(), bytes.end(), run.begin(), run.end()) != bytes.end();
}

}  // namespace Uefi
