/*
 * Does the less frequent work of reading Huffman codes: realigning the bits, building the tables,
 * and finding codes too long for the quick table. Build must run before symbols are read. Codes
 * are treated as ascending ranges of 16-bit values, shorter codes first, and both ways of lookup
 * rely on that.
 */
#include "core/file/filesys/ntfs/huffman.h"

#include <algorithm>

#include "core/common/file_errors.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/huffman"};

}  // namespace

void BitReader::RaiseDamage() {
  throw Common::Error(kHere.At(), Common::kFileCorrupted);
}

// With 21 bits ready, 5 are left of a word: they are skipped, and the 16 behind them are given
// back to the source. With 16, a word has just ended and a whole one is skipped.
void BitReader::Align() {
  Fill();
  Skip(count_ % 16 ? count_ % 16 : std::min(count_, 16u));
  next_ -= count_ / 8;
  bits_ = 0;
  count_ = 0;
}

void HuffmanCode::Build(std::span<const uint8_t> lengths) {
  std::array<uint16_t, kMaxLength + 1> places{};
  for (const uint8_t length : lengths) ++places[length];
  places[0] = 0;
  uint32_t end = 0;
  uint16_t symbols = 0;
  for (uint32_t length = 0; length <= kMaxLength; ++length) {
    // A code of length 2 covers 16384 values, so lengths 1, 2 and 2 fill exactly 65536.
    end += places[length] << (kMaxLength - length);
    ends_[length] = end;
    shorter_[length] = symbols;
    symbols += places[length];
    places[length] = shorter_[length];
  }
  if (end != 0 && end != 1 << kMaxLength) throw Common::Error(kHere.At(), Common::kFileCorrupted);

  for (uint32_t symbol = 0; symbol < lengths.size(); ++symbol) {
    if (lengths[symbol]) symbols_[places[lengths[symbol]]++] = uint16_t(symbol);
  }
  auto entry = quick_.begin();
  uint32_t symbol = 0;
  for (uint32_t length = 1; length <= kQuickBits; ++length) {
    // By now places holds where the symbols of each length end.
    for (; symbol < places[length]; ++symbol) {
      entry = std::fill_n(entry, 1 << (kQuickBits - length), symbols_[symbol] << 5 | length);
    }
  }
  std::fill(entry, quick_.end(), 0);
}

uint32_t HuffmanCode::FindLongCode(uint32_t next) const {
  uint32_t length = kQuickBits + 1;
  while (length <= kMaxLength && next >= ends_[length]) ++length;
  if (length > kMaxLength) throw Common::Error(kHere.At(), Common::kFileCorrupted);  // empty
  // If codes of 10 bits end at 65472, then 65510 is 38 further on, and 38 >> 5 picks the second
  // code of 11 bits.
  const uint32_t place = shorter_[length] + ((next - ends_[length - 1]) >> (kMaxLength - length));
  return symbols_[place] << 5 | length;
}

}  // namespace ntfs
