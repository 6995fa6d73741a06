/*
 * Packs written data into a gzip member and closes it with a trailer. Write adds the unpacked
 * bytes to the running checksum and size, then Pack drives zlib and passes each full or partial
 * buffer to Send. Packed data may linger inside zlib until Flush, which finishes the deflate data
 * and appends the trailer. A new member and a continued one differ only in the trailer values they
 * start from.
 */
#include "core/file/gzip_output.h"

#include "core/common/clock.h"
#include "core/common/file_errors.h"
#include "core/file/gzip_writer.h"

namespace {

constexpr Common::SourceFile kHere{0x014F360A97EDED67, "core/file/gzipfile"};

constexpr uint32_t kBufferSize = 32768;

class o_gzip_file : public o_file {
 public:
  o_gzip_file(o_file* output, std::unique_ptr<Common::Deflater> deflater, const GzipTrailer& so_far)
      : output_(output),
        deflater_(std::move(deflater)),
        buffer_(new uint8_t[kBufferSize]),
        trailer_(so_far) {}
  ~o_gzip_file() override { o_gzip_file::Flush(); }

  using o_file::Write;
  void Write(const void* from, uint32_t count, uint32_t* written) override {
    *written = 0;
    if (HasError() || count == 0) return;
    if (ended_) {
      lastError = Common::Error(kHere.At(), Common::kEndOfFile);
      return;
    }
    const auto* bytes = static_cast<const Bytef*>(from);
    trailer_.crc = uint32_t(crc32(trailer_.crc, bytes, count));
    trailer_.size += count;
    deflater_->stream.next_in = const_cast<Bytef*>(bytes);
    deflater_->stream.avail_in = count;
    Pack(Z_NO_FLUSH);
    if (HasError()) {
      ended_ = true;  // with a gap in it, the member must not look complete
    } else {
      *written = count;
    }
  }

  void Flush() override {
    if (HasError() || ended_) return;
    // Set before packing, so a Flush that fails is not tried again, neither by the caller nor by
    // the destructor.
    ended_ = true;
    Pack(Z_FINISH);
    if (!HasError()) Send(&trailer_, sizeof trailer_);
    if (HasError()) return;
    output_->Flush();
    lastError = output_->TakeError();
  }

 private:
  // A buffer that comes back full may mean that zlib holds more, so it is called again until room
  // is left. 100000 packed bytes go out as three buffers of 32768 and one of 1696.
  void Pack(int flush) {
    z_stream& stream = deflater_->stream;
    int result;
    do {
      stream.next_out = buffer_.get();
      stream.avail_out = kBufferSize;
      result = deflate(&stream, flush);
      if (result != Z_OK && result != Z_STREAM_END) {
        lastError = Common::Error(kHere.At("Write"), Common::kNotEnoughMemory);
        return;
      }
      Send(buffer_.get(), kBufferSize - stream.avail_out);
    } while (!HasError() && result != Z_STREAM_END && stream.avail_out == 0);
  }

  // Moves the output's error to this stream, where the loop in Pack and the callers look for it.
  void Send(const void* from, uint32_t count) {
    output_->Write(from, count);
    lastError = output_->TakeError();
  }

  o_file* output_;
  std::unique_ptr<Common::Deflater> deflater_;
  std::unique_ptr<uint8_t[]> buffer_;
  GzipTrailer trailer_;
  bool ended_ = false;
};

}  // namespace

Common::Deflater::Deflater(int level, const Common::ErrorLocation& at) {
  // The negative window size selects bare deflate data, since the gzip header and trailer are
  // written separately here.
  if (deflateInit2(&stream, level, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK) {
    throw Common::Error(at, Common::kNotEnoughMemory);
  }
}

o_file* Common::ContinueZStream(o_file* output, std::unique_ptr<Common::Deflater> deflater,
                                const GzipTrailer& so_far) {
  return new o_gzip_file(output, std::move(deflater), so_far);
}

o_file* OutputZStream(o_file* output, int level) {
  // Created before the header is written, so that a lack of memory leaves the output untouched.
  auto deflater = std::make_unique<Common::Deflater>(level, kHere.At("o_gzip_file"));
  GzipHeader header{{0x1F, 0x8B}, Z_DEFLATED, 0, {}, 2, 3};
  header.time = uint32_t(GetCurrentTimeMs() / 1000);
  output->Write(&header, sizeof header);
  if (output->HasError()) throw output->TakeError();
  return Common::ContinueZStream(output, std::move(deflater), {});
}
