#include "core/common/error_text.h"

#include <gtest/gtest.h>

#include "core/common/error_storage.h"
#include "core/common/event_text.h"

namespace {

using Common::Error;

constexpr Common::SourceFile kHere{0xAB00, "tests/text"};

TEST(ErrorText, ShowsTheWholeChain) {
  Error error = Common::CreateLoaderContextError(kHere.At(150, "main"),
                                                 {0x1480020, u"The loader error context."},
                                                 u"loader.err", "GUID", "2024-01-02-03-04-05");
  Error inner(kHere.At(2, "Open"), 0x40007, u"Two\nlines");
  inner.SetInner(Error({}, 0xFFF2));
  error.SetInner(inner);
  EXPECT_EQ(Common::FormatErrorChain(error),
            u"Error 0x1480020: The loader error context.\n"
            u"| line: 0xab96\n"
            u"| file: tests/text:150\n"
            u"| function: main\n"
            u"| LoaderErrorFile: loader.err\n"
            u"| ErrorGUID: GUID\n"
            u"| DateTime: 2024-01-02-03-04-05\n"
            u"| $module: vantrel_efi32_307\n"
            u"|\n"
            u"| error 0x40007: Two\n"
            u"| lines\n"
            u"| line: 0xab02\n"
            u"| file: tests/text:2\n"
            u"| function: Open\n"
            u"| $module: vantrel_efi32_307\n"
            u"|\n"
            u"| error 0xfff2\n"
            u"| line: 0x0\n"
            u"| $module: vantrel_efi32_307");
  EXPECT_EQ(Common::FormatErrorChain(Error(kHere.At(), 0, u"ignored")), u"Success");
}

TEST(ErrorText, ShowsWhereItWasLogged) {
  const Error error({}, 0x40007);
  EXPECT_EQ(FormatErrorRecordChain("disk", kTraceCritical, error),
            u"Error 0x40007\n| trace level: critical error\n| channel: disk\n| line: 0x0\n"
            u"| $module: vantrel_efi32_307");
  EXPECT_EQ(FormatErrorRecordChain("", 0, Error()), u"Error 0x0\n| trace level: 0\n| line: 0x0");
  EXPECT_EQ(FormatErrorLocation(kHere.At(2, "Open")), "0xab02, tests/text:2, Open");
  EXPECT_EQ(FormatErrorLocation({}), "0x0");
}

TEST(ErrorText, ShowsAnEventWithItsParameters) {
  const std::vector<uint8_t> stored = SerializeErrorChain(Error({}, 0x40002));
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
  EXPECT_EQ(FormatEvent(nullptr, kTraceDebug, 0, 0, u"", {&huge, 1}).size(),
            std::u16string(u"Event\n| trace level: debug\n| huge: ").size() + 317);
}

}  // namespace
