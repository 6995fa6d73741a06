#pragma once

#include <cstdint>
#include <span>
#include <string>

// Events for people, in the blocks that error_text.h shows: a title, the trace level, the channel
// and a line for each parameter.
struct EventParameter {
  enum Type : uint32_t {
    kInt32 = 0,  // numbers are shown in hexadecimal
    kUint32 = 1,
    kFloat = 2,
    kDouble = 3,
    kWideText = 4,
    kInt64 = 5,
    kUint64 = 6,
    kText = 7,  // each byte is one character
    kFlag = 8,
    kNone = 9,
    kData = 10,   // shown as Base64
    kError = 11,  // a stored error chain, see error_storage.h
  };
  struct Bytes {
    const void* data;
    uint32_t size;
  };

  const char* name;
  Type type;
  union {
    int32_t int32;
    uint32_t uint32;
    double real;  // of kFloat as well
    const char16_t* wide_text;
    int64_t int64;
    uint64_t uint64;
    const char* text;
    uint8_t flag;
    Bytes bytes;
  };
};

std::u16string FormatEventHeader(const char* channel, uint8_t level, uint16_t facility,
                                 uint16_t number, const char16_t* message);
std::u16string FormatEvent(const char* channel, uint8_t level, uint16_t facility, uint16_t number,
                           const char16_t* message, std::span<const EventParameter> parameters);
