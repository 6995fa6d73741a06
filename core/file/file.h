#pragma once

#include <cstdint>

#include "core/common/error.h"

// Streams. An operation that fails keeps its error in the stream and never throws; until the owner
// takes the error out, later operations do nothing. So a caller can issue a whole sequence of
// operations and look at the outcome once.

// The first field of every request record that IOCTL takes. The rest belongs to the request.
struct ioctl_request {
  uint32_t code;
};

// Request codes are made of four characters, the first one in the lowest byte.
constexpr uint32_t RequestCode(const char (&text)[5]) {
  return uint8_t(text[0]) | uint8_t(text[1]) << 8 | uint8_t(text[2]) << 16 |
         uint32_t(uint8_t(text[3])) << 24;
}

// The base of streams, directories and cursors. It holds the pending error.
class file_object {
 public:
  file_object() = default;
  file_object(const file_object&) = delete;
  file_object& operator=(const file_object&) = delete;
  virtual ~file_object() = default;

  virtual void IOCTL(ioctl_request* request);

  bool HasError() const { return lastError.Code() != 0; }
  // Hands the pending error out and leaves none behind. Nothing else clears an error.
  Common::Error TakeError();

 protected:
  // Answers for an operation that a class doesn't offer: kNotSupported, unless an error is pending.
  void FailUnsupported(const Common::ErrorLocation& at);

  Common::Error lastError;
};

class sized_file : public virtual file_object {
 public:
  virtual void Rewind() = 0;
  virtual uint64_t GetSize() = 0;
};

// Positions are bytes from the start. A seek answers the new position, or all ones on failure.
class raccess_file : public virtual sized_file {
 public:
  void Rewind() override;
  uint64_t GetSize() override;  // keeps the position; all ones when it can't be told
  virtual uint64_t Seek(uint64_t position) = 0;
  virtual uint64_t SeekCur(int64_t delta) = 0;
  virtual uint64_t SeekEnd(int64_t delta) = 0;
  virtual void Unlock();
};

class i_file : public virtual file_object {
 public:
  // Delivers less than `count` only at the end of the data or on a failure. With an error pending
  // `got` stays as it was: set it to 0 before the call.
  virtual void Read(void* to, uint32_t count, uint32_t* got) = 0;
  // Delivers all of `count`, or sets an error (kEndOfFile at the end of the data).
  void Read(void* to, uint32_t count);
};

class o_file : public virtual file_object {
 public:
  // Takes less than `count` only when the medium is full or on a failure.
  virtual void Write(const void* from, uint32_t count, uint32_t* written) = 0;
  virtual void Flush() {}
  // Takes all of `count`, or sets an error (kDiskFull when the medium is full).
  void Write(const void* from, uint32_t count);
};

class si_file : public i_file, public virtual sized_file {};

class ri_file : public si_file, public virtual raccess_file {
 public:
  virtual void LockShared();
};

class ro_file : public o_file, public virtual raccess_file {
 public:
  virtual void Truncate(uint64_t size) = 0;
  virtual void LockExclusive();
};

class rio_file : public ri_file, public ro_file {};
