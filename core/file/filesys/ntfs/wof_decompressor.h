#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace ntfs {

// Decodes the chunks of files that Windows' overlay filter compressed. Each chunk stands alone.
class WofDecompressor {
 public:
  virtual ~WofDecompressor() = default;

  // Fills all of `target`, at most 32,768 bytes, or raises "The file is corrupted.".
  virtual void DecompressImpl(std::span<const uint8_t> source, std::span<uint8_t> target) = 0;
};

std::unique_ptr<WofDecompressor> CreateXpressDecompressor();
std::unique_ptr<WofDecompressor> CreateLzxDecompressor();

}  // namespace ntfs
