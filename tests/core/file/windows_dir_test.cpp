#include "core/file/windows_dir.h"

#include <gtest/gtest.h>

#include <memory>

#include "core/common/error_record.h"
#include "tests/simulated/memory_directory.h"

namespace {

using Simulated::MemoryDirectory;
using Simulated::MemoryTree;

TEST(WindowsDir, SplitsAPathAtItsLastSeparator) {
  const struct {
    const char16_t* path;
    const char16_t* directory;  // null: not opened
    const char16_t* rest;
  } cases[] = {
      {u"vmlinuz", u"boot", u"vmlinuz"},
      {u"efi/vmlinuz", u"boot/efi", u"vmlinuz"},
      {u"efi\\vmlinuz", u"boot/efi", u"vmlinuz"},
      {u"c:vmlinuz", u"boot/c", u"vmlinuz"},
      {u"efi/", u"boot/efi", u""},
      {u"refused/x", nullptr, u"refused/x"},
  };
  MemoryTree tree;
  tree.refused.insert({u"OpenDir boot/refused", Common::kOpenFailed});
  MemoryDirectory boot(tree, u"boot");
  for (const auto& row : cases) {
    const char16_t* path = row.path;
    const std::unique_ptr<i_dir> parent(boot.OpenParentDir(&path));
    EXPECT_EQ(std::u16string(path), row.rest);
    ASSERT_EQ(parent != nullptr, row.directory != nullptr);
    if (parent) {
      EXPECT_EQ(std::u16string(parent->GetPath()), row.directory);
    }
  }
  EXPECT_EQ(boot.OpenDir(static_cast<const file_identifier*>(nullptr)), nullptr);
  EXPECT_EQ(boot.TakeError().Record()->location.id, 0xA7F4FD5AAB8E226D + 42);
}

}  // namespace
