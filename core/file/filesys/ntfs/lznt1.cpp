/*
 * Decodes LZNT1 data chunk by chunk. DecompressLZNT1 reads the header of each and either copies
 * the bytes or has DecompressChunk work through literals and copy tokens. Copies reach back only
 * within their own chunk, as its window is all that DecompressChunk sees.
 */
#include "core/file/filesys/ntfs/lznt1.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/filesys/ntfs/lz_copy.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/lznt1"};

constexpr size_t kChunkSize = 4096;

uint32_t Word(const uint8_t* bytes) {
  return bytes[0] | bytes[1] << 8;
}

// Decodes a chunk. Whatever its tokens leave of the window becomes zeros: it may end between two of
// them.
void DecompressChunk(std::span<const uint8_t> source, std::span<uint8_t> window) {
  const uint8_t* from = source.data();
  const uint8_t* const from_end = from + source.size();
  uint8_t* to = window.data();
  uint8_t* const to_end = to + window.size();
  uint32_t length_bits = 12;  // of a copy token; the more was written, the more tell the distance
  while (from < from_end && to < to_end) {
    uint32_t flags = *from++;
    for (int token = 0; token < 8 && from < from_end && to < to_end; ++token, flags >>= 1) {
      if ((flags & 1) == 0) {
        *to++ = *from++;
        continue;
      }
      if (from_end - from < 2) throw Common::Error(kHere.At(), Common::kFileCorrupted);
      const uint32_t copy = Word(from);
      from += 2;
      const size_t written = to - window.data();
      while ((size_t(1) << (16 - length_bits)) < written) --length_bits;
      // After 100 written bytes, length_bits is 9, since 2^7 = 128 is the first power to reach
      // 100. That leaves 7 bits for distances of 1 to 128 and 9 for lengths of 3 to 514.
      const size_t distance = (copy >> length_bits) + 1;
      const size_t length = (copy & ((1 << length_bits) - 1)) + 3;
      if (distance > written) throw Common::Error(kHere.At(), Common::kFileCorrupted);
      // A copy may run past the window; the excess is dropped.
      const size_t fitting = std::min<size_t>(length, to_end - to);
      CopyMatch(to, distance, fitting, to_end);
      to += fitting;
    }
  }
  std::fill(to, to_end, 0);
}

}  // namespace

void DecompressLZNT1(std::span<const uint8_t> source, std::span<uint8_t> target) {
  bool short_chunk = false;
  while (!target.empty() && source.size() >= 3) {
    const uint32_t header = Word(source.data());
    if (header == 0) break;
    // Header 0xB123 has the top bit for a compressed chunk, and 0x123 + 1 = 292 bytes follow.
    const size_t stored = (header & 0xFFF) + 1;
    source = source.subspan(2);
    // Only the last chunk may be a short stored one.
    if (short_chunk || stored > source.size()) {
      throw Common::Error(kHere.At(), Common::kFileCorrupted);
    }
    size_t decoded = std::min(kChunkSize, target.size());
    if (header & 0x8000) {
      DecompressChunk(source.first(stored), target.first(decoded));
    } else {
      decoded = std::min(decoded, stored);
      std::copy_n(source.data(), decoded, target.data());
      // Behind a short chunk, the target no longer stands at a multiple of 4096, where the next
      // one would belong.
      short_chunk = stored < kChunkSize;
    }
    source = source.subspan(stored);
    target = target.subspan(decoded);
  }
  std::fill(target.begin(), target.end(), 0);
}

}  // namespace ntfs
