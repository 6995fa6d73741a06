#pragma once

#include <cstdint>
#include <string>

#include "core/common/error.h"

// Errors for people. One block per error, the outermost first; inner blocks follow a line with "|":
//
//   Error 0x40001: Error occurred while reading the file.
//   | line: 0xa7f4fd5aab8e22a1
//   | file: core/file/windows_dir:52
//   | function: Open
//   | $module: vantrel_efi32_307
//   |
//   | error 0x40002: ...
namespace Common::inline Vantrel {

std::u16string FormatErrorChain(const Error& error);  // "Success" when there is none

}  // namespace Common::inline Vantrel

// Tells how grave a logged error is. It shows in the outermost block, as does the channel, which
// says where the message was logged and may be null.
enum TraceLevel : uint8_t {
  kTraceDebug = 1,
  kTraceInformation = 2,
  kTraceWarning = 3,
  kTraceError = 4,
  kTraceCritical = 5,
  kNoTraceLevel = 255,
};
std::u16string FormatErrorRecordChain(const char* channel, uint8_t level,
                                      const Common::Error& error);

// Gives "0x" with the location's id, and file, line and function as far as they are known.
std::string FormatErrorLocation(const Common::ErrorLocation& location);

// These give the lines of a block, each with the line feed before it.
std::u16string FormatLine(const char* name, const std::u16string& value);
std::u16string FormatTraceLevel(uint8_t level);
std::u16string FormatChannel(const char* channel);
// Keeps a text of several lines inside its block.
std::u16string IndentLines(const std::u16string& text);
