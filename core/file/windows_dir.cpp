/*
 * Reduces opening by identifier, and opening the parent of a path, to opening a directory by its
 * path.
 */
#include "core/file/windows_dir.h"

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{0xA7F4FD5AAB8E226D, "core/file/windows_dir"};

}  // namespace

rio_dir* windows_dir::OpenDir(const file_identifier* id) {
  if (id) return OpenDir(id->Name());
  lastError = Common::Error(kHere.Stored(42), Common::kOpenFailed);
  return nullptr;
}

rio_dir* windows_dir::OpenParentDir(const char16_t** path) {
  const std::u16string_view text = *path;
  // The colon separates too: "C:name" opens "C:" and leaves "name" in `path`, which moves only on
  // success.
  const size_t separator = text.find_last_of(u":/\\");
  if (separator == text.npos) return OpenDir(u".");
  rio_dir* parent = OpenDir(std::u16string(text.substr(0, separator + 1)).c_str());
  if (parent) *path += separator + 1;
  return parent;
}
