#include "core/common/event_text.h"

#include <cstdio>

#include "core/common/error_storage.h"
#include "core/common/error_text.h"
#include "core/common/text.h"

namespace {

std::string FormatDouble(double number) {
  char text[320];  // the largest numbers have 309 digits before the point
  snprintf(text, sizeof text, "%f", number);
  return text;
}

std::string FormatBase64(const EventParameter::Bytes& bytes) {
  constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  const auto* data = static_cast<const uint8_t*>(bytes.data);
  std::string text;
  for (uint32_t left = bytes.size; left; left -= left < 3 ? left : 3, data += 3) {
    const uint32_t group = data[0] << 16 | (left > 1 ? data[1] << 8 : 0) | (left > 2 ? data[2] : 0);
    text += kAlphabet[group >> 18];
    text += kAlphabet[group >> 12 & 63];
    text += left > 1 ? kAlphabet[group >> 6 & 63] : '=';
    text += left > 2 ? kAlphabet[group & 63] : '=';
  }
  return text;
}

std::u16string FormatValue(const EventParameter& parameter) {
  switch (parameter.type) {
    case EventParameter::kInt32:
      return WidenBytes(FormatSigned64(parameter.int32));
    case EventParameter::kUint32:
      return WidenBytes(FormatHex64(parameter.uint32));
    case EventParameter::kFloat:
    case EventParameter::kDouble:
      return WidenBytes(FormatDouble(parameter.real));
    case EventParameter::kWideText:
      return parameter.wide_text;
    case EventParameter::kInt64:
      return WidenBytes(FormatSigned64(parameter.int64));
    case EventParameter::kUint64:
      return WidenBytes(FormatHex64(parameter.uint64));
    case EventParameter::kText:
      return WidenBytes(parameter.text);
    case EventParameter::kFlag:
      return WidenBytes(FormatHex64(parameter.flag));
    case EventParameter::kNone:
      break;
    case EventParameter::kData:
      return WidenBytes(FormatBase64(parameter.bytes));
    case EventParameter::kError:
      return Common::FormatErrorChain(
          DeserializeErrorChain(parameter.bytes.data, int32_t(parameter.bytes.size)));
  }
  return {};
}

}  // namespace

std::u16string FormatEventHeader(const char* channel, uint8_t level, uint16_t facility,
                                 uint16_t number, const char16_t* message) {
  std::u16string text = u"Event";
  if (const uint32_t code = uint32_t(facility) << 16 | number) {
    text += u' ' + WidenBytes(FormatHex64(code));
  }
  if (message && *message) text += u": " + IndentLines(message);
  text += FormatTraceLevel(level);
  if (channel && *channel) text += FormatChannel(channel);
  return text;
}

std::u16string FormatEvent(const char* channel, uint8_t level, uint16_t facility, uint16_t number,
                           const char16_t* message, std::span<const EventParameter> parameters) {
  std::u16string text = FormatEventHeader(channel, level, facility, number, message);
  for (const EventParameter& parameter : parameters) {
    text += FormatLine(parameter.name, IndentLines(FormatValue(parameter)));
  }
  return text;
}
