#include "core/common/error_text.h"

#include "core/common/error_record.h"
#include "core/common/text.h"

namespace {

using Common::Error;
using Common::ErrorRecord;

std::u16string FormatErrorProperty(const char* name, const ErrorRecord* record) {
  std::u16string value;
  if (const char16_t* wide = record->kind->GetWideString(record, name)) {
    value = wide;
  } else if (const char* text = record->kind->GetString(record, name)) {
    Common::Utf8ToUtf16(value, text);
  } else {
    value = WidenBytes(FormatHex64(record->kind->GetInteger(record, name)));
  }
  return FormatLine(name, IndentLines(value));
}

std::u16string FormatErrorRecord(const Error& error, bool first, uint8_t level,
                                 const char* channel) {
  const ErrorRecord* record = error.Record();
  const Common::ErrorLocation location = record ? record->location : Common::ErrorLocation{};
  std::u16string text = Common::LocalizeMessage(first ? u"Error " : u"\n| error ");
  text += WidenBytes(FormatHex64(error.Code()));
  std::u16string message;
  if (record) record->kind->GetMessage(message, record);
  if (!message.empty()) text += u": " + IndentLines(message);
  if (level != kNoTraceLevel) text += FormatTraceLevel(level);
  if (channel && *channel) text += FormatChannel(channel);
  text += FormatLine("line", WidenBytes(FormatHex64(location.id)));
  if (location.file) {
    text += FormatLine(
        "file", WidenBytes(location.file) + u":" + WidenBytes(FormatUnsigned64(location.line)));
  }
  if (location.function) text += FormatLine("function", WidenBytes(location.function));
  if (record) {
    for (const std::string& name : PropertyNames(record)) {
      text += FormatErrorProperty(name.c_str(), record);
    }
  }
  return text;
}

}  // namespace

std::u16string Common::FormatErrorChain(const Error& error) {
  if (error.Code() == 0) return LocalizeMessage(u"Success");
  return FormatErrorRecordChain(nullptr, kNoTraceLevel, error);
}

std::u16string FormatErrorRecordChain(const char* channel, uint8_t level, const Error& error) {
  std::u16string text = FormatErrorRecord(error, true, level, channel);
  for (Error inner = error.Inner(); inner.Code() != 0; inner = inner.Inner()) {
    text += u"\n|" + FormatErrorRecord(inner, false, kNoTraceLevel, nullptr);
  }
  return text;
}

std::string FormatErrorLocation(const Common::ErrorLocation& location) {
  std::string text = FormatHex64(location.id);
  if (location.file) {
    text = text + ", " + location.file + ":" + FormatUnsigned64(location.line);
  }
  if (location.function) text = text + ", " + location.function;
  return text;
}

std::u16string FormatLine(const char* name, const std::u16string& value) {
  return u"\n| " + WidenBytes(name) + u": " + value;
}

std::u16string FormatTraceLevel(uint8_t level) {
  constexpr const char* kWords[] = {"debug", "information", "warning", "error", "critical error"};
  const bool named = level >= kTraceDebug && level <= kTraceCritical;
  return FormatLine("trace level", WidenBytes(named ? kWords[level - 1] : FormatUnsigned64(level)));
}

std::u16string FormatChannel(const char* channel) {
  return FormatLine("channel", WidenBytes(channel));
}

std::u16string IndentLines(const std::u16string& text) {
  std::u16string indented;
  for (const char16_t unit : text) {
    indented += unit;
    if (unit == u'\n') indented += u"| ";
  }
  return indented;
}
