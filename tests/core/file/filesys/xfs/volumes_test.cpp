#include <gtest/gtest.h>

#include "tests/core/file/filesys/xfs/xfs_volume.h"

// Volumes as the real tools make them must show exactly what was put in, and stay as they are.

namespace {

struct Volume {
  const char* name;
  const char* options;      // for mkfs.xfs
  const char* change = "";  // commands that change the volume, and the source tree with it
  const char* view = "";    // options of our program
  uint32_t many = 300;      // files in the largest directory
};

void PrintTo(const Volume& volume, std::ostream* out) {
  *out << volume.name;
}

// Directories of each form: in the inode, of one block, of several, and with a tree of extents.
constexpr char kMakeTree[] = R"(
mkdir -p tree/boot/grub tree/block tree/blocks tree/empty
touch $(seq -f tree/block/with-a-name-of-thirty-chars-%g 20)
touch $(seq -f tree/blocks/with-a-name-of-thirty-chars-%g $many)
seq 300000 > tree/boot/vmlinuz
echo 'timeout=5' > tree/boot/grub/grub.cfg
mkfifo tree/fifo
ln -s boot/vmlinuz tree/link
touch tree/Ключ
)";

// What mkfs puts in has the time at which it ran, shown as "now".
constexpr char kCompare[] = R"(
touch -d @1 image
{
  find tree -mindepth 1 \( -type f -printf '%y %s' -o -printf '%y 0' \) -printf ' %Ts %P\n' |
    LC_ALL=C sort -k 4
  cd tree
  find -type f -printf '%P\n' | LC_ALL=C sort | xargs -d '\n' sha256sum
  cd ..
} | sed -E "$times" > expected
{
  volume list image $view
  volume sums image $view
} | sed -E "$times" > shown
diff expected shown >&2
[ $(stat -c %Y image) = 1 ]
)";

class XFSVolumes : public testing::TestWithParam<Volume> {};

TEST_P(XFSVolumes, ShowWhatWasPutIn) {
  const Volume& volume = GetParam();
  EXPECT_NO_THROW(Simulated::RunCommand(
      std::string(kXFSFunctions) + "many=" + std::to_string(volume.many) + kMakeTree +
          "now=$(date +%s | head -c 6)\nmake 320M " + volume.options + "\n" + volume.change +
          "\nview='" + volume.view +
          "' times=\"s/^(. [0-9]+) ($now|$(date +%s | head -c 6))[0-9]{4} /\\1 now /\"" + kCompare,
      ""));
}

constexpr Volume kVolumes[] = {
    {"Version5", "", "", "", 3000},
    {"Version4", "-m crc=0 -b size=512 -i size=256", "", "", 3000},
    {"Version4WithoutFileTypes", "-m crc=0 -n ftype=0"},
    {"LargeDirectoryBlocks", "-b size=1024 -n size=65536"},
    {"Blocks64K", "-b size=65536"},
    {"Sectors4K", "-s size=4096"},
    {"DiskBlocks4K", "-s size=4096", "", "--sector 4096"},
    {"WholeInodeChunks", "-i sparse=0"},
    {"BigExtentCounts", "-i nrext64=1"},
    {"LargeInodes", "-i size=2048"},
    {"WithoutReflinks", "-m reflink=0"},
    {"OtherUuid", "", "xfs_admin -U generate image > log 2>&1"},
    // The inodes that were there keep their old times, which can be negative.
    {"UpgradedTimes", "-m bigtime=0", R"(
edit 'path /fifo' core.mtime.sec '#fffffffb'; touch -d @-5 tree/fifo
xfs_admin -O bigtime=1 image > log 2>&1)"},
    {"UnwrittenExtents", "", R"(
edit 'path /boot/vmlinuz' u3.bmx[0].extentflag 1; size=$(stat -c %s tree/boot/vmlinuz)
rm tree/boot/vmlinuz; truncate -s $size tree/boot/vmlinuz)"},
};

INSTANTIATE_TEST_SUITE_P(, XFSVolumes, testing::ValuesIn(kVolumes),
                         [](const auto& info) { return std::string(info.param.name); });

// What only a kernel makes: trees of two levels, holes, directories with gaps.
constexpr char kMounted[] = R"(
mkdir tree
truncate -s 320M image
mkfs.xfs -q -b size=1024 image > log
mount -o loop image tree 2> log || { echo skip; exit; }
trap 'umount tree 2> log || true' EXIT
yes | head -c 8M > tree/holes
seq -f 'fpunch %.0f 1024' 1024 4096 8388607 | xfs_io tree/holes > log
mkdir tree/a tree/b
for i in $(seq 1500); do
  : > tree/a/with-a-name-of-thirty-chars-$i
  : > tree/b/with-a-name-of-thirty-chars-$i
done
rm $(seq -f tree/a/with-a-name-of-thirty-chars-%g 300 700)
fallocate -l 3M tree/reserved
echo middle | dd of=tree/reserved bs=1 seek=1000000 conv=notrunc status=none
truncate -s 5000000 tree/reserved
touch -d 1960-02-03 tree/a
touch -d 2200-02-03 tree/b
cp -a tree copy
umount tree
rmdir tree
mv copy tree
[ $(xfs_db -c 'path /holes' -c 'print u3.bmbt.level' image | sed 's/.*= //') = 2 ]
)";

// The directory's only block finds no room in one piece: its extents need a tree.
constexpr char kScattered[] = R"(
mkdir tree
truncate -s 20M image
mkfs.xfs --unsupported -q -m reflink=0,finobt=0,rmapbt=0 -b size=1024 -n size=65536 image 2> log
mount -o loop image tree 2> log || { echo skip; exit; }
trap 'umount tree 2> log || true' EXIT
mkdir tree/many
xfs_io -x -c 'resblks 50' tree > log
for name in 1 2 3 4 5; do dd if=/dev/zero of=tree/$name bs=1k 2> log || true; done
seq -f 'fpunch %.0f 1024' 4096 4096 8388607 | xfs_io tree/1 > log
touch $(seq -f tree/many/with-a-name-of-thirty-chars-%g 50)
cp -a tree copy
umount tree
rmdir tree
mv copy tree
[ $(xfs_db -c 'path /many' -c 'print u3.bmbt.level' image | sed 's/.*= //') = 1 ]
)";

TEST(XFSVolume, ShowsWhatAKernelWrote) {
  for (const char* script : {kMounted, kScattered}) {
    const std::string output =
        Simulated::RunCommand(std::string(kXFSFunctions) + script + "view= times=" + kCompare, "");
    if (output == "skip\n") GTEST_SKIP() << "XFS can't be mounted here";
  }
}

}  // namespace
