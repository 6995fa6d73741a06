#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// These take the values of firmware variables apart and put them together.
namespace Uefi {

using Bytes = std::vector<uint8_t>;

// Walks over bytes that it doesn't own. A read that fails leaves it where it was.
class ByteReader {
 public:
  explicit ByteReader(std::span<const uint8_t> bytes) : rest_(bytes) {}

  bool ReadBytes(Bytes& out, size_t count);
  bool ReadWideString(std::u16string& out);  // up to its terminator, which is skipped
  std::span<const uint8_t> Rest() const { return rest_; }

 private:
  std::span<const uint8_t> rest_;
};

void Append(Bytes& bytes, const void* data, size_t size);
template <typename Structure>
void Append(Bytes& bytes, const Structure& structure) {
  Append(bytes, &structure, sizeof(structure));
}

void AppendWideString(Bytes& bytes, const char16_t* text);  // with its terminator

// Tells whether the first bytes hold the others as a run, at any offset. An empty run is found in
// any bytes but none.
bool Contains(std::span<const uint8_t> bytes, std::span<const uint8_t> run);

}  // namespace Uefi
