#include "core/file/ioctl_values.h"

#include <gtest/gtest.h>

#include "tests/simulated/memory_directory.h"

namespace {

TEST(IoctlValues, KeepLinuxFlagsOfAFile) {
  Simulated::MemoryTree tree;
  tree.entries[u"file"] = {0};
  Simulated::MemoryDirectory root(tree);
  uint32_t flags = 7;
  EXPECT_EQ(GetLinuxFileFlags(&root, u"missing", &flags).Code(), 0x40007u);
  EXPECT_EQ(flags, 7u);
  EXPECT_FALSE(root.HasError());
  EXPECT_EQ(SetLinuxFileFlags(&root, u"file", 0x30).Code(), 0u);
  EXPECT_EQ(GetLinuxFileFlags(&root, u"file", &flags).Code(), 0u);
  EXPECT_EQ(flags, 0x30u);
  EXPECT_EQ(GetDirIoctlValue(&root, 1, &flags).Code(), 0x4000Eu);
  EXPECT_EQ(flags, 0u);
}

}  // namespace
