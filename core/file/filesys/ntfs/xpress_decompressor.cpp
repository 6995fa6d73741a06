/*
 * Decodes one chunk of Xpress data with Huffman codes. A table of code lengths comes first, then
 * symbols: those below 256 are bytes, the others are matches that repeat earlier output. The code
 * is built anew for each chunk and kept in the object, so one object can decode only one chunk at
 * a time.
 */
#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/huffman.h"
#include "core/file/filesys/ntfs/lz_copy.h"
#include "core/file/filesys/ntfs/wof_decompressor.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/xpress_decompressor"};

constexpr uint32_t kTableSize = 256;  // 512 code lengths of 4 bits

class Decompressor : public WofDecompressor {
 public:
  void DecompressImpl(std::span<const uint8_t> source, std::span<uint8_t> target) override;

 private:
  void ReadSymbols(std::span<const uint8_t> table);

  HuffmanCode code_;
};

void Decompressor::ReadSymbols(std::span<const uint8_t> table) {
  std::array<uint8_t, 2 * kTableSize> lengths;
  for (uint32_t i = 0; i < kTableSize; ++i) {
    // The low half belongs to the even symbol: 0x53 at index 1 gives symbol 2 a length of 3 and
    // symbol 3 a length of 5.
    lengths[2 * i] = table[i] & 15;
    lengths[2 * i + 1] = table[i] >> 4;
  }
  code_.Build(lengths);
  Require(!code_.Empty(), kHere.At());
}

// Reads how many bytes a match repeats: 3 or more.
uint32_t ReadMatchLength(uint32_t symbol, BitReader& bits) {
  uint32_t length = symbol & 15;
  if (length == 15) {
    bits.Fill();  // the bytes stand behind the word that the next bits come from
    length += bits.ReadBytes(1)[0];
    if (length == 15 + 255) {
      const auto whole = bits.ReadBytes(2);
      // This number replaces the sum instead of adding to it: 0x200 gives 512 + 3 = 515 bytes. A
      // single extra byte of 10 gives 15 + 10 + 3 = 28.
      length = whole[0] | whole[1] << 8;
    }
  }
  return length + 3;
}

void Decompressor::DecompressImpl(std::span<const uint8_t> source, std::span<uint8_t> target) {
  Require(source.size() >= kTableSize + 4, kHere.At());
  ReadSymbols(source.first(kTableSize));
  BitReader bits(source.subspan(kTableSize));
  uint8_t* to = target.data();
  uint8_t* const end = to + target.size();
  while (to < end) {
    const uint32_t symbol = code_.ReadSymbol(bits);
    if (symbol < 256) {
      *to++ = uint8_t(symbol);
      continue;
    }
    const uint32_t length = ReadMatchLength(symbol, bits);
    // Symbol 0x153 has 5 distance bits and a length of 3 + 3 = 6; its distance is 32 plus the next
    // 5 bits. Those bits are read only after any extra length bytes, as the stream has them in
    // this order.
    const uint32_t distance_bits = (symbol - 256) >> 4;
    const uint32_t distance = (1 << distance_bits) + bits.Read(distance_bits);
    // A match may neither begin before the target nor run past its end.
    Require(distance <= size_t(to - target.data()) && length <= size_t(end - to), kHere.At());
    CopyMatch(to, distance, length, end);
    to += length;
  }
}

}  // namespace

std::unique_ptr<WofDecompressor> CreateXpressDecompressor() {
  return std::make_unique<Decompressor>();
}

}  // namespace ntfs
