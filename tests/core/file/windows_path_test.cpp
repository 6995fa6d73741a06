#include "core/file/windows_path.h"

#include <gtest/gtest.h>

namespace {

TEST(WindowsPath, ReadsPathsAgainstADirectory) {
  constexpr char16_t kInvalid[] = u"(invalid)";
  const std::u16string longest(255, u'n');
  struct {
    std::u16string base, path, expected;
  } const cases[] = {
      {u"C:\\boot\\", u"vmlinuz", u"C:\\boot\\vmlinuz\\"},
      {u"C:\\boot\\", u"./a/./b", u"C:\\boot\\a\\b\\"},
      {u"C:\\boot\\", u"a//b\\", u"C:\\boot\\a\\b\\"},
      {u"C:\\boot\\", u"..", u"C:\\"},
      {u"C:\\boot\\", u"..\\..", u""},
      {u"C:\\boot\\", u"C:\\..", u""},
      {u"C:\\boot\\", u"..\\..\\x", kInvalid},
      {u"C:\\boot\\", u"", kInvalid},
      {u"C:\\boot\\", u"\\efi", u"C:\\efi\\"},
      {u"C:\\boot\\", u"/", u"C:\\"},
      {u"C:\\boot\\", u"d:\\x", u"D:\\x\\"},
      {u"C:\\boot\\", u"c:x", u"C:\\boot\\x\\"},
      {u"C:\\boot\\", u"D:x", u"D:\\x\\"},
      {u"C:\\boot\\", u"\\\\server\\share\\dir", u"\\\\server\\share\\dir\\"},
      {u"C:\\boot\\", u"\\\\?\\UNC\\server\\share", u"\\\\server\\share\\"},
      {u"C:\\boot\\", u"\\\\?\\c:\\x", u"C:\\x\\"},
      {u"C:\\boot\\", u"\\\\?\\c:", u"C:\\"},
      {u"C:\\boot\\", u"\\\\?\\c:x", kInvalid},
      {u"C:\\boot\\", u"\\\\?\\vol\\x", u"\\\\?\\vol\\x\\"},
      {u"C:\\boot\\", u"\\\\?\\vol\\..\\x", u"\\\\?\\x\\"},
      {u"C:\\boot\\", u"\\\\?\\vol\\..", kInvalid},
      {u"C:\\boot\\", u"\\\\server\\..", u""},
      {u"C:\\boot\\", u"\\\\", kInvalid},
      {u"C:\\boot\\", u"\\\\?\\", kInvalid},
      {u"C:\\boot\\", u"a\\b:c", kInvalid},
      {u"C:\\boot\\", u"a<b", kInvalid},
      {u"C:\\boot\\", u"a\tb", kInvalid},
      {u"C:\\", longest, u"C:\\" + longest + u"\\"},
      {u"C:\\", longest + u"n", kInvalid},
      {u"\\\\server\\share\\dir\\", u"\\x", u"\\\\server\\share\\x\\"},
      {u"\\\\server\\", u"\\x", kInvalid},
      {u"", u"x", kInvalid},
      {u"", u".", u""},
      {u"", u"\\x", kInvalid},
  };
  for (const auto& [base, path, expected] : cases) {
    std::u16string result = kInvalid;
    EXPECT_EQ(ResolveWindowsPath(base, result, path.c_str()), expected != kInvalid)
        << std::string(path.begin(), path.end());
    EXPECT_EQ(result, expected) << std::string(path.begin(), path.end());
  }
}

TEST(WindowsPath, KnowsNamesAndDrives) {
  for (const char16_t* name : {u"...", u".x", u"Ünï-файл"}) {
    EXPECT_TRUE(IsValidWindowsFileName(name, false));
  }
  for (const char16_t* name : {u"", u".", u"..", u"a/b", u"a\\b", u"a:b", u"a\"b", u"\x1F"}) {
    EXPECT_FALSE(IsValidWindowsFileName(name, false));
  }
  EXPECT_TRUE(IsValidWindowsFileName(u"c:", true));
  for (const char16_t* name : {u"C", u"C:\\", u"1:", u"CC:"}) {
    EXPECT_FALSE(IsValidWindowsFileName(name, true));
  }
}

}  // namespace
