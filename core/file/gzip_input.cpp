/*
 * Unpacks a gzip member piece by piece as the caller reads. The constructor uses up the header, so
 * a bad one throws there, while Read catches what the pipe throws and leaves it in lastError.
 * Bytes unpacked before a failure stay counted in *got.
 */
#include "core/file/gzip_input.h"

#include "core/common/file_errors.h"
#include "core/file/gzip_reader.h"

namespace {

constexpr Common::SourceFile kHere{0x44FD3121BCDB7E9D, "core/file/gzipfile"};

class i_gzip_file : public unpacking_file {
 public:
  explicit i_gzip_file(i_file* source) : pipe_(source, nullptr) { Common::SkipHeader(pipe_); }

  using i_file::Read;
  void Read(void* to, uint32_t count, uint32_t* got) override {
    *got = 0;
    if (HasError()) return;
    try {
      while (*got < count && !finished_) {
        const int result =
            inflater_.Inflate(pipe_, static_cast<char*>(to) + *got, count - *got, Z_NO_FLUSH);
        if (result != Z_OK && result != Z_STREAM_END) {
          lastError = Common::Error(kHere.At(), result == Z_MEM_ERROR ? Common::kNotEnoughMemory
                                                                      : Common::kFileCorrupted);
          return;
        }
        *got = count - inflater_.Room();
        finished_ = result == Z_STREAM_END;
      }
    } catch (const Common::Error& error) {
      lastError = Common::Error(kHere.At(), Common::kReadFailed, error);
    }
  }

  // Can still be false when all data was handed out: if the last byte just fills the caller's
  // buffer, the end may only be noticed by the next Read, which then yields 0 bytes.
  bool ReachedEnd() const override { return finished_; }
  uint32_t UnusedInput() const override { return pipe_.count; }

 private:
  Common::BufferedPipe pipe_;
  Common::Inflater inflater_;
  bool finished_ = false;
};

}  // namespace

unpacking_file* InputZStream(i_file* source) {
  return new i_gzip_file(source);
}
