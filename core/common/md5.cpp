#include "core/common/md5.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// The sines of 1 to 64, times 2 to the power of 32.
constexpr uint32_t kSines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391,
};
constexpr int kRotations[4][4] = {
    {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

void MD5Transform(uint32_t state[4], const void* block) {
  uint32_t words[16];
  memcpy(words, block, sizeof words);
  uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
  for (uint32_t i = 0; i < 64; ++i) {
    uint32_t mixed, word;
    switch (i / 16) {
      case 0:
        mixed = (b & c) | (~b & d);
        word = i;
        break;
      case 1:
        mixed = (b & d) | (c & ~d);
        word = 5 * i + 1;
        break;
      case 2:
        mixed = b ^ c ^ d;
        word = 3 * i + 5;
        break;
      default:
        mixed = c ^ (b | ~d);
        word = 7 * i;
        break;
    }
    const uint32_t sum = a + mixed + kSines[i] + words[word % 16];
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, kRotations[i / 16][i % 4]);
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

}  // namespace

MD5Context::MD5Context()
    : state_{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}, count_(0), block_{} {}

void MD5Context::Update(const void* data, uint32_t length) {
  const auto* next = static_cast<const uint8_t*>(data);
  while (length) {
    const uint32_t filled = count_ % 64;
    const uint32_t step = std::min(length, 64 - filled);
    if (step == 64) {
      MD5Transform(state_, next);
    } else {
      memcpy(block_ + filled, next, step);
      if (filled + step == 64) MD5Transform(state_, block_);
    }
    count_ += step;
    next += step;
    length -= step;
  }
}

void MD5Context::Final(uint8_t digest[16]) {
  constexpr uint8_t kEnd[64] = {0x80};
  const uint64_t bits = count_ * 8;
  Update(kEnd, 1 + (119 - count_ % 64) % 64);  // leaves 8 bytes of the block
  Update(&bits, 8);
  memcpy(digest, state_, 16);
  memset(static_cast<void*>(this), 0, sizeof *this);
}

void MD5Crypt(MD5CryptRecord& record, const char* password, int32_t length) {
  const auto add_password = [&](MD5Context& md5) { md5.Update(password, length); };
  const auto add_salt = [&](MD5Context& md5) { md5.Update(record.salt, sizeof record.salt); };
  const auto add_digest = [&](MD5Context& md5) { md5.Update(record.digest, sizeof record.digest); };

  MD5Context alternate;
  add_password(alternate);
  add_salt(alternate);
  add_password(alternate);
  alternate.Final(record.digest);

  MD5Context first;
  add_password(first);
  first.Update("$1$", 3);
  add_salt(first);
  for (int32_t left = length; left > 0; left -= 16) {
    first.Update(record.digest, std::min(left, 16));
  }
  for (int32_t bits = length; bits; bits >>= 1) first.Update(bits & 1 ? "" : password, 1);
  first.Final(record.digest);

  for (int round = 0; round < 1000; ++round) {
    MD5Context md5;
    round % 2 ? add_password(md5) : add_digest(md5);
    if (round % 3) add_salt(md5);
    if (round % 7) add_password(md5);
    round % 2 ? add_digest(md5) : add_password(md5);
    md5.Final(record.digest);
  }
}
