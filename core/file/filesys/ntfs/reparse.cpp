/*
 * Translates between the stored data of a junction or symbolic link and a path that Windows
 * programs can open, checking sizes before it reads names.
 */
#include "core/file/filesys/ntfs/reparse.h"

#include <cstring>

#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/reparse_format.h"
#include "core/file/windows_path.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/reparse"};

constexpr std::u16string_view kObjectPath =
    u"\\??\\";  // before paths as the system itself has them

bool IsDrive(const std::u16string& name) {
  return IsValidWindowsFileName(name.c_str(), true);
}

}  // namespace

std::u16string GetLinkTarget(std::span<const uint8_t> data) {
  Require(data.size() >= sizeof(ReparseHeader), kHere.At());
  const uint32_t tag = reinterpret_cast<const ReparseHeader*>(data.data())->tag;
  if (tag == kHsmLink || tag == kFilterManagerLink) return {};
  if (tag != kJunction && tag != kSymlink) throw Common::Error(kHere.At(), Common::kOpenFailed);

  // Names begin at byte 16 in a junction and at byte 20 in a symbolic link, whose flags come
  // between.
  const uint32_t names = sizeof(LinkHeader) + (tag == kSymlink ? sizeof(little_uint32_t) : 0);
  Require(data.size() >= names, kHere.At());
  const auto& link = *reinterpret_cast<const LinkHeader*>(data.data());
  Require(names + link.target_offset + link.target_size <= data.size(), kHere.At());
  std::u16string target(link.target_size / 2, 0);
  memcpy(target.data(), data.data() + names + link.target_offset, 2 * target.size());
  if (tag == kSymlink) {
    const auto& flags = *reinterpret_cast<const little_uint32_t*>(&data[sizeof(link)]);
    // A relative target has no object prefix, so it must return before the check for one.
    if (flags & kRelativeLink) return target;
  }

  if (!target.starts_with(kObjectPath)) throw Common::Error(kHere.At(), Common::kOpenFailed);
  target.erase(0, kObjectPath.size());
  if (IsDrive(target)) return target + u'\\';
  return IsDrive(target.substr(0, target.find(u'\\'))) ? target : u"\\\\?\\" + target;
}

std::vector<uint8_t> MakeJunction(const std::u16string& target) {
  const std::u16string full_target = std::u16string(kObjectPath) + target;
  const std::u16string names = full_target + u'\0' + target + u'\0';
  LinkHeader header{};
  header.reparse.tag = kJunction;
  // The size leaves out the first 8 bytes. For "C:\a" the names take 28 bytes with both closing
  // zeros, so it's 16 + 28 - 8 = 36. The target has 16 bytes, and the shown name begins at 18,
  // behind the zero.
  header.reparse.size = uint16_t(sizeof(header) + 2 * names.size() - sizeof(header.reparse));
  header.target_size = uint16_t(2 * full_target.size());
  header.shown_offset = uint16_t(2 * full_target.size() + 2);
  header.shown_size = uint16_t(2 * target.size());
  std::vector<uint8_t> data(sizeof(header) + 2 * names.size());
  memcpy(data.data(), &header, sizeof(header));
  memcpy(&data[sizeof(header)], names.data(), 2 * names.size());
  return data;
}

}  // namespace ntfs
