/*
 * Writes an entry's backup streams to an ostream and feeds them back from an istream. SaveEntry
 * sends a request with a Target, whose Output objects write the streams; RestoreEntry sends one
 * with a Source, whose Input objects read them. The streams share one ostream or istream without
 * seeking, so each must be finished before the next begins. Failures inside them are left in
 * lastError, while the two functions throw.
 */
#include "tests/tools/backup.h"

#include <boost/endian/buffers.hpp>
#include <vector>

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/backup.h"
#include "tests/tools/objects.h"

namespace {

constexpr Common::SourceFile kHere{"tests/tools/backup"};

using Length = boost::endian::little_uint32_buf_t;

// In place of another stream's kind. Without it, what was cut off between two streams, or couldn't
// be saved to its end, would pass for whole.
constexpr char kEnd = 0;

class Piece : public BackupBuffer {
 public:
  explicit Piece(uint32_t size) : memory_(size) { data = memory_.data(); }

 private:
  std::vector<uint8_t> memory_;
};

// The constructor writes the stream's kind and the destructor its closing length, so an Output
// must be destroyed before anything else is written to the ostream.
class Output : public BackupStream {
 public:
  Output(std::ostream& to, uint32_t kind) : to_(to) { to_.put(char(kind)); }
  ~Output() override { PutLength(0); }

  std::unique_ptr<BackupBuffer> NewBuffer(uint32_t size) override {
    return std::make_unique<Piece>(size);
  }
  void Write(std::unique_ptr<BackupBuffer> piece) override {
    // A piece of size 0 would read back as the end of the stream.
    PutLength(piece->size);
    to_.write(reinterpret_cast<const char*>(piece->data + piece->start), piece->size);
    if (!to_) lastError = Common::Error(kHere.At(), Common::kWriteFailed);
  }

 private:
  void PutLength(uint32_t length) {
    const Length bytes(length);
    to_.write(reinterpret_cast<const char*>(&bytes), sizeof(bytes));
  }

  std::ostream& to_;
};

class Target : public BackupTarget {
 public:
  explicit Target(std::ostream& to) : to_(to) {}
  std::unique_ptr<BackupStream> OpenStream(uint32_t kind) override {
    return std::make_unique<Output>(to_, kind);
  }

 private:
  std::ostream& to_;
};

class Input : public i_file {
 public:
  explicit Input(std::istream& from) : from_(from) {}

  // Joins pieces: with pieces of 5 and 3 bytes, a Read of 10 gets 5, then 3, and stops at the
  // length of 0 with *got at 8.
  void Read(void* to, uint32_t count, uint32_t* got) override {
    for (*got = 0; *got < count && HasPiece();) {
      const uint32_t size = std::min(count - *got, left_);
      if (!from_.read(static_cast<char*>(to) + *got, size)) return FailCutShort();
      *got += size;
      left_ -= size;
    }
  }

 private:
  void FailCutShort() { lastError = Common::Error(kHere.At(), Common::kFileCorrupted); }
  // Reads the next length once the piece is used up. ended_ keeps a later Read from taking the
  // next stream's kind for a length.
  bool HasPiece() {
    if (left_ == 0 && !ended_) {
      Length length(0);
      if (!from_.read(reinterpret_cast<char*>(&length), sizeof(length))) FailCutShort();
      left_ = length.value();
      ended_ = left_ == 0 || HasError();
    }
    return !ended_;
  }

  std::istream& from_;
  uint32_t left_ = 0;  // of the piece
  bool ended_ = false;
};

class Source : public RestoreSource {
 public:
  explicit Source(std::istream& from) : from_(from) {}
  std::unique_ptr<i_file> NextStream(uint32_t* kind) override {
    char byte = 0;
    // byte stays 0 when nothing can be read, so the result is null then, too, and only lastError
    // tells a cut-off backup from a whole one.
    if (!from_.get(byte)) lastError = Common::Error(kHere.At(), Common::kFileCorrupted);
    if (byte == kEnd) return nullptr;
    *kind = uint8_t(byte);
    return std::make_unique<Input>(from_);
  }

 private:
  std::istream& from_;
};

}  // namespace

void SaveEntry(rio_dir& root, const std::string& path, std::ostream& to) {
  Target target(to);
  BackupRequest request{{RequestCode("BKUP")}, &target, nullptr, 0, nullptr};
  if (path.empty()) {
    Send(root, request);
  } else {
    const std::u16string full_path = ToUtf16(path);
    const char16_t* name = full_path.c_str();
    const auto parent = Opened(root.OpenParentDir(&name), root);
    const auto entry = Opened(parent->GetIterator(name), *parent);
    const std::unique_ptr<file_identifier> identifier(entry->GetIdentifier());
    // The request gets a bare pointer, so identifier has to live until Send is done.
    request.entry = identifier.get();
    Send(*parent, request);
  }
  // Send throws on failure, so a backup that failed gets no end mark. The flush brings out write
  // errors while they can still be reported.
  if (!to.put(kEnd).flush()) throw Common::Error(kHere.At(), Common::kWriteFailed);
}

void RestoreEntry(rio_dir& root, const std::string& path, std::istream& from) {
  Source source(from);
  const std::u16string full_path = ToUtf16(path);
  const char16_t* name = full_path.c_str();
  const auto parent = Opened(root.OpenParentDir(&name), root);
  RestoreRequest request{{RequestCode("RSTR")}, &source, nullptr, 0, name};
  Send(*parent, request);
}
