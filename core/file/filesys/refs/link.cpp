/*
 * Turns a link's reparse data into a path. Each layer is checked to lie within the one around it
 * before it is read: the resident data in the value, then the name among the names. Data that
 * don't fit give an empty path, not an error.
 */
#include "core/file/filesys/refs/link.h"

#include <algorithm>

#include "core/file/filesys/refs/format.h"
#include "core/file/windows_path.h"

namespace refs {
namespace {

// What stands before absolute paths inside the system, and what users write before those that begin
// with no drive.
constexpr std::u16string_view kSystemPrefix = u"\\??\\";
constexpr char16_t kDevicePrefix[] = u"\\\\?\\";

bool IsDrive(const std::u16string& name) {
  return IsValidWindowsFileName(name.c_str(), true);
}

}  // namespace

std::u16string ReadLinkTarget(Bytes value, uint32_t reparse_tag) {
  if (value.size() < sizeof(ResidentValue)) return {};
  const auto& resident = At<ResidentValue>(value);
  const bool has_flags = reparse_tag == kSymbolicLinkTag;
  // The names begin behind the flags, so at 20 bytes for a symbolic link and at 16 otherwise.
  const uint32_t header_size = sizeof(ReparseData) + (has_flags ? sizeof(little_uint32_t) : 0);
  if (resident.data < sizeof(ResidentValue) || resident.length < header_size ||
      !Contains(value, resident.data, resident.length)) {
    return {};
  }
  const Bytes bytes = Part(value, resident.data, resident.length);
  const auto& data = At<ReparseData>(bytes);
  const Bytes names = bytes.subspan(header_size);
  if (data.tag != reparse_tag || !Contains(names, data.name, data.name_length)) return {};

  std::u16string target = ReadText(Part(names, data.name, data.name_length));
  // Without a NUL, find gives npos and the whole text stays.
  target.resize(std::min(target.find(u'\0'), target.size()));
  if (has_flags && At<little_uint32_t>(bytes, sizeof(ReparseData)) & kRelativeLink) return target;

  if (!target.starts_with(kSystemPrefix)) return {};
  target.erase(0, kSystemPrefix.size());
  // A bare "C:" gets its backslash first; the test below then looks at what stands before it, and
  // adds no prefix.
  if (IsDrive(target)) target += u'\\';
  if (!IsDrive(target.substr(0, target.find(u'\\')))) target.insert(0, kDevicePrefix);
  return target;
}

}  // namespace refs
