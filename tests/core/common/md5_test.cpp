/*
 * Checks MD5 digests and the salted password digest built on them against the output of other
 * tools. Data goes in through any number of Update calls, and Final then writes the 16 bytes; how
 * the data was cut must not matter.
 */
#include "core/common/md5.h"

#include <gtest/gtest.h>

namespace {

std::string Hex(const uint8_t digest[16]) {
  std::string text;
  // The high half of each byte comes first: 0xd4 gives "d", then "4".
  for (int i = 0; i < 32; ++i) text += "0123456789abcdef"[digest[i / 2] >> (i % 2 ? 0 : 4) & 15];
  return text;
}

// As md5sum prints them, for as many letters "x". The end of the data falls into the last block or
// takes one more.
constexpr std::pair<uint32_t, const char*> kDigests[] = {
    {0, "d41d8cd98f00b204e9800998ecf8427e"},   {1, "9dd4e461268c8034f5c8564e155c67a6"},
    {55, "04364420e25c512fd958a70738aa8f72"},  {56, "668a72d5ba17f08e62dabcafad6db14b"},
    {63, "7dc2ca208106a2f703567bdff99d8981"},  {64, "c1bb4f81d892b2d57947682aeb252456"},
    {65, "1bc932052302d074bdec39795fe00cf6"},  {119, "ab347a5f68c8a443cfcddc633f12c24f"},
    {120, "fb98667f98096de92620b64f46e1c5b5"}, {128, "d69cb61a6ee87200676eb0d4b90edbcb"},
};

TEST(Md5, DigestsOfAnyLengthInAnyPieces) {
  for (const auto& [length, expected] : kDigests) {
    const std::string data(length, 'x');
    // Pieces of 17 straddle the 64-byte blocks, pieces of 64 match them, and 200 passes even the
    // longest data in one call. For length 0, Update is never called.
    for (const uint32_t piece : {1u, 17u, 64u, 200u}) {
      MD5Context md5;
      for (uint32_t i = 0; i < length; i += piece) {
        md5.Update(data.data() + i, std::min(piece, length - i));
      }
      uint8_t digest[16];
      md5.Final(digest);
      EXPECT_EQ(Hex(digest), expected) << length << " in pieces of " << piece;
    }
  }
}

// The text form of "openssl passwd -1 -salt abcd".
std::string PasswordText(const uint8_t digest[16]) {
  constexpr int kOrder[][3] = {{0, 6, 12}, {1, 7, 13}, {2, 8, 14}, {3, 9, 15}, {4, 10, 5}};
  constexpr char kDigits[] = "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  std::string text = "$1$abcd$";
  for (const auto& [a, b, c] : kOrder) {
    // Three bytes make 24 bits, written as four digits of 6 bits with the lowest first.
    uint32_t group = digest[a] << 16 | digest[b] << 8 | digest[c];
    for (int i = 0; i < 4; ++i, group >>= 6) text += kDigits[group & 63];
  }
  // Five groups use 15 bytes. The remaining byte 11 gives its low 6 bits and then its top 2, for
  // 22 digits in all.
  return text + kDigits[digest[11] & 63] + kDigits[digest[11] >> 6];
}

TEST(Md5, PasswordsAsAnotherToolDigestsThem) {
  const std::pair<std::string, const char*> cases[] = {
      {"secret", "$1$abcd$Oy8OD9LGKv7H9yIMreLNV1"},
      {"", "$1$abcd$CwbBDotm4UoKv5fATTtzT."},
      {"a password of more than sixteen bytes", "$1$abcd$XzzVluxfQsi5FOQrAqXxB/"},
  };
  for (const auto& [password, expected] : cases) {
    // The salt goes in with the record, and the digest comes back in it.
    MD5CryptRecord record{{'a', 'b', 'c', 'd'}, {}};
    MD5Crypt(record, password.data(), int32_t(password.size()));
    EXPECT_EQ(PasswordText(record.digest), expected);
  }
}

}  // namespace
