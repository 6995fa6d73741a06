#include <cstdlib>
#include <cstring>

#include "core/common/error_record.h"

namespace Common {
namespace {

void Free(ErrorRecord* record) {
  free(record);
}

ErrorRecord* Clone(const ErrorRecord* record) {
  auto* clone = static_cast<ErrorRecord*>(malloc(record->size));
  if (clone) {
    memcpy(static_cast<void*>(clone), record, record->size);
    clone->references = 1;
    clone->inner = nullptr;
  }
  return clone;
}

void NoMessage(std::u16string& message, const ErrorRecord*) {
  message.clear();
}

void WideMessage(std::u16string& message, const ErrorRecord* record) {
  const char16_t* text = TextAt<char16_t>(record, record->message);
  message = text ? text : u"";
}

// Each byte becomes the unit of the same value; there is no UTF-8 in these texts.
void NarrowMessage(std::u16string& message, const ErrorRecord* record) {
  message.clear();
  const char* text = TextAt<char>(record, record->message);
  while (text && *text) message += char16_t(uint8_t(*text++));
}

uint64_t NoInteger(const ErrorRecord*, const char*) {
  return 0;
}
const char16_t* NoWideString(const ErrorRecord*, const char*) {
  return nullptr;
}
const char* OnlyModule(const ErrorRecord*) {
  return "$module";
}

const char* Module(const ErrorRecord*, const char* name) {
  return strcmp(name, "$module") == 0 ? "vantrel_efi32_307" : nullptr;
}

}  // namespace

constinit const ErrorKind NarrowMessageKind{Free,   Clone,        NarrowMessage, NoInteger,
                                            Module, NoWideString, OnlyModule};
constinit const ErrorKind WideMessageKind{Free,   Clone,        WideMessage, NoInteger,
                                          Module, NoWideString, OnlyModule};
constinit const ErrorKind NoMessageKind{Free,   Clone,        NoMessage, NoInteger,
                                        Module, NoWideString, OnlyModule};

}  // namespace Common
