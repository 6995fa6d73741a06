/*
 * Feeds zlib from a buffered input and, when there is an output, copies the used bytes there. Both
 * the header parser and the inflater advance the same cursor and count, so after the deflate data
 * ends, the cursor stands on the first byte of the trailer.
 */
#include "core/file/gzip_reader.h"

#include "core/common/file_errors.h"
#include "core/file/gzip_format.h"

namespace {

constexpr Common::SourceFile kHere{0x61E741AA08606F23, "core/file/gzipfile"};

}  // namespace

namespace Common::inline Vantrel {

uint32_t BufferedPipe::Refill() {
  // Must run with count at 0, as unread bytes would be overwritten. After a full buffer, 32767
  // bytes are written out, the last one moves to the front and up to 32767 new ones follow it.
  if (cursor != buffer.get()) {
    const uint8_t last = *--cursor;
    if (output) {
      output->Write(buffer.get(), uint32_t(cursor - buffer.get()));
      if (output->HasError()) throw output->TakeError();
    }
    buffer[0] = last;
    cursor = buffer.get() + 1;
  }
  uint32_t got = 0;
  input->Read(cursor, uint32_t(buffer.get() + kSize - cursor), &got);
  if (input->HasError()) throw input->TakeError();
  return count = got;
}

void BufferedPipe::Readmore() {
  if (Refill() == 0) throw Error(kHere.At(), kEndOfFile);
}

void SkipHeader(BufferedPipe& pipe) {
  for (const uint8_t expected : {0x1F, 0x8B, Z_DEFLATED}) {
    if (pipe.Take<uint8_t>() != expected) throw Error(kHere.At(), kFileCorrupted);
  }
  const auto flags = pipe.Take<uint8_t>();
  if (flags & kGzipReservedFlags) throw Error(kHere.At(), kFileCorrupted);
  // Skips bytes 4 to 9 of the header: the time, extra_flags and system.
  for (int i = offsetof(GzipHeader, time); i < int(sizeof(GzipHeader)); ++i) pipe.Take<uint8_t>();
  if (flags & kGzipExtraField) {
    for (int i = pipe.Take<boost::endian::little_uint16_t>(); i > 0; --i) pipe.Take<uint8_t>();
  }
  for (const uint8_t text : {kGzipName, kGzipComment}) {
    while (flags & text && pipe.Take<uint8_t>() != 0) {
    }
  }
  // The header's checksum is skipped without being compared.
  if (flags & kGzipHeaderChecksum) pipe.Take<uint16_t>();
}

Inflater::Inflater() {
  if (inflateInit2(&stream_, -MAX_WBITS) != Z_OK) {
    throw Error(kHere.At("InputZStream"), kNotEnoughMemory);
  }
}

int Inflater::Inflate(BufferedPipe& pipe, void* to, uint32_t room, int flush) {
  if (pipe.count == 0) pipe.Readmore();
  // The pointers are set anew for each call because a refill moves the cursor back and the caller
  // may pass another target.
  stream_.next_in = pipe.cursor;
  stream_.avail_in = pipe.count;
  stream_.next_out = static_cast<Bytef*>(to);
  stream_.avail_out = room;
  const int result = inflate(&stream_, flush);
  pipe.cursor = stream_.next_in;
  pipe.count = stream_.avail_in;
  return result;
}

}  // namespace Common::inline Vantrel
