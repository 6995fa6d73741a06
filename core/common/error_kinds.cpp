#include <boost/config/helper_macros.hpp>
#include <cstdlib>
#include <cstring>

#include "core/common/error_record.h"
#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/common/version.h"

namespace Common::inline Vantrel {
namespace {

constexpr SourceFile kHere{"core/common/error_kinds"};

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

void NarrowMessage(std::u16string& message, const ErrorRecord* record) {
  const char* text = TextAt<char>(record, record->message);
  message = WidenBytes(text ? text : "");
}

uint64_t NoInteger(const ErrorRecord*, const char*) {
  return 0;
}
const char16_t* NoWideString(const ErrorRecord*, const char*) {
  return nullptr;
}
bool Is(const char* name, const char* other) {
  return strcmp(name, other) == 0;
}

const char* OnlyModule(const ErrorRecord*) {
  return "$module";
}
const char* Module(const ErrorRecord*, const char* name) {
  return Is(name, "$module") ? "vantrel_efi32_" BOOST_STRINGIZE(VANTREL_BUILD) : nullptr;
}

struct LoaderContextRecord : ErrorRecord {
  uint32_t error_file;  // UTF-16
  uint32_t error_guid;
  uint32_t date_time;
};

const char16_t* LoaderContextWideString(const ErrorRecord* record, const char* name) {
  const auto* context = static_cast<const LoaderContextRecord*>(record);
  return Is(name, "LoaderErrorFile") ? TextAt<char16_t>(record, context->error_file) : nullptr;
}
const char* LoaderContextString(const ErrorRecord* record, const char* name) {
  const auto* context = static_cast<const LoaderContextRecord*>(record);
  if (Is(name, "ErrorGUID")) return TextAt<char>(record, context->error_guid);
  if (Is(name, "DateTime")) return TextAt<char>(record, context->date_time);
  return Module(record, name);
}
const char* LoaderContextNames(const ErrorRecord*) {
  return "LoaderErrorFile,ErrorGUID,DateTime,$module";
}

struct PathRecord : ErrorRecord {
  uint32_t path;  // UTF-16
};

const char16_t* PathWideString(const ErrorRecord* record, const char* name) {
  const auto* path = static_cast<const PathRecord*>(record);
  return Is(name, "path") ? TextAt<char16_t>(record, path->path) : nullptr;
}
const char* PathNames(const ErrorRecord*) {
  return "path,$module";
}

struct SectorSizeRecord : ErrorRecord {
  uint64_t source_size;
  uint64_t target_size;
  uint32_t file_system_type;
};

uint64_t SectorSizeInteger(const ErrorRecord* record, const char* name) {
  const auto* sizes = static_cast<const SectorSizeRecord*>(record);
  if (Is(name, "sourceSectorSize")) return sizes->source_size;
  if (Is(name, "targetSectorSize")) return sizes->target_size;
  return 0;
}
const char* SectorSizeString(const ErrorRecord* record, const char* name) {
  const auto* sizes = static_cast<const SectorSizeRecord*>(record);
  if (Is(name, "fileSystemType")) return TextAt<char>(record, sizes->file_system_type);
  return Module(record, name);
}
const char* SectorSizeNames(const ErrorRecord*) {
  return "sourceSectorSize,targetSectorSize,fileSystemType,$module";
}

const char* Names(const ErrorRecord* record) {
  return TextAt<char>(record, static_cast<const NamedParametersRecord*>(record)->names);
}

// Answers the value of a rebuilt record's property, or null when it has none with this name and
// tag.
const char* FindNamedParameter(const ErrorRecord* record, const char* name, char tag) {
  const auto* offset =
      reinterpret_cast<const uint32_t*>(static_cast<const NamedParametersRecord*>(record) + 1);
  const size_t length = strlen(name);
  for (const char* names = Names(record); *names; ++offset) {
    const size_t found = strcspn(names, ",");
    if (found == length && memcmp(names, name, length) == 0) {
      const char* value = TextAt<char>(record, *offset);
      return *value == tag ? value + 1 : nullptr;
    }
    names += found;
    if (*names) ++names;
  }
  return nullptr;
}

uint64_t NamedInteger(const ErrorRecord* record, const char* name) {
  uint64_t number = 0;
  if (const char* value = FindNamedParameter(record, name, 'N')) memcpy(&number, value, 8);
  return number;
}
const char* NamedString(const ErrorRecord* record, const char* name) {
  return FindNamedParameter(record, name, 'A');
}
const char16_t* NamedWideString(const ErrorRecord* record, const char* name) {
  return reinterpret_cast<const char16_t*>(FindNamedParameter(record, name, 'W'));
}

template <typename Unit>
size_t SizeOf(const Unit* text) {
  return (std::char_traits<Unit>::length(text) + 1) * sizeof(Unit);
}

// Puts the text, with its terminator, at `end` and moves `end` behind it. Answers its offset.
template <typename Unit>
uint32_t Store(ErrorRecord* record, uint32_t& end, const Unit* text) {
  const uint32_t offset = end;
  memcpy(reinterpret_cast<char*>(record) + offset, text, SizeOf(text));
  end += uint32_t(SizeOf(text));
  return offset;
}

// Makes a record with room for the texts, which follow the fixed fields of `Record`, and stores the
// message in it. Answers null without memory.
template <typename Record>
Record* NewRecord(const ErrorKind& kind, const ErrorLocation& at, const Failure& failure,
                  size_t text_size, uint32_t& end) {
  const char16_t* message = LocalizeMessage(failure.message);
  auto* record = static_cast<Record*>(
      NewErrorRecord(kind, at, failure.code, sizeof(Record) + SizeOf(message) + text_size));
  end = sizeof(Record);
  if (record) record->message = Store(record, end, message);
  return record;
}

}  // namespace

constinit const ErrorKind NarrowMessageKind{Free,   Clone,        NarrowMessage, NoInteger,
                                            Module, NoWideString, OnlyModule};
constinit const ErrorKind WideMessageKind{Free,   Clone,        WideMessage, NoInteger,
                                          Module, NoWideString, OnlyModule};
constinit const ErrorKind NoMessageKind{Free,   Clone,        NoMessage, NoInteger,
                                        Module, NoWideString, OnlyModule};

constinit const ErrorKind LoaderContextKind{Free,
                                            Clone,
                                            WideMessage,
                                            NoInteger,
                                            LoaderContextString,
                                            LoaderContextWideString,
                                            LoaderContextNames};
constinit const ErrorKind PathKind{Free,   Clone,          WideMessage, NoInteger,
                                   Module, PathWideString, PathNames};
constinit const ErrorKind SectorSizeKind{
    Free, Clone, WideMessage, SectorSizeInteger, SectorSizeString, NoWideString, SectorSizeNames};
constinit const ErrorKind NamedParametersKind{
    Free, Clone, WideMessage, NamedInteger, NamedString, NamedWideString, Names};

std::vector<std::string> PropertyNames(const ErrorRecord* record) {
  std::vector<std::string> names(1);
  for (const char* c = record->kind->ParameterNames(record); *c; ++c) {
    if (*c != ',') {
      names.back() += *c;
    } else if (!names.back().empty()) {
      names.emplace_back();
    }
  }
  if (names.back().empty()) names.pop_back();
  return names;
}

Error CreatePathError(const ErrorLocation& at, const Failure& failure, const char16_t* path) {
  uint32_t end;
  auto* record = NewRecord<PathRecord>(PathKind, at, failure, SizeOf(path), end);
  if (!record) return Error(GetOutOfMemoryErrorRecord());
  record->path = Store(record, end, path);
  return Error(record);
}

Error CreateFileAccessDeniedError(const ErrorLocation& at, const char16_t* path) {
  if (!path || !*path) return Error(kHere.At(), kAccessDenied);
  return CreatePathError(at, kAccessDenied, path);
}

Error CreateLoaderContextError(const ErrorLocation& at, const Failure& failure,
                               const char16_t* error_file, const char* error_guid,
                               const char* date_time) {
  uint32_t end;
  auto* record = NewRecord<LoaderContextRecord>(
      LoaderContextKind, at, failure, SizeOf(error_file) + SizeOf(error_guid) + SizeOf(date_time),
      end);
  if (!record) return Error(GetOutOfMemoryErrorRecord());
  record->error_file = Store(record, end, error_file);
  record->error_guid = Store(record, end, error_guid);
  record->date_time = Store(record, end, date_time);
  return Error(record);
}

Error CreateSectorSizeError(const ErrorLocation& at, const Failure& failure, uint32_t source_size,
                            uint32_t target_size, const char* file_system_type) {
  uint32_t end;
  auto* record =
      NewRecord<SectorSizeRecord>(SectorSizeKind, at, failure, SizeOf(file_system_type), end);
  if (!record) return Error(GetOutOfMemoryErrorRecord());
  record->source_size = source_size;
  record->target_size = target_size;
  record->file_system_type = Store(record, end, file_system_type);
  return Error(record);
}

}  // namespace Common::inline Vantrel
