/*
 * Unpacks an xz stream with liblzma as it is read. Read lets the decoder write straight into the
 * caller's memory, and Refill fetches more from the source whenever the input buffer is used up.
 * Once the end is found, later reads deliver nothing, and the input that remains in the buffer is
 * what UnusedInput counts.
 */
#include "core/file/xz_input.h"

#include <lzma.h>

#include <memory>

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/xz_input"};

constexpr uint32_t kBufferSize = 32768;

// Read deals with LZMA_STREAM_END and LZMA_BUF_ERROR itself, so they don't reach the default.
const Common::Failure& ToFailure(lzma_ret result) {
  switch (result) {
    case LZMA_DATA_ERROR:
      return Common::kFileCorrupted;
    case LZMA_MEM_ERROR:
    case LZMA_MEMLIMIT_ERROR:
      return Common::kNotEnoughMemory;
    case LZMA_FORMAT_ERROR:
    case LZMA_OPTIONS_ERROR:
    case LZMA_UNSUPPORTED_CHECK:
      return Common::kNotSupported;
    default:
      return Common::kInvalidUsage;
  }
}

class XZDecompressor : public unpacking_file {
 public:
  // A decoder that can't be set up leaves its failure as the stream's error, which keeps Read from
  // calling it.
  explicit XZDecompressor(i_file* source) : source_(source), buffer_(new uint8_t[kBufferSize]) {
    // Unless asked, the decoder passes over a checksum that it can't compute.
    const lzma_ret result = lzma_stream_decoder(&stream_, UINT64_MAX, LZMA_TELL_UNSUPPORTED_CHECK);
    if (result != LZMA_OK) lastError = Common::Error(kHere.At(), ToFailure(result));
  }
  ~XZDecompressor() override { lzma_end(&stream_); }

  using i_file::Read;
  void Read(void* to, uint32_t count, uint32_t* got) override {
    *got = 0;
    while (*got < count && !finished_ && !HasError()) {
      // When the source fails, `got` still tells what was unpacked before.
      if (stream_.avail_in == 0 && !Refill()) return;
      stream_.next_out = static_cast<uint8_t*>(to) + *got;
      stream_.avail_out = count - *got;
      const lzma_ret result = lzma_code(&stream_, LZMA_RUN);
      *got = uint32_t(count - stream_.avail_out);
      // liblzma answers LZMA_OK to the first call that gets nowhere and LZMA_BUF_ERROR to the
      // next, so a source that is cut off is asked once more before the error. Room for output is
      // never what is missing, since the loop runs only while some is left.
      if (result == LZMA_STREAM_END) {
        finished_ = true;
      } else if (result == LZMA_BUF_ERROR) {  // needs input, and there is none
        const Common::Error end(kHere.At(), Common::kEndOfFile);
        lastError = Common::Error(kHere.At(), Common::kReadFailed, end);
      } else if (result != LZMA_OK) {
        lastError = Common::Error(kHere.At(), ToFailure(result));
      }
    }
  }

  bool ReachedEnd() const override { return finished_; }
  uint32_t UnusedInput() const override { return uint32_t(stream_.avail_in); }

 private:
  // The end of the source is no failure yet: the decoder may still hold data to deliver.
  bool Refill() {
    uint32_t got = 0;
    source_->Read(buffer_.get(), kBufferSize, &got);
    lastError = source_->TakeError();
    stream_.next_in = buffer_.get();
    stream_.avail_in = got;
    return !HasError();
  }

  i_file* source_;
  std::unique_ptr<uint8_t[]> buffer_;
  // lzma_end needs this initial state even when the decoder was never set up.
  lzma_stream stream_ = LZMA_STREAM_INIT;
  bool finished_ = false;
};

}  // namespace

unpacking_file* InputXZStream(i_file* source) {
  return new XZDecompressor(source);
}
