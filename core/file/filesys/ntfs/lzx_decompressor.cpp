/*
 * Decodes a chunk of LZX data. DecompressImpl resets the state, reads blocks until the target is
 * full, and finally turns the targets of x86 calls back into relative ones. ReadBlock passes each
 * block to the reader for its type. These readers share the bit reader, the output position and
 * the recent distances, and the compressed ones also build on earlier tree lengths, so blocks can
 * only be decoded in order. Reset gives each chunk a fresh start.
 */
#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <utility>

#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/huffman.h"
#include "core/file/filesys/ntfs/lz_copy.h"
#include "core/file/filesys/ntfs/wof_decompressor.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/lzx_decompressor"};

constexpr uint32_t kMaxChunkSize = 32768;
constexpr uint32_t kSlots = 30;  // classes of match distances

enum BlockType : uint32_t { kVerbatim = 1, kAlignedOffset = 2, kUncompressed = 3 };

// Distances of a slot begin at its base; so many bits tell which it is.
constexpr uint32_t FooterBits(uint32_t slot) {
  return slot < 4 ? 0 : slot / 2 - 1;
}
// Slot 8 has base 16 and 3 more bits, so it covers 16 to 23. The last one, 29, begins at 24576 and
// has 13 bits.
constexpr auto kSlotBases = [] {
  std::array<uint32_t, kSlots> bases{};
  for (uint32_t slot = 1; slot < kSlots; ++slot) {
    bases[slot] = bases[slot - 1] + (1 << FooterBits(slot - 1));
  }
  return bases;
}();

// What the end of the input cuts off counts as zeros; the next symbol tells that it has ended.
inline uint32_t ReadField(BitReader& bits, uint32_t count) {
  bits.Fill();
  // The count goes from 0, for slots without a footer, to 16, for the size of a block.
  const uint32_t value = bits.Peek() >> (16 - count);
  bits.Skip(std::min(count, bits.Count()));
  return value;
}

class Decompressor : public WofDecompressor {
 public:
  void DecompressImpl(std::span<const uint8_t> source, std::span<uint8_t> target) override;

 private:
  void Reset(std::span<const uint8_t> source);
  void ReadBlock();
  void ReadUncompressedBlock(uint32_t size);
  void ReadCompressedBlock(uint32_t size, bool aligned);
  void ReadTree(std::span<uint8_t> lengths);
  uint32_t ReadDistance(BitReader& bits, uint32_t slot, bool aligned);

  BitReader bits_;
  std::span<uint8_t> target_;
  uint32_t position_;
  std::array<uint32_t, 3> recent_;  // the last match distances
  // The trees of a block are told as differences from those of the block before.
  std::array<uint8_t, 256 + 8 * kSlots> main_lengths_;
  std::array<uint8_t, 249> length_lengths_;
  HuffmanCode main_;
  HuffmanCode length_;
  HuffmanCode aligned_;
  HuffmanCode pretree_;
};

// These values belong to the format: the first block may use the recent distances at once, and
// tells its trees as differences from zeros.
void Decompressor::Reset(std::span<const uint8_t> source) {
  bits_ = BitReader(source);
  position_ = 0;
  recent_.fill(1);
  main_lengths_.fill(0);
  length_lengths_.fill(0);
}

// Takes the lengths of the previous block and replaces them in place. The lengths of a small tree
// come first, whose symbols then tell the differences and runs.
void Decompressor::ReadTree(std::span<uint8_t> lengths) {
  std::array<uint8_t, 20> pretree_lengths;
  for (uint8_t& length : pretree_lengths) length = uint8_t(ReadField(bits_, 4));
  pretree_.Build(pretree_lengths);
  // Differences are taken off modulo 17: an old length of 5 with difference 2 gives 3, and 1 with
  // difference 3 gives 15.
  const auto changed = [&](size_t at, uint32_t difference) {
    return uint8_t((lengths[at] + 17 - difference) % 17);
  };
  for (size_t i = 0; i < lengths.size();) {
    const uint32_t symbol = pretree_.ReadSymbol(bits_);
    uint32_t run = 1;
    uint8_t length = 0;
    if (symbol < 17) {
      length = changed(i, symbol);
    } else if (symbol == 17) {
      // Symbol 17 stands for 4 to 19 zeros and 18 for 20 to 51. The last symbol, 19, repeats a
      // length 4 or 5 times.
      run = 4 + ReadField(bits_, 4);
    } else if (symbol == 18) {
      run = 20 + ReadField(bits_, 5);
    } else {
      run = 4 + ReadField(bits_, 1);
      const uint32_t difference = pretree_.ReadSymbol(bits_);
      // Symbols for runs make no sense as a difference.
      Require(difference < 17, kHere.At());
      length = changed(i, difference);
    }
    // A run ends with its tree. Since the main tree is read in two parts, none may cross from
    // literals to matches.
    Require(run <= lengths.size() - i, kHere.At());
    std::fill_n(lengths.begin() + i, run, length);
    i += run;
  }
}

void Decompressor::ReadBlock() {
  const uint32_t type = ReadField(bits_, 3);
  const uint32_t size = ReadField(bits_, 1) ? kMaxChunkSize : ReadField(bits_, 16);
  // This also ends the loop in DecompressImpl when the input runs out amid empty blocks: the
  // missing bits read as type 0, which is refused.
  Require(type >= kVerbatim && type <= kUncompressed, kHere.At());
  Require(size <= target_.size() - position_, kHere.At());
  type == kUncompressed ? ReadUncompressedBlock(size)
                        : ReadCompressedBlock(size, type == kAlignedOffset);
}

void Decompressor::ReadUncompressedBlock(uint32_t size) {
  bits_.Align();
  for (uint32_t& distance : recent_) {
    // Taken as they are. ReadCompressedBlock refuses a distance that is 0 or leads too far, once a
    // match uses it.
    distance = boost::endian::load_little_u32(bits_.ReadBytes(4).data());
  }
  std::ranges::copy(bits_.ReadBytes(size), target_.begin() + position_);
  position_ += size;
  // Words begin at even places. Behind the last block the filling may be missing.
  if (size % 2 && position_ < target_.size()) bits_.ReadBytes(1);
}

uint32_t Decompressor::ReadDistance(BitReader& bits, uint32_t slot, bool aligned) {
  if (slot < recent_.size()) {
    // The two change places, and the third stays: slot 2 turns 10, 20, 30 into 30, 20, 10.
    std::swap(recent_[0], recent_[slot]);
    return recent_[0];
  }
  const uint32_t count = FooterBits(slot);
  uint32_t footer;
  if (aligned && count >= 3) {
    // In aligned blocks, the lowest three bits have a code of their own, and only the ones above
    // are plain.
    footer = ReadField(bits, count - 3) << 3;
    footer += aligned_.ReadSymbol(bits);
  } else {
    footer = ReadField(bits, count);
  }
  // Slot 8 with footer 5 gives 16 + 5 - 2 = 19, which pushes out the oldest distance. The 2 makes
  // slot 3, the first one here, begin at distance 1.
  recent_ = {kSlotBases[slot] + footer - 2, recent_[0], recent_[1]};
  return recent_[0];
}

void Decompressor::ReadCompressedBlock(uint32_t size, bool aligned) {
  if (aligned) {
    std::array<uint8_t, 8> lengths;
    for (uint8_t& length : lengths) length = uint8_t(ReadField(bits_, 3));
    aligned_.Build(lengths);
  }
  ReadTree(std::span(main_lengths_).first(256));
  ReadTree(std::span(main_lengths_).subspan(256));
  main_.Build(main_lengths_);
  ReadTree(length_lengths_);
  length_.Build(length_lengths_);

  BitReader bits = bits_;  // of its own, so that it stays in registers
  uint8_t* const start = target_.data();
  uint8_t* to = start + position_;
  uint8_t* const end = to + size;
  while (to < end) {
    const uint32_t symbol = main_.ReadSymbol(bits);
    if (symbol < 256) {
      *to++ = uint8_t(symbol);
      continue;
    }
    // Symbol 300 is 44 above the literals: the low bits, 4, give length 6, and 44 >> 3 is slot 5.
    // Low bits of 7 call for another symbol, which adds up to 248 to the 9.
    uint32_t length = (symbol & 7) + 2;
    if (length == 7 + 2) length += length_.ReadSymbol(bits);
    const uint32_t distance = ReadDistance(bits, (symbol - 256) >> 3, aligned);
    Require(distance - 1 < uint32_t(to - start), kHere.At());  // 0 is none
    Require(length <= uint32_t(end - to), kHere.At());
    CopyMatch(to, distance, length, end);
    to += length;
  }
  // The next block reads on from bits_, so it has to catch up with the local reader.
  bits_ = bits;
  position_ += size;
}

// Compressors turn the relative targets of x86 calls into absolute ones, which repeat more often.
// They take the file for 12,000,000 bytes long, whatever its size.
void TranslateCalls(std::span<uint8_t> data) {
  constexpr int32_t kFileSize = 12000000;
  constexpr size_t kUntouched = 10;  // at the end
  if (data.size() <= kUntouched) return;
  const auto end = data.end() - kUntouched;
  for (auto at = std::find(data.begin(), end, 0xE8); at < end; at = std::find(at, end, 0xE8)) {
    const int32_t position = int32_t(at - data.begin());
    const int32_t target = boost::endian::load_little_s32(&at[1]);
    if (target >= -position && target < kFileSize) {
      // At position 1000, a stored 5000 becomes 4000. A stored -200 becomes 11999800, as values
      // from -position to -1 stand for targets that were too large to add the position.
      boost::endian::store_little_s32(&at[1], target + (target >= 0 ? -position : kFileSize));
    }
    // Skips the operand, whose bytes may contain 0xE8 too. This can lead past `end`, from where
    // the search must not go on.
    at += 5;
    if (at >= end) break;
  }
}

void Decompressor::DecompressImpl(std::span<const uint8_t> source, std::span<uint8_t> target) {
  Reset(source);
  target_ = target;
  while (position_ < target_.size()) ReadBlock();
  // Has to wait for the last block, since matches copy the bytes as they were before the
  // translation.
  TranslateCalls(target_);
}

}  // namespace

std::unique_ptr<WofDecompressor> CreateLzxDecompressor() {
  return std::make_unique<Decompressor>();
}

}  // namespace ntfs
