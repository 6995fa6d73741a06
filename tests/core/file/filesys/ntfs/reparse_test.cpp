/*
 * Builds the bytes of reparse points by hand and passes them to GetLinkTarget, without any volume.
 * One test compares the targets and errors for several tags, the other cuts a valid link short at
 * every length.
 */
#include "core/file/filesys/ntfs/reparse.h"

#include <gtest/gtest.h>

#include "core/common/file_errors.h"
#include "core/file/filesys/ntfs/reparse_format.h"

namespace {

using namespace std::string_literals;
using namespace ntfs;

// Lays out the header, four bytes of flags for symlinks only, then the shown name and the target.
// Offsets count from the start of the names, so the target is at 4 for either tag.
std::string MakeLink(uint32_t tag, const std::u16string& target, uint32_t flags) {
  LinkHeader header{};
  header.reparse.tag = tag;
  header.target_offset = 4;  // behind the name for people
  header.target_size = uint16_t(2 * target.size());
  header.shown_size = 4;
  std::string data(reinterpret_cast<const char*>(&header), sizeof(header));
  const little_uint32_t stored_flags(flags);
  if (tag == kSymlink) data.append(reinterpret_cast<const char*>(&stored_flags), 4);
  // The suffix s keeps the zero bytes; a plain literal would end after the "a".
  return data + "a\0b\0"s +
         std::string(reinterpret_cast<const char*>(target.data()), 2 * target.size());
}

// Only a view, so the string must outlive its use.
std::span<const uint8_t> Bytes(const std::string& text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

TEST(ReparsePoint, TellsWhereLinksLead) {
  struct Row {
    uint32_t tag;
    std::u16string stored;
    std::u16string target;  // or nothing, and an error
    uint32_t error = 0;
    uint32_t flags = 0;
  };
  const Row kRows[] = {
      {kJunction, u"\\??\\C:\\dir", u"C:\\dir"},
      {kJunction, u"\\??\\D:", u"D:\\"},
      {kJunction, u"\\??\\Volume{1234}\\dir", u"\\\\?\\Volume{1234}\\dir"},
      {kJunction, u"C:\\dir", u"", Common::kOpenFailed.code},
      {kSymlink, u"\\??\\C:\\file", u"C:\\file"},
      {kSymlink, u"..\\file", u"..\\file", 0, kRelativeLink},
      {kSymlink, u"..\\file", u"", Common::kOpenFailed.code},
      {kHsmLink, u"anything", u""},
      {kOverlay, u"anything", u"", Common::kOpenFailed.code},
  };
  for (const Row& row : kRows) {
    const std::string data = MakeLink(row.tag, row.stored, row.flags);
    std::u16string target;
    uint32_t error = 0;
    try {
      target = GetLinkTarget(Bytes(data));
    } catch (const Common::Error& raised) {
      error = raised.Code();
    }
    EXPECT_EQ(target, row.target);
    EXPECT_EQ(error, row.error);
  }
}

TEST(ReparsePoint, MustHoldItsNames) {
  const std::string data = MakeLink(kSymlink, u"\\??\\C:\\file", 0);
  // The whole data is valid, as a row above shows, but even one byte less splits the last letter
  // of the target.
  for (size_t size = 0; size < data.size(); ++size) {
    try {
      GetLinkTarget(Bytes(data.substr(0, size)));
      ADD_FAILURE() << size;
    } catch (const Common::Error& error) {
      EXPECT_EQ(error.Code(), Common::kFileCorrupted.code);
    }
  }
}

}  // namespace
