/*
 * Uses one in-memory directory through its reading, writing and updating interfaces and checks
 * that all see the same files. Calls that fail return null or nothing and leave an error in the
 * directory until it is taken. Objects returned as raw pointers belong to the caller.
 */
#include "core/file/directory.h"

#include <gtest/gtest.h>

#include <memory>

#include "core/common/error_record.h"
#include "core/file/identifier.h"
#include "tests/simulated/memory_directory.h"

namespace {

using Simulated::MemoryDirectory;
using Simulated::MemoryTree;

TEST(Directory, OneObjectServesEveryView) {
  MemoryTree tree;
  MemoryDirectory root(tree);
  root.CreateDir(u"boot");

  i_dir& reading = root;
  o_dir& writing_side = root;
  const std::unique_ptr<o_dir> boot(writing_side.OpenDir(u"boot"));
  const std::unique_ptr<ro_file> out(boot->Create(u"vmlinuz", false));
  out->Write("kernel", 6);

  const char16_t* path = u"boot/vmlinuz";
  // The path pointer is moved on to the last name, which is then opened in the returned parent.
  const std::unique_ptr<i_dir> parent(reading.OpenParentDir(&path));
  EXPECT_EQ(std::u16string(path), u"vmlinuz");
  const std::unique_ptr<ri_file> in(parent->Open(path, false));
  EXPECT_EQ(in->GetSize(), 6u);
  const std::unique_ptr<rio_file> both(root.Open(updating{}, u"boot/vmlinuz", false));
  EXPECT_EQ(both->GetSize(), 6u);

  EXPECT_EQ(writing_side.Open(writing{}, u"missing", false), nullptr);
  // The failed open went through the writing view, but its error is found in the object that both
  // share.
  EXPECT_EQ(root.TakeError().Code(), 0x40007u);
}

TEST(Directory, WhatIsNotOfferedReplacesThePendingError) {
  MemoryTree tree;
  MemoryDirectory root(tree);
  EXPECT_EQ(root.Open(u"missing", false), nullptr);
  uint64_t sizes[3] = {1, 2, 3};
  // This replaces the pending error of the failed open and zeroes all three sizes, so callers
  // never read stale numbers.
  root.GetDriveSize(&sizes[0], &sizes[1], &sizes[2]);
  EXPECT_EQ(sizes[0] + sizes[1] + sizes[2], 0u);
  const Common::Error error = root.TakeError();
  EXPECT_EQ(error.Code(), 0x4000Eu);
  EXPECT_EQ(error.Record()->location.line, 26u);
  EXPECT_STREQ(error.Record()->location.function, "GetDriveSize");

  char16_t label = u'x';
  // With room for 0 characters nothing may be written, not even the terminator; with room for 1
  // only the terminator fits.
  root.GetVolumeLabel(&label, 0);
  EXPECT_EQ(label, u'x');
  root.GetVolumeLabel(&label, 1);
  EXPECT_EQ(label, 0);
  ioctl_request request{0};
  static_cast<o_dir&>(root).IOCTL(&request);
  EXPECT_EQ(root.TakeError().Record()->location.line, 196u);
}

TEST(Directory, AnEntryResolvesToItself) {
  MemoryTree tree;
  MemoryDirectory root(tree);
  const the_identifier id(u"file", nullptr, 0);
  // An entry that is no link comes back as the same directory and name, but in new objects, which
  // is why both are deleted below.
  const auto [directory, same] = root.ResolveSymLinks(&id);
  EXPECT_EQ(root.GetRelation(directory), 0);
  EXPECT_EQ(std::u16string(same->Name()), u"file");
  delete directory;
  delete same;
}

}  // namespace
