#include <gtest/gtest.h>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/mount/factories.h"
#include "tests/simulated/command.h"
#include "tests/simulated/disk.h"
#include "tests/simulated/random_changes.h"

// What the driver writes must satisfy the real checker, and read back by the real tools as it was
// meant.

namespace {

using Simulated::RandomChanges;

// For scripts around a volume in the file "image". Their steps are those of the volume program,
// with spaces for tabs.
constexpr char kFunctions[] = R"(set -e
make() { mke2fs -q -F "$@" > log 2>&1; }
edit() { debugfs -w -f - image > log 2>&1; }
show() { debugfs -R "$*" image 2> log; }
check() { e2fsck -fn image > log 2>&1 || { cat log >&2; return 1; }; }
change() { tr ' ' '\t' | volume change image && check; }
free_counts() { dumpe2fs -h image 2> log | grep '^Free [bi]'; }
)";

std::string RunScript(const std::string& script, const std::string& input = "") {
  return Simulated::RunCommand(kFunctions + script, input);
}

struct Volume {
  explicit Volume(const std::string& script) : disk(RunScript(script + "\ncat image")) {}

  std::unique_ptr<rio_dir> Mount() {
    return FileSystemFactoryTable[0].OpenFileSystemRootInRange(&disk, 0, disk.GetLastBlock() + 1);
  }

  Simulated::MemoryDisk disk;
};

// Removes what it lists on the way, as a caller would.
void Empty(rio_dir& directory) {
  const std::unique_ptr<i_dir::iterator> entry(directory.GetIterator());
  for (; entry && !entry->HasError(); entry->Next()) {
    if (entry->FileType() == kDirectory) {
      Empty(*std::unique_ptr<rio_dir>(directory.OpenDir(entry.get())));
      directory.RemoveDir(entry->FileName());
    } else {
      EXPECT_NE(entry->HardLinkCount(), 0u);
      directory.Remove(entry->FileName());
    }
    EXPECT_EQ(directory.TakeError().Code(), 0u);
  }
}

struct Format {
  const char* name;
  const char* options;
  const char* size = "4M";
  uint32_t largest_file = 200'000;
};

class ChangedExtfsVolumes : public testing::TestWithParam<Format> {};

// So small that they fill up again and again.
TEST_P(ChangedExtfsVolumes, AreSoundAndHoldWhatWasDone) {
  const Format& format = GetParam();
  Volume volume(std::string("make ") + format.options + " image " + format.size);
  const std::string free_counts = RunScript("cat > image; free_counts", volume.disk.bytes);
  RandomChanges changes(
      5, {.hard_links = true, .symbolic_links = true, .largest_file = format.largest_file});
  volume.Mount()->CreateDir(u"all");
  for (int mount = 0; mount < 4; ++mount) {
    {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      const std::unique_ptr<rio_dir> all(root->OpenDir(u"all"));
      changes.Run(*all, 200);
      changes.CompareFiles(*all);
    }
    ASSERT_EQ(RunScript(std::string(RandomChanges::kListTree) +
                            "cat > image; check; show rdump /all . > log; list_tree all",
                        volume.disk.bytes),
              changes.Listing());
  }
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    Empty(*std::unique_ptr<rio_dir>(root->OpenDir(u"all")));
    root->RemoveDir(u"all");
    EXPECT_EQ(root->TakeError().Code(), 0u);
  }
  EXPECT_EQ(RunScript("cat > image; check; free_counts", volume.disk.bytes), free_counts);
}

constexpr Format kFormats[] = {
    {"Ext2", "-t ext2 -b 1024"},
    {"Ext3", "-t ext3 -b 1024 -J size=1"},
    {"Ext4", "-t ext4 -b 1024 -J size=1"},
    {"Ext4Blocks4K", "-t ext4 -b 4096 -J size=4", "12M"},
    {"WithoutChecksums", "-t ext4 -b 1024 -J size=1 -O ^metadata_csum"},
    {"GroupChecksums", "-t ext4 -b 1024 -J size=1 -g 1024 -O ^metadata_csum,uninit_bg"},
    {"WithoutFlexGroups", "-t ext4 -b 1024 -J size=1 -g 1024 -O ^flex_bg"},
    {"SmallFlexGroups", "-t ext4 -b 1024 -J size=1 -g 1024 -G 1"},
    {"TwoSuperBlockCopies", "-t ext4 -b 1024 -J size=1 -g 1024 -O sparse_super2"},
    {"Blocks64K", "-t ext4 -b 65536 -O ^has_journal -N 900", "12M", 400'000},
};

INSTANTIATE_TEST_SUITE_P(, ChangedExtfsVolumes, testing::ValuesIn(kFormats),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
