#include "core/common/error.h"

#include <cstdlib>
#include <cstring>

#include "core/common/error_record.h"

namespace Common::inline Vantrel {
namespace {

constinit ErrorRecord out_of_memory{1, 0xFFF2, nullptr, &NoMessageKind, {}, sizeof(ErrorRecord), 0};

void AddReference(ErrorRecord* record) {
  if (record) __atomic_add_fetch(&record->references, 1, __ATOMIC_RELAXED);
}

bool DropReference(ErrorRecord* record) {
  return __atomic_sub_fetch(&record->references, 1, __ATOMIC_ACQ_REL) == 0;
}

template <typename Unit>
ErrorRecord* NewMessageRecord(const ErrorKind& kind, const ErrorLocation& at, uint32_t code,
                              const Unit* message) {
  if (code == 0) return nullptr;
  const size_t bytes = message ? (std::char_traits<Unit>::length(message) + 1) * sizeof(Unit) : 0;
  ErrorRecord* record = NewErrorRecord(kind, at, code, sizeof(ErrorRecord) + bytes);
  if (!record) return GetOutOfMemoryErrorRecord();
  if (message) {
    record->message = sizeof(ErrorRecord);
    memcpy(record + 1, message, bytes);
  }
  return record;
}

}  // namespace

constinit const Error NoError;

ErrorRecord* GetOutOfMemoryErrorRecord() {
  return &out_of_memory;
}

ErrorRecord* NewErrorRecord(const ErrorKind& kind, const ErrorLocation& at, uint32_t code,
                            size_t size) {
  auto* record = static_cast<ErrorRecord*>(calloc(1, size));
  if (record) {
    record->code = code;
    record->kind = &kind;
    record->location = at;
    record->size = uint32_t(size);
  }
  return record;
}

Error::Error(ErrorRecord* record) : record_(record) {
  AddReference(record);
}

Error::Error(const ErrorLocation& at, uint32_t code)
    : Error(NewMessageRecord<char>(NoMessageKind, at, code, nullptr)) {}

Error::Error(const ErrorLocation& at, uint32_t code, const char* message)
    : Error(NewMessageRecord(NarrowMessageKind, at, code, message)) {}

Error::Error(const ErrorLocation& at, uint32_t code, const char16_t* message)
    : Error(NewMessageRecord(WideMessageKind, at, code, LocalizeMessage(message))) {}

Error& Error::operator=(const Error& other) {
  AddReference(other.record_);
  ReleaseRecord(record_);
  record_ = other.record_;
  return *this;
}

uint32_t Error::Code() const {
  return record_ ? record_->code : 0;
}

Error Error::Inner() const {
  return Error(record_ ? record_->inner : nullptr);
}

void Error::SetInner(const Error& cause) {
  AddReference(cause.record_);
  if (!record_) {
    record_ = cause.record_;
  } else if (record_->references == 1) {
    ReleaseRecord(record_->inner);
    record_->inner = cause.record_;
  } else if (ErrorRecord* clone = record_->kind->Clone(record_)) {
    clone->inner = cause.record_;
    ReleaseRecord(record_);
    record_ = clone;
  } else {
    ReleaseRecord(cause.record_);
  }
}

// This is a loop, since a chain may be long and the firmware's stack is small.
void Error::ReleaseRecord(ErrorRecord* record) {
  while (record && DropReference(record)) {
    ErrorRecord* inner = record->inner;
    record->kind->Free(record);
    record = inner;
  }
}

}  // namespace Common::inline Vantrel
