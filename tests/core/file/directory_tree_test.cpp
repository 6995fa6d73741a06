/*
 * Removes and creates whole directory trees in a simulated file system. The tests compare the
 * paths left over, the error returned and, in places, the log of attempted changes, which includes
 * failed attempts. An entry in the refusal table makes one operation on one path fail.
 */
#include "core/file/directory_tree.h"

#include <gtest/gtest.h>

#include "tests/simulated/memory_directory.h"

namespace {

using Simulated::MemoryDirectory;
using Simulated::MemoryTree;

class DirectoryTree : public testing::Test {
 protected:
  // What is left, as in u"a a/b".
  std::u16string Left() const {
    std::u16string left;
    // The root has an empty path, so where it exists the text starts with a space.
    for (const auto& [path, entry] : tree_.entries) left += path + u" ";
    return left;
  }

  MemoryTree tree_;
};

class DirectoryTreeRemoval : public DirectoryTree {
 protected:
  DirectoryTreeRemoval() {
    tree_.entries.insert({{u"t", {}},
                          {u"t/a", {}},
                          {u"t/a/b", {}},
                          {u"t/a/b/file", {0}},
                          {u"t/a/device", {2}},
                          {u"t/link", {150}},
                          {u"t/link/target", {0}},  // seen through the link
                          {u"t/x", {5}}});
    // Without the root entry, the expected texts start with "t".
    tree_.entries.erase(u"");
  }
  Common::Error Remove(bool keep_root, const char16_t* path = u"t") {
    MemoryDirectory directory(tree_, path);
    return RemoveDirectoryTree(&directory, keep_root);
  }
};

TEST_F(DirectoryTreeRemoval, RemovesLinksWithoutEnteringThem) {
  // Everything else under t is gone; t itself stays because the link in it does.
  EXPECT_EQ(Remove(false).Code(), 0x40008u);  // here a link with a target counts as filled
  EXPECT_EQ(Left(), u"t t/link t/link/target ");
  tree_.entries.erase(u"t/link/target");
  // Keeping the root empties t without removing it, so the next call still has something to
  // remove.
  EXPECT_EQ(Remove(true).Code(), 0u);
  EXPECT_EQ(Left(), u"t ");
  EXPECT_EQ(Remove(false).Code(), 0u);
  EXPECT_EQ(Left(), u"");
}

TEST_F(DirectoryTreeRemoval, RemovesARootThatIsALinkItself) {
  EXPECT_EQ(Remove(false, u"t/link").Code(), 0x40008u);
  // One attempt on the link and none on its target shows that the link wasn't entered.
  EXPECT_EQ(tree_.changes, std::vector<std::u16string>{u"RemoveDir t/link"});
}

TEST_F(DirectoryTreeRemoval, ReportsTheFirstFailureAndGoesOn) {
  tree_.entries.erase(u"t/link/target");
  // An entry that can't go keeps its parents too: the file holds t/a/b, t/a and t. Refusing to
  // list t/a also keeps t/link and t/x, while refusing to open it doesn't.
  const struct {
    const char16_t* refused;
    const char16_t* left;
  } cases[] = {
      {u"Remove t/a/b/file", u"t t/a t/a/b t/a/b/file "},
      {u"List t/a/device", u"t t/a t/a/device "},
      {u"List t/a", u"t t/a t/a/b t/a/b/file t/a/device t/link t/x "},
      {u"OpenDir t/a", u"t t/a t/a/b t/a/b/file t/a/device "},
  };
  const auto entries = tree_.entries;
  for (const auto& row : cases) {
    // Each row needs the full tree again, as the one before removed parts of it.
    tree_.entries = entries;
    tree_.refused = {{row.refused, Common::kDeviceBusy}};
    EXPECT_EQ(Remove(false).Code(), 0x40010u);
    EXPECT_EQ(Left(), row.left);
  }
}

TEST_F(DirectoryTree, CreatesWhatIsMissing) {
  tree_.entries[u"a"];
  MemoryDirectory directory(tree_, u"a/b/c/d");
  EXPECT_EQ(CreateDirectoryWithParents(&directory).Code(), 0u);
  EXPECT_EQ(Left(), u" a a/b a/b/c a/b/c/d ");
  // Creation starts at the full path and moves up while parents are missing. Once a/b succeeds, it
  // goes back down.
  EXPECT_EQ(tree_.changes,
            (std::vector<std::u16string>{u"CreateDir a/b/c/d", u"CreateDir a/b/c", u"CreateDir a/b",
                                         u"CreateDir a/b/c", u"CreateDir a/b/c/d"}));
  tree_.changes.clear();
  EXPECT_EQ(CreateDirectoryWithParents(&directory).Code(), 0u);
  // A directory that exists already must not cause even an attempt.
  EXPECT_TRUE(tree_.changes.empty());
}

TEST_F(DirectoryTree, DoesNotTakeAFileForADirectory) {
  tree_.entries[u"file"] = {0};
  MemoryDirectory file(tree_, u"file");
  EXPECT_EQ(CreateDirectoryWithParents(&file).Code(), 0x40013u);
}

TEST_F(DirectoryTree, ReportsWhatStopsACreation) {
  // The way up ends at the first error other than a missing parent, and that error is returned.
  tree_.refused = {{u"CreateDir a", Common::kDiskFull}};
  MemoryDirectory directory(tree_, u"a/b");
  EXPECT_EQ(CreateDirectoryWithParents(&directory).Code(), 0x40004u);
  EXPECT_EQ(Left(), u" ");
}

}  // namespace
