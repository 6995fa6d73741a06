#include "core/file/gzip_appender.h"

#include <algorithm>
#include <vector>

#include "core/common/file_errors.h"
#include "core/file/gzip_reader.h"
#include "core/file/gzip_writer.h"

namespace {

constexpr Common::SourceFile kHere{0xD8BDB43188BB211E, "core/file/gzipfile"};

constexpr uint32_t kWindowSize = 32768;  // how far back packed data can refer

// Continues the old member. It moves the inner stream's errors to itself, where the caller looks
// for them.
class GzipAppender : public o_file {
 public:
  explicit GzipAppender(o_file* inner) : inner_(inner) {}

  using o_file::Write;
  void Write(const void* from, uint32_t count, uint32_t* written) override {
    *written = 0;
    if (HasError()) return;
    inner_->Write(from, count, written);
    lastError = inner_->TakeError();
  }

  void Flush() override {
    if (HasError()) return;
    inner_->Flush();
    lastError = inner_->TakeError();
  }

 private:
  std::unique_ptr<o_file> inner_;
};

struct OldMember {
  std::vector<uint8_t> window;  // the end of the unpacked data
  GzipTrailer trailer{};
  int unused_bits = 0;    // in the last byte of the packed data
  uint8_t last_byte = 0;  // not copied when it has some
};

Common::Error Corrupted(uint32_t line = __builtin_LINE()) {
  return Common::Error(kHere.Stored(line, "GzipAppender"), Common::kFileCorrupted);
}

// Each block's first bit tells whether it is the last one. More will follow, so the bits are
// cleared on the way.
OldMember CopyMember(i_file* input, o_file* output) {
  Common::BufferedPipe pipe(input, output);
  Common::Inflater inflater;
  Common::SkipHeader(pipe);

  OldMember old;
  old.window.resize(kWindowSize);
  uint32_t filled = 0;
  bool wrapped = false;
  bool at_block = true;  // the next byte begins a block
  int result;
  do {
    if (pipe.count == 0) pipe.Readmore();
    uint8_t* const first = pipe.cursor;
    uint8_t* const to = &old.window[filled];
    result = inflater.Inflate(pipe, to, kWindowSize - filled, Z_BLOCK);
    if (result == Z_MEM_ERROR) {
      throw Common::Error(kHere.At("GzipAppender"), Common::kNotEnoughMemory);
    }
    if (result != Z_OK && result != Z_STREAM_END) throw Corrupted();
    if (at_block) *first &= 0xFE;

    const uint32_t added = kWindowSize - filled - inflater.Room();
    old.trailer.crc = uint32_t(crc32(old.trailer.crc, to, added));
    old.trailer.size += added;
    filled += added;
    if (filled == kWindowSize) {
      filled = 0;
      wrapped = true;
    }

    const int state = inflater.BlockState();
    const bool between_blocks = state & 128;
    const bool in_last_block = state & 64;
    const int unused_bits = state & 7;
    at_block = between_blocks && !in_last_block && unused_bits == 0;
    if (between_blocks && in_last_block) {
      old.unused_bits = unused_bits;
    } else if (between_blocks && unused_bits != 0) {
      pipe.cursor[-1] &= ~(1 << (8 - unused_bits));
    }
  } while (result != Z_STREAM_END);

  if (old.unused_bits != 0) {
    old.last_byte = *--pipe.cursor;
    ++pipe.count;
  }
  output->Write(pipe.buffer.get(), uint32_t(pipe.cursor - pipe.buffer.get()));
  if (output->HasError()) throw output->TakeError();
  pipe.output = nullptr;
  if (old.unused_bits != 0) pipe.Take<uint8_t>();
  const auto trailer = pipe.Take<GzipTrailer>();
  if (trailer.crc != old.trailer.crc || trailer.size != old.trailer.size) throw Corrupted();
  if (pipe.count != 0 || pipe.Refill() != 0) throw Corrupted();

  if (wrapped) {
    std::rotate(old.window.begin(), old.window.begin() + filled, old.window.end());
  } else {
    old.window.resize(filled);
  }
  return old;
}

}  // namespace

o_file* AppendZStream(i_file* input, o_file* output, int level) {
  const OldMember old = CopyMember(input, output);
  auto deflater = std::make_unique<Common::Deflater>(level, kHere.At("GzipAppender"));
  deflateSetDictionary(&deflater->stream, old.window.data(), uInt(old.window.size()));
  if (old.unused_bits != 0) {
    deflatePrime(&deflater->stream, 8 - old.unused_bits, old.last_byte);
  }
  return new GzipAppender(Common::ContinueZStream(output, std::move(deflater), old.trailer));
}
