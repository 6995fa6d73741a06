// Trees with names that no path can spell, as other systems and badly packed archives make them.
#include <gtest/gtest.h>

#include "core/file/directory_tree.h"
#include "tests/core/file/filesys/extfs/extfs_volume.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"

namespace {

// The files below the directory, as in "name:contents ".
std::string List(rio_dir& directory) {
  // Entries come in the order in which the iterator gives them, and a directory adds only what
  // lies below it, never its own name. The expected strings therefore depend on the volume's order
  // of names.
  std::string list;
  const std::unique_ptr<i_dir::iterator> entry(directory.GetIterator());
  for (; !entry->HasError(); entry->Next()) {
    if (entry->FileType() == kDirectory) {
      // Opened through the entry and not by name, since a name such as x\y would be read as a path
      // of two parts.
      list += List(*std::unique_ptr<rio_dir>(directory.OpenDir(entry.get())));
      continue;
    }
    const std::unique_ptr<ri_file> file(directory.Open(entry.get(), false));
    std::string data(file->GetSize(), 0);
    file->Read(data.data(), uint32_t(data.size()));
    std::string name;
    Common::Utf16ToUtf8(name, entry->FileName());
    list += name + ":" + data + " ";
  }
  return list;
}

TEST(OddNames, LeadNowhereElseOnNtfs) {
  // The names in quotes hold a backslash. Read as paths they would lead elsewhere: '..\precious'
  // in tree to the file with 1, '\keep\important' to the one with 2.
  NtfsVolume volume(R"(make 8M -c 4096; attach
      cd mnt; mkdir -p keep tree/x/y 'tree/x\y' 'tree/a?b*c'
      printf 1 >precious; printf 2 >keep/important
      printf 3 >'tree/..\precious'; printf 4 >'tree/\keep\important'
      printf 5 >tree/x/y/plain; printf 6 >'tree/x\y/odd'; printf 7 >'tree/a?b*c/"<|>"'
      cd ..; detach)");
  if (volume.disk.bytes == kSkipped) GTEST_SKIP() << "NTFS can't be mounted here";
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_dir> tree(root->OpenDir(u"tree"));
    // On NTFS names are sorted without regard to case, as if in capitals: the backslash (0x5C)
    // comes after X (0x58), so \keep\important is last, and x comes before x\y.
    EXPECT_EQ(List(*tree), "..\\precious:3 \"<|>\":7 plain:5 odd:6 \\keep\\important:4 ");
    const std::unique_ptr<i_dir::iterator> entry(tree->GetIterator());
    while (std::u16string_view(entry->FileName()) != u"x\\y") entry->Next();
    const std::unique_ptr<rio_dir> odd(tree->OpenDir(entry.get()));
    // The path that odd gives for itself must lead back to it. Were its backslash taken as a
    // separator, the list would be "plain:5", from y in x.
    const std::unique_ptr<rio_dir> again(root->OpenDir(odd->GetPath()));
    EXPECT_EQ(List(*again), "odd:6 ");
    // The parent is tree; cutting the path at its last backslash would give tree\x.
    EXPECT_EQ(tree->GetRelation(std::unique_ptr<rio_dir>(odd->OpenDir(u"..")).get()), 0);
    const std::unique_ptr<i_dir::iterator> self(again->GetSelfIterator());
    EXPECT_EQ(std::u16string(self->FileName()), u"x\\y");
  }
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_dir> tree(root->OpenDir(u"tree"));
    // Deleting goes by the same names, so a wrong turn here would cost precious or keep/important,
    // which must both be left.
    EXPECT_EQ(RemoveDirectoryTree(tree.get(), false).Code(), 0u);
    EXPECT_EQ(List(*root), "important:2 precious:1 ");
  }
  EXPECT_NO_THROW(RunNtfsTools("cat >v.img; check", volume.disk.bytes));
}

// There they needn't be UTF-8.
TEST(OddNames, GoWithTheirTreeOnExt) {
  // The bytes 377 and 376 (octal) occur in no UTF-8 text, so these names can't be decoded without
  // loss. One is a directory's, the other is used both in it and beside it.
  ExtfsVolume volume(R"(a=$(printf 'a\377') b=$(printf 'b\376')
      mkdir -p "files/tree/$a"; printf 1 >"files/tree/$a/$b"; printf 2 >"files/tree/$b"
      printf 3 >files/other; make -t ext4 -d files image 4M)");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_dir> tree(root->OpenDir(u"tree"));
    EXPECT_EQ(RemoveDirectoryTree(tree.get(), false).Code(), 0u);
    EXPECT_EQ(List(*root), "other:3 ");
  }
  volume.Check();
}

}  // namespace
