/*
 * Fills the numbered places of message patterns and compares the results. Arguments are handed
 * over one by one after construction, and a place may also name a format such as a number, a size
 * or a choice.
 */
#include "core/common/message.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(FormatMessage, ArgumentsFillTheirPlaces) {
  struct Case {
    const char16_t* pattern;
    std::vector<std::u16string> arguments;
    const char16_t* text;
  };
  // A place without an argument stays as written, and inserted text isn't searched for places
  // again. Sizes are cut, not rounded: 1048575 / 1024 is 1023.999, shown as 1023.99 KB, and TB is
  // the largest unit. In a choice the first matching limit wins: 7 fails 0# and 1# but passes 1<.
  // If none matches, the text is empty.
  const Case cases[] = {
      {u"Get \"{0}\" from {1}.", {u"a", u"b"}, u"Get \"a\" from b."},
      {u"Get \"{0}\" from {1}.", {u"a"}, u"Get \"a\" from {1}."},
      {u"{0}{0}", {u"x"}, u"xx"},
      {u"{1} {0}", {u"a", u"b"}, u"b a"},
      {u"{ 1 }{0x1}{x}{}{ }", {u"a", u"b"}, u"bb{x}{}{ }"},
      {u"{0}", {u"{0}"}, u"{0}"},
      {u"{0} {0", {u"a"}, u"a {0"},
      {u"{0,number", {u"a"}, u"{0,number"},
      {u"{a{0}b}{0}", {u"x"}, u"{a{0}b}x"},
      {u"[{0,unknown}]", {u"a"}, u"[]"},
      {u"{0, simple ,x}", {u"a"}, u"a"},
      {u"{0,number, hex }", {u"255"}, u"FF"},
      {u"{0,number,hex}", {u"18446744073709551615"}, u"FFFFFFFFFFFFFFFF"},
      {u"{0,number}", {u"255"}, u"255"},
      {u"{0,bytesize,2}", {u"1536"}, u"1.50 KB"},
      {u"{0,bytesize,0}", {u"0"}, u"0 Bytes"},
      {u"{0,bytesize}", {u""}, u"0 Bytes"},
      {u"{0,bytesize,2}", {u"1023"}, u"1023.00 Bytes"},
      {u"{0,bytesize,2}", {u"1048575"}, u"1023.99 KB"},
      {u"{0,bytesize,12}", {u"1099511627777"}, u"1.000000000000 TB"},
      {u"{0,bytesize,13}", {u"1099511627777"}, u"1.0000000000009 TB"},
      {u"{0,bytesize,1}", {u"18446744073709551615"}, u"16777215.9 TB"},
      {u"{0,currency,2}", {u"3.14159"}, u"3.14"},
      {u"{0,currency,2}", {u"3"}, u"3"},
      {u"{0,currency,9}", {u"3.1"}, u"3.1"},
      {u"{0,currency,0}", {u"3.14159"}, u"3.14159"},
      {u"{0,choice,0#none|1#one|1<many}", {u"0"}, u"none"},
      {u"{0,choice,0#none|1#one|1<many}", {u"1"}, u"one"},
      {u"{0,choice,0#none|1#one|1<many}", {u"7"}, u"many"},
      {u"{0,choice,5>few|5#>five more}", {u"4"}, u"few"},
      {u"{0,choice,5>few|5#>five more}", {u"5"}, u"five more"},
      {u"{0,choice,5>few|5#>five more}", {u"6"}, u""},
      {u"{0,choice,1#a{b}c}", {u"1"}, u"a{b}c"},
      {u"{0,choice,1#\uF800a|#b\uF800 < c|1#d}", {u"1"}, u"a|#b < c"},
      {u"{0,choice,1#< c}", {u"1"}, u"< c"},
  };
  for (const Case& c : cases) {
    Common::FormatMessage message(c.pattern);
    // The first call fills {0}, the next {1}, so the order of the list matters.
    for (const std::u16string& argument : c.arguments) message.Arg(argument);
    EXPECT_EQ(message, std::u16string(c.text));
  }
}

}  // namespace
