/*
 * Brings Windows paths into their normal form and checks single names. ResolveWindowsPath lets
 * TakeRoot choose the starting directory and cut the root off the text, then walks the remaining
 * components, appending names and going up for "..". Empty components are skipped, so separators
 * left over after the root do no harm.
 */
#include "core/file/windows_path.h"

#include <algorithm>
#include <string_view>

namespace {

constexpr size_t kLongestName = 255;

bool IsSeparator(char16_t c) {
  return c == u'/' || c == u'\\';
}

bool IsLetter(char16_t c) {
  return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z');
}

// Shifts every unit from 'a' on, letter or not. The callers either have a letter already or
// compare the result with a capital, which only that letter in either case can give.
char16_t ToUpper(char16_t c) {
  return c >= u'a' ? char16_t(c - u'a' + u'A') : c;
}

bool IsForbidden(char16_t c) {
  return c < 0x20 || std::u16string_view(u"\"*:<>?|").find(c) != std::u16string_view::npos;
}

std::u16string DriveRoot(char16_t letter) {
  return {ToUpper(letter), u':', u'\\'};
}

// Answers the unit `i`, or 0 behind the end.
char16_t At(std::u16string_view text, size_t i) {
  return i < text.size() ? text[i] : u'\0';
}

// Sets `result` to the place where the path starts and takes the part that named it off the path.
bool TakeRoot(std::u16string& result, std::u16string_view& path, const std::u16string& base) {
  const auto is_drive = [&](size_t i) { return IsLetter(At(path, i)) && At(path, i + 1) == u':'; };
  if (is_drive(0)) {
    // Against the base "C:\dir\", "c:x" becomes "C:\dir\x"; against "D:\dir\" it becomes "C:\x".
    // The comparison relies on the base having its drive letter as a capital.
    const bool relative = !IsSeparator(At(path, 2)) && At(base, 0) == ToUpper(path[0]);
    result = relative ? base : DriveRoot(path[0]);
    path.remove_prefix(2);
  } else if (!IsSeparator(path[0])) {
    result = base;
  } else if (!IsSeparator(At(path, 1))) {  // from the root of the base
    if (base.size() < 3) return false;
    size_t end = 2;
    // Finds the backslash that closes the root. In "\\server\share\dir\" the search stops at 1, 8
    // and 14, so the root is "\\server\share\".
    if (base[0] == u'\\') {
      for (int separators = end = 0; separators < 3; ++separators) {
        end = base.find(u'\\', end + 1);
        if (end == base.npos) return false;
      }
    }
    result = base.substr(0, end + 1);
  } else if (At(path, 2) != u'?' || !IsSeparator(At(path, 3))) {  // "\\server\share"
    result = u"\\\\";
  } else if (ToUpper(At(path, 4)) == u'U' && ToUpper(At(path, 5)) == u'N' &&
             ToUpper(At(path, 6)) == u'C' && IsSeparator(At(path, 7))) {
    result = u"\\\\";
    path.remove_prefix(8);
  } else if (is_drive(4) && (path.size() == 6 || IsSeparator(path[6]))) {
    result = DriveRoot(path[4]);
    path.remove_prefix(6);
  } else {
    result = u"\\\\?\\";
    path.remove_prefix(4);
  }
  return true;
}

// Takes the last component off; a root becomes the empty path.
void GoUp(std::u16string& path) {
  // Searches from before the closing backslash: "C:\a\" becomes "C:\", and "C:\" becomes empty. A
  // find below 2 is part of the leading "\\".
  const size_t separator = path.size() < 2 ? path.npos : path.rfind(u'\\', path.size() - 2);
  path.resize(separator == path.npos || separator < 2 ? 0 : separator + 1);
}

}  // namespace

bool ResolveWindowsPath(const std::u16string& base, std::u16string& out, const char16_t* path) {
  std::u16string_view rest = path;
  std::u16string result;
  // The check for an empty path comes first because TakeRoot reads the first unit.
  if (rest.empty() || !TakeRoot(result, rest, base)) return false;
  while (!rest.empty()) {
    const size_t end = std::min(rest.find_first_of(u"/\\"), rest.size());
    const std::u16string_view name = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    if (name == u"..") {
      GoUp(result);
    } else if (!name.empty() && name != u".") {
      for (const char16_t c : name) {
        if (IsForbidden(c)) return false;
      }
      // Above all roots no name can follow, so "C:\..\x" fails while "C:\.." gives the empty path.
      if (result.empty() || name.size() > kLongestName) return false;
      result.append(name) += u'\\';
    }
  }
  if (result == u"\\\\" || result == u"\\\\?\\") return false;
  // Since `out` is written only here, it may be the same string as `base`.
  out = std::move(result);
  return true;
}

bool IsValidWindowsFileName(const char16_t* name, bool drive) {
  const std::u16string_view text = name;
  // A drive is checked apart, because its colon is forbidden in other names.
  if (drive) return text.size() == 2 && IsLetter(text[0]) && text[1] == u':';
  if (text.empty() || text == u"." || text == u".." || text.size() > kLongestName) return false;
  for (const char16_t c : text) {
    if (IsForbidden(c) || IsSeparator(c)) return false;
  }
  return true;
}
