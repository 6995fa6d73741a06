#include <gtest/gtest.h>

#include "tests/core/file/filesys/extfs/extfs_volume.h"

namespace {

struct Scenario {
  const char* name;
  const char* script;
};

class ExtfsPowerCuts : public testing::TestWithParam<Scenario> {};

TEST_P(ExtfsPowerCuts, CostNothing) {
  EXPECT_NO_THROW(RunScript(GetParam().script));
}

constexpr Scenario kScenarios[] = {
    // Who changes a volume after a power cut, before its check, finds no blocks free that a file
    // still has.
    {"FreeBlocksAfterTheirInode", R"-(
seq 3000 > old; seq 2000 > new; done=
make -t ext2 -b 1024 image 4M
echo write old old | edit
for n in $(seq 99); do
  cp image cut
  printf 'remove\told\nflush\n' | volume change --fail $n+ cut 2> log && done=1
  printf 'put\tnew\tnew\n' | volume change cut
  e2fsck -fy cut > log 2>&1 || [ $? = 1 ]
  [ $(grep -c Multiply log) = 0 ]
  [ ! "$done" ] || break
done)-"},

    // A group's descriptor says that inodes are in use before the table has them.
    {"KeepFilesBesideOldBytes", R"-(
seq 999999 | head -c 8M > image; seq 900 > old
make -t ext4 -b 4096 -E nodiscard image
seq -f 'put old%g old' 6 | change
for n in $(seq 99); do
  cp image cut
  { seq -f 'put new%g /dev/null' 15; echo flush; } | tr ' ' '\t' |
    volume change --fail $n+ cut 2> log && break
  e2fsck -fy cut > log 2>&1 || [ $? = 1 ]
  volume read cut old6 | cmp - old
done
[ $n -gt 4 ])-"},

    // A file grows into a group that has no bitmap yet.
    {"GiveNewBlocksToOneFile", R"-(
yes fill | head -c 4200k > fill; yes old | head -c 2000 > old
yes more | head -c 300k > more; yes | head -c 600k > other
printf 'write\told\t2000\tmore\nflush\n' > grow
for sums in metadata_csum ^metadata_csum,uninit_bg; do
  make -t ext4 -b 1024 -g 256 -N 256 -O ^has_journal,^resize_inode,meta_bg,$sums image 8M
  printf 'put fill fill\nput old old' | change
  for n in $(seq 99); do
    cp image cut
    volume change --fail $n+ cut < grow 2> log && break
    printf 'put\tother\tother\n' | volume change cut
    [ $(volume read cut old | grep -c y) = 0 ]
  done
  [ $n -gt 4 ]
done)-"},

    // For a moment the disk shows both names of a file that moves. Without a check, a job that is
    // repeated then takes one of them away.
    {"RepeatAMoveAfterAPowerCut", R"-(
seq 900 > old
make -t ext4 -b 1024 image 4M
printf 'mkdir from\nmkdir to\nput from/file old' | change
printf 'rename\tfrom/file\tto/file\nflush\n' > move
for n in $(seq 99); do
  cp image cut
  volume change --fail $n+ cut < move 2> log && break
  volume change cut < move 2> log || grep -q 'not exist' log
  volume read cut to/file | cmp - old
done
[ $n -gt 4 ])-"},
};

INSTANTIATE_TEST_SUITE_P(, ExtfsPowerCuts, testing::ValuesIn(kScenarios),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
