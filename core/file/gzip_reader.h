#pragma once

#include <zlib.h>

#include <memory>

#include "core/file/file.h"

// What reading and extending gzip files share. Failures are thrown.

namespace Common::inline Vantrel {

// Hands out a stream's bytes through a buffer. With an output, the bytes are copied there once they
// are used, the last one not before the next refill, so that it can still be changed.
struct BufferedPipe {
  static constexpr uint32_t kSize = 32768;

  BufferedPipe(i_file* from, o_file* to)
      : input(from), output(to), buffer(new uint8_t[kSize]), cursor(buffer.get()) {}

  uint32_t Refill();  // when count is 0; answers the new count, 0 at the end of the input
  void Readmore();    // as Refill, but the end of the input is a failure

  // Uses the next bytes up.
  template <typename Value>
  Value Take() {
    Value value;
    for (size_t i = 0; i < sizeof value; ++i) {
      if (count == 0) Readmore();
      reinterpret_cast<uint8_t*>(&value)[i] = *cursor++;
      --count;
    }
    return value;
  }

  i_file* input;
  o_file* output;
  uint32_t count = 0;  // of bytes at the cursor that aren't used yet
  std::unique_ptr<uint8_t[]> buffer;
  uint8_t* cursor;
};

void SkipHeader(BufferedPipe& pipe);

// Unpacks deflate data without any wrapping.
class Inflater {
 public:
  Inflater();
  ~Inflater() { inflateEnd(&stream_); }
  Inflater(const Inflater&) = delete;
  Inflater& operator=(const Inflater&) = delete;

  // Calls zlib's inflate once. At least one byte of input is at hand.
  int Inflate(BufferedPipe& pipe, void* to, uint32_t room, int flush);

  uint32_t Room() const { return stream_.avail_out; }  // left by the last call
  int BlockState() const { return stream_.data_type; }

 private:
  z_stream stream_ = {};
};

}  // namespace Common::inline Vantrel
