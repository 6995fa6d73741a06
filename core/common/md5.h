#pragma once

#include <cstdint>

// Computes the digest of RFC 1321.
class MD5Context {
 public:
  MD5Context();
  void Update(const void* data, uint32_t length);
  // Leaves nothing of the data behind, so the context must be constructed again before another use.
  void Final(uint8_t digest[16]);

 private:
  uint32_t state_[4];
  uint64_t count_;  // bytes so far
  uint8_t block_[64];
};

struct MD5CryptRecord {
  uint8_t salt[4];
  uint8_t digest[16];
};

// Fills the digest of a salted password so that it's slow to guess: by the scheme of "$1$", whose
// result it gives as plain bytes.
void MD5Crypt(MD5CryptRecord& record, const char* password, int32_t length);
