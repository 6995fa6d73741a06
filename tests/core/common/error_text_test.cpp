/*
 * Compares the text made from error chains character by character, both for an error alone and for
 * one logged with a trace level and a channel. An inner error follows its outer one after a bare
 * "|" line, and lines after the first start with "|", so the chain stays readable as one block.
 */
#include "core/common/error_text.h"

#include <gtest/gtest.h>

namespace {

using Common::Error;

constexpr Common::SourceFile kHere{0xAB00, "tests/text"};

TEST(ErrorText, ShowsTheWholeChain) {
  Error error = Common::CreateLoaderContextError(kHere.Stored(150, "main"),
                                                 {0x1480020, u"The loader error context."},
                                                 u"loader.err", "GUID", "2024-01-02-03-04-05");
  // The line shown is the file's base plus the stored line: 0xAB00 + 2 gives 0xab02. The break
  // inside the message must get its own "| ", or the second half would fall out of the block.
  Error inner(kHere.Stored(2, "Open"), 0x40007, u"Two\nlines");
  // With neither location nor message, the file and function lines and the colon vanish, but
  // "line: 0x0" stays.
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
  // Code 0 alone decides: the message and the location are dropped.
  EXPECT_EQ(Common::FormatErrorChain(Error(kHere.At(), 0, u"ignored")), u"Success");
}

TEST(ErrorText, ShowsWhereItWasLogged) {
  const Error error({}, 0x40007);
  EXPECT_EQ(FormatErrorRecordChain("disk", kTraceCritical, error),
            u"Error 0x40007\n| trace level: critical error\n| channel: disk\n| line: 0x0\n"
            u"| $module: vantrel_efi32_307");
  // A default error has no $module line, an empty channel loses its line, and level 0 is printed
  // as a number.
  EXPECT_EQ(FormatErrorRecordChain("", 0, Error()), u"Error 0x0\n| trace level: 0\n| line: 0x0");
  EXPECT_EQ(FormatErrorLocation(kHere.Stored(2, "Open")), "0xab02, tests/text:2, Open");
  EXPECT_EQ(FormatErrorLocation({}), "0x0");
}

}  // namespace
