#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace ntfs {

// Reads 16-bit little-endian words from their highest bit on, as XPRESS and LZX write them. Whole
// bytes can stand in between, behind the words that bits were taken from.
class BitReader {
 public:
  BitReader() = default;
  explicit BitReader(std::span<const uint8_t> source)
      : next_(source.data()), end_(source.data() + source.size()) {}

  // Makes 16 bits ready, or all that are left. The next word is put in place even when it isn't due
  // yet, which does no harm and saves asking.
  void Fill() {
    if (end_ - next_ >= 2) {
      bits_ |= uint32_t(next_[0] | next_[1] << 8) << 16 >> count_;
      next_ += (~count_ & 16) / 8;  // unless 16 bits were ready without it
      count_ |= 16;
    } else if (next_ != end_ && count_ < 16) {  // the last byte of an odd number is a high one
      bits_ |= uint32_t(*next_++) << 24 >> count_;
      count_ += 8;
    }
  }
  uint32_t Count() const { return count_; }      // of the bits that are ready
  uint32_t Peek() const { return bits_ >> 16; }  // the next 16, with zeros behind the last
  void Skip(uint32_t count) {                    // raises "The file is corrupted." past the end
    if (count > count_) RaiseDamage();
    bits_ <<= count;
    count_ -= count;
  }
  uint32_t Read(uint32_t count) {  // up to 16
    Fill();
    const uint32_t value = Peek() >> (16 - count);
    Skip(count);
    return value;
  }

  // Goes on at the next word, past a whole one where a word has just ended.
  void Align();
  std::span<const uint8_t> ReadBytes(uint32_t count) {
    if (count > uint32_t(end_ - next_)) RaiseDamage();
    bits_ &= ~(~0u >> count_);  // without what isn't due
    next_ += count;
    return {next_ - count, count};
  }

 private:
  [[noreturn]] static void RaiseDamage();

  const uint8_t* next_ = nullptr;
  const uint8_t* end_ = nullptr;
  uint32_t bits_ = 0;  // from the highest on; behind them may stand what isn't due yet
  uint32_t count_ = 0;
};

// A canonical Huffman code over up to 512 symbols. Short codes are looked up, long ones searched.
class HuffmanCode {
 public:
  static constexpr uint32_t kMaxLength = 16;

  // Takes the length of each symbol's code, 0 for symbols that don't occur. Without any symbol the
  // code is empty; lengths that leave gaps or overlap raise "The file is corrupted.".
  void Build(std::span<const uint8_t> lengths);
  bool Empty() const { return ends_[kMaxLength] == 0; }

  // Raises "The file is corrupted." at the end of the bits, and always when the code is empty.
  uint32_t ReadSymbol(BitReader& bits) const {
    bits.Fill();
    const uint32_t next = bits.Peek();
    uint32_t entry = quick_[next >> (16 - kQuickBits)];
    if (entry == 0) entry = FindLongCode(next);
    bits.Skip(entry & 31);
    return entry >> 5;
  }

 private:
  static constexpr uint32_t kQuickBits = 10;

  uint32_t FindLongCode(uint32_t next) const;

  std::array<uint16_t, 1 << kQuickBits>
      quick_;                          // symbol and length by the next bits; 0: a longer one
  std::array<uint16_t, 512> symbols_;  // in the order of their codes
  // Where the codes of each length end, as 16 bits, and how many symbols have shorter ones.
  std::array<uint32_t, kMaxLength + 1> ends_{};
  std::array<uint16_t, kMaxLength + 1> shorter_;
};

}  // namespace ntfs
