/*
 * Computes the hash under which an indexed directory files a name. The name is cut into pieces of
 * 16 or 32 bytes, each piece is packed into words and mixed into a state of four words, and one of
 * these becomes the result. The numbers are stored on the disk, so the constants, the order of
 * words and the padding must stay exactly as they are, or names on existing volumes are no longer
 * found.
 */
#include "core/file/filesys/extfs/name_hash.h"

#include <algorithm>
#include <bit>

namespace extfs {
namespace {

// Packs four bytes into a word, the first one highest. Behind the name's end its length fills the
// rest.
void PackName(std::string_view name, bool unsigned_bytes, uint32_t* words, size_t count) {
  const uint32_t length = uint32_t(name.size());
  const uint32_t padding = length * 0x01010101;
  for (size_t i = 0; i < count; ++i) {
    // The padding is shifted up as bytes come in, and four bytes push it out. "abc" gives
    // 0x03616263, and the words after it 0x03030303.
    words[i] = padding;
    for (size_t at = 4 * i; at < std::min<size_t>(4 * i + 4, length); ++at) {
      // The two readings differ from byte 0x80 on. 0xE9 counts as 233 or as -23, and the negative
      // one borrows from the bytes packed before it.
      const int byte = unsigned_bytes ? uint8_t(name[at]) : int8_t(name[at]);
      words[i] = (words[i] << 8) + uint32_t(byte);
    }
  }
}

// Uses the first four words alone, as PackName fills no more than these for this version.
void TeaTransform(uint32_t (&state)[4], const uint32_t (&words)[8]) {
  uint32_t x = state[0];
  uint32_t y = state[1];
  uint32_t sum = 0;
  for (int round = 0; round < 16; ++round) {
    sum += 0x9E3779B9;
    x += ((y << 4) + words[0]) ^ (y + sum) ^ ((y >> 5) + words[1]);
    y += ((x << 4) + words[2]) ^ (x + sum) ^ ((x >> 5) + words[3]);
  }
  state[0] += x;
  state[1] += y;
}

void HalfMD4Transform(uint32_t (&state)[4], const uint32_t (&words)[8]) {
  struct Round {
    uint32_t (*mix)(uint32_t, uint32_t, uint32_t);
    uint32_t constant;
    uint8_t order[8];
    uint8_t shifts[4];
  };
  static constexpr Round kRounds[] = {
      {[](uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (~x & z); },
       0,
       {0, 1, 2, 3, 4, 5, 6, 7},
       {3, 7, 11, 19}},
      {[](uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (x & z) | (y & z); },
       0x5A827999,
       {1, 3, 5, 7, 0, 2, 4, 6},
       {3, 5, 9, 13}},
      {[](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; },
       0x6ED9EBA1,
       {3, 7, 2, 6, 1, 5, 0, 4},
       {3, 9, 11, 15}},
  };
  uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
  for (const Round& round : kRounds) {
    for (int step = 0; step < 8; ++step) {
      const uint32_t sum = a + round.mix(b, c, d) + words[round.order[step]] + round.constant;
      const uint32_t changed = std::rotl(sum, round.shifts[step % 4]);
      // The four variables swap roles instead of being named in turn. After the 24 steps each is
      // back in its own place for the sums below.
      a = d;  // whose turn is next
      d = c;
      c = b;
      b = changed;
    }
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

}  // namespace

uint32_t GetDirEntryHash(std::string_view name, HashVersion version, bool unsigned_bytes,
                         const little_uint32_t (&seed)[4]) {
  uint32_t state[4] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
  // One word other than 0 is enough for the seed to replace all four start values.
  if (std::any_of(seed, std::end(seed), [](uint32_t word) { return word != 0; })) {
    std::copy(seed, std::end(seed), state);
  }
  const bool tea = version == HashVersion::kTea;
  const size_t step = tea ? 16 : 32;
  // A name of 40 bytes goes through the half MD4 as 32 and 8 bytes, the second piece padded with
  // 8. An empty name skips the loop, and its hash comes from the start values.
  for (; !name.empty(); name.remove_prefix(std::min(step, name.size()))) {
    uint32_t words[8];
    PackName(name, unsigned_bytes, words, step / 4);
    tea ? TeaTransform(state, words) : HalfMD4Transform(state, words);
  }
  // The index uses the lowest bit to mark that equal hashes go on in the next block, so a hash
  // must leave it clear.
  const uint32_t hash = state[tea ? 0 : 1] & ~1u;
  return hash == 0xFFFFFFFE ? 0xFFFFFFFC : hash;  // the highest stands for the end of a directory
}

}  // namespace extfs
