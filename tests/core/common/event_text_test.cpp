/*
 * Formats events with one parameter of nearly every kind and compares the whole text. The kind
 * stored beside each value tells the formatter which union member to read, so the two must agree.
 * An error travels as serialized bytes and comes out as a nested block with its own "| " prefix.
 */
#include "core/common/event_text.h"

#include <gtest/gtest.h>

#include "core/common/error_storage.h"
#include "core/common/error_text.h"

namespace {

TEST(EventText, ShowsAnEventWithItsParameters) {
  // The error parameter only points at these bytes, so the vector has to outlive the formatting.
  const std::vector<uint8_t> stored = SerializeErrorChain(Common::Error({}, 0x40002));
  // INT64_MIN has no positive counterpart in 64 signed bits, and the text byte 0xE9 becomes the
  // character U+00E9.
  const EventParameter parameters[] = {
      {"int32", EventParameter::kInt32, {.int32 = -16}},
      {"uint32", EventParameter::kUint32, {.uint32 = 0xFFFFFFFF}},
      {"float", EventParameter::kFloat, {.real = 0.5}},
      {"wide", EventParameter::kWideText, {.wide_text = u"two\nlines"}},
      {"int64", EventParameter::kInt64, {.int64 = INT64_MIN}},
      {"text", EventParameter::kText, {.text = "\xE9"}},
      {"flag", EventParameter::kFlag, {.flag = 1}},
      {"none", EventParameter::kNone, {}},
      {"data", EventParameter::kData, {.bytes = {"abcd", 4}}},
      {"error", EventParameter::kError, {.bytes = {stored.data(), uint32_t(stored.size())}}},
  };
  // The two numbers share one code: 0x12F << 16 | 3 is 0x12f0003.
  EXPECT_EQ(FormatEvent("disk", kNoTraceLevel, 0x12F, 3, u"Changed.", parameters),
            u"Event 0x12f0003: Changed.\n"
            u"| trace level: 255\n"
            u"| channel: disk\n"
            u"| int32: -0x10\n"
            u"| uint32: 0xffffffff\n"
            u"| float: 0.500000\n"
            u"| wide: two\n"
            u"| lines\n"
            u"| int64: -0x8000000000000000\n"
            u"| text: \u00E9\n"
            u"| flag: 0x1\n"
            u"| none: \n"
            u"| data: YWJjZA==\n"
            u"| error: Error 0x40002\n"
            u"| | line: 0x0\n"
            u"| | $module: vantrel_efi32_307");
  const EventParameter huge{"huge", EventParameter::kDouble, {.real = -1.7976931348623157e308}};
  // The longest double without an exponent takes 317 characters: a sign, 309 digits, a point and 6
  // decimals. A null channel and an empty message leave no trace.
  EXPECT_EQ(FormatEvent(nullptr, kTraceDebug, 0, 0, u"", {&huge, 1}).size(),
            std::u16string(u"Event\n| trace level: debug\n| huge: ").size() + 317);
}

}  // namespace
