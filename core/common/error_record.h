#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/common/error.h"

// What stands behind an error handle. Only code that builds, prints or stores errors needs this.
namespace Common::inline Vantrel {

struct ErrorRecord;

// The functions by which a record keeps its message and named properties: one constant table per
// kind of record. A name is answered by exactly one of the three getters.
struct ErrorKind {
  void (*Free)(ErrorRecord* record);
  ErrorRecord* (*Clone)(const ErrorRecord* record);  // one holder, no cause; null without memory
  void (*GetMessage)(std::u16string& message, const ErrorRecord* record);
  uint64_t (*GetInteger)(const ErrorRecord* record, const char* name);
  const char* (*GetString)(const ErrorRecord* record, const char* name);
  const char16_t* (*GetWideString)(const ErrorRecord* record, const char* name);
  const char* (*ParameterNames)(const ErrorRecord* record);  // separated by commas
};

// A record is one heap block: these fields, what the kind adds, then the texts. Texts are known by
// their offset from the record's start, 0 for none, so that a byte copy is a whole clone. Once a
// record is shared, it doesn't change any more.
struct ErrorRecord {
  uint32_t references;  // changed atomically
  uint32_t code;        // facility in the high 16 bits
  ErrorRecord* inner;   // the cause; the record holds one reference on it
  const ErrorKind* kind;
  ErrorLocation location;
  uint32_t size;  // of the whole block
  uint32_t message;
};

extern const ErrorKind NarrowMessageKind;
extern const ErrorKind WideMessageKind;
extern const ErrorKind NoMessageKind;
extern const ErrorKind LoaderContextKind;
extern const ErrorKind PathKind;
extern const ErrorKind SectorSizeKind;
extern const ErrorKind NamedParametersKind;

// A record read back from its stored form (see error_storage.h) lists its own properties. One
// offset per name follows these fields; it leads to a tag ('A' for 8-bit text, 'W' for UTF-16 text,
// 'N' for a 64-bit number) and the value right behind it.
struct NamedParametersRecord : ErrorRecord {
  uint32_t names;  // separated by commas
};

// Makes a zeroed record of `size` bytes and sets its common fields. Answers null without memory.
ErrorRecord* NewErrorRecord(const ErrorKind& kind, const ErrorLocation& at, uint32_t code,
                            size_t size);

// This record stands in when none can be made. It is never freed.
ErrorRecord* GetOutOfMemoryErrorRecord();

// Answers what `ParameterNames` lists, without empty names.
std::vector<std::string> PropertyNames(const ErrorRecord* record);

template <typename Unit>
const Unit* TextAt(const ErrorRecord* record, uint32_t offset) {
  return offset ? reinterpret_cast<const Unit*>(reinterpret_cast<const char*>(record) + offset)
                : nullptr;
}

}  // namespace Common::inline Vantrel
