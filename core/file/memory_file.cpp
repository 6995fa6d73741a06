/*
 * Keeps a stream's bytes in one vector, with one position that reading and writing share. A seek
 * accepts every position; Read and Write judge it when they run. Whatever makes the contents
 * longer goes through Reserve first, so that a lack of memory becomes the stream's error and the
 * contents stay as they were. While an error is pending, Read, Write and Truncate do nothing.
 */
#include "core/file/memory_file.h"

#include <vector>

#include "core/common/file_errors.h"

namespace Common::inline Vantrel {
namespace {

constexpr SourceFile kHere{"core/file/memfile"};

constexpr uint64_t kLimit = 1 << 30;

class MemoryFileImpl : public MemoryFile {
 public:
  using i_file::Read;
  using o_file::Write;

  void Read(void* to, uint32_t count, uint32_t* got) override {
    *got = 0;
    if (HasError() || count == 0 || position_ >= contents_.size()) return;
    *got = uint32_t(std::min<uint64_t>(count, contents_.size() - position_));
    memcpy(to, contents_.data() + position_, *got);
    position_ += *got;
  }

  void Write(const void* from, uint32_t count, uint32_t* written) override {
    *written = 0;
    // At the limit no error is set here; `written` alone tells that nothing was taken.
    if (HasError() || count == 0 || position_ >= kLimit) return;
    count = uint32_t(std::min<uint64_t>(count, kLimit - position_));
    if (!Reserve(position_ + count, kHere.At())) return;
    // Fills the gap that a seek past the end left. After it the position is at most the size, so
    // the subtraction below can't wrap.
    if (position_ > contents_.size()) contents_.resize(position_);
    const char* bytes = static_cast<const char*>(from);
    // With 10 bytes of contents, position 8 and count 5, two bytes are replaced and three
    // appended.
    const size_t replaced = std::min<size_t>(count, contents_.size() - position_);
    std::copy_n(bytes, replaced, contents_.begin() + position_);
    contents_.insert(contents_.end(), bytes + replaced, bytes + count);
    position_ += count;
    *written = count;
  }

  void Truncate(uint64_t size) override {
    if (HasError() || size == contents_.size()) return;
    if (size > kLimit) {
      lastError = Error(kHere.At(), kWriteFailed);
    } else if (Reserve(size, kHere.At())) {
      // The position stays where it is, even if it now lies past the end.
      contents_.resize(size);
    }
  }

  uint64_t Seek(uint64_t position) override { return position_ = position; }
  uint64_t SeekCur(int64_t delta) override { return position_ += uint64_t(delta); }
  uint64_t SeekEnd(int64_t delta) override {
    return position_ = contents_.size() + uint64_t(delta);
  }
  uint64_t GetSize() override { return contents_.size(); }
  const char* GetData() const override { return contents_.empty() ? nullptr : contents_.data(); }

 private:
  // Doubles the room, so that many small writes don't copy the contents each time.
  bool Reserve(uint64_t size, const ErrorLocation& at) {
    if (size <= contents_.capacity()) return true;
    try {
      // With room for 100 bytes, a need of 101 reserves 200. The doubling stops at the limit,
      // which both callers keep `size` within.
      contents_.reserve(std::max(size, std::min<uint64_t>(2 * contents_.capacity(), kLimit)));
      return true;
    } catch (...) {  // what a failed allocation raises depends on the caller's handler
      lastError = Error(at, kNotEnoughMemory);
      return false;
    }
  }

  std::vector<char> contents_;
  uint64_t position_ = 0;  // a negative position is a huge one, past the limit
};

}  // namespace

MemoryFile* CreateMemoryFile() {
  return new MemoryFileImpl;
}

}  // namespace Common::inline Vantrel
