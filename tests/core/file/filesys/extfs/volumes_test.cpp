#include <gtest/gtest.h>

#include "tests/simulated/command.h"

// Volumes as the real tools make them must show exactly what was put in, and stay as they are.

namespace {

struct Volume {
  const char* name;
  const char* options;      // for mke2fs
  const char* change = "";  // commands that change the volume, and the source tree with it
  const char* more = "";    // to put into the source tree
  const char* size = "256M";
  const char* view = "";  // options of our program
};

void PrintTo(const Volume& volume, std::ostream* out) {
  *out << volume.name;
}

constexpr char kMakeTree[] = R"(set -e
mkdir -p tree/boot/grub tree/many
seq -f 'tree/many/a-name-that-fills-its-directory-%g' 300 | xargs touch -d @1234567890
seq 300000 > tree/boot/vmlinuz
echo 'timeout=5' > tree/boot/grub/grub.cfg
touch tree/empty
mkfifo tree/fifo
ln -s vmlinuz tree/boot/link
ln -s $(seq -s / 60) tree/long-link
touch 'tree/Ключ' 'tree/back\slash'
truncate -s 9M tree/sparse
echo end >> tree/sparse
dd if=tree/boot/vmlinuz of=tree/sparse bs=4k seek=99 conv=notrunc status=none
)";

constexpr char kMakeVolume[] = R"(
mke2fs -q -F $options -d tree image $size 2> log
index() { e2fsck -fyD image > log 2>&1 || [ $? = 1 ]; }
edit() { debugfs -w -f - image > log 2>&1; }
)";

constexpr char kCompare[] = R"(
touch -d @1 image
{
  find tree -mindepth 1 \( -type f -printf '%y %s' -o -printf '%y 0' \) -printf ' %Ts %P\n' |
    LC_ALL=C sort -k 4
  cd tree
  find -type f -printf '%P\n' | LC_ALL=C sort | xargs -d '\n' sha256sum
  cd ..
} > expected
{
  volume list image $view | grep -v 'lost+found$'
  volume sums image $view
} > shown
diff expected shown >&2
[ $(stat -c %Y image) = 1 ]
)";

class ExtfsVolumes : public testing::TestWithParam<Volume> {};

TEST_P(ExtfsVolumes, ShowWhatWasPutIn) {
  const Volume& volume = GetParam();
  EXPECT_NO_THROW(Simulated::RunCommand(
      std::string(kMakeTree) + volume.more + "\noptions='" + volume.options + "' size=" +
          volume.size + " view='" + volume.view + "'" + kMakeVolume + volume.change + kCompare,
      ""));
}

// They need an index of two levels with small blocks, and any index at all with the largest.
constexpr char kLongNames[] = "touch $(seq -f tree/many/%0240g 600)";

constexpr char kManyHoles[] = R"(python3 -c "
with open('tree/holes', 'wb') as file:
  for i in range(3000): file.seek(i * 8192), file.write(b'x')
")";

// Nine names with one hash, among others. They fill three blocks of 1024 bytes.
constexpr char kEqualHashes[] = R"(
a=$(printf 'a%.0s' $(seq 224)) b=$(printf 'b%.0s' $(seq 17))
for name in AAACEBKOD BJCHLPPNB KDEAEHKLD LBLGDEJMC DNKGPOKOC DBFPFGFOD OJBECEMKB HFNEJPPLA \
            bbbbbbbbb $(seq 100000000 100000040); do
  echo $name > tree/boot/$a$name$b
done)";

constexpr Volume kVolumes[] = {
    // A file of 70 MB reaches the third tree of a block map with small blocks.
    {"Ext2Blocks1K", "-t ext2 -b 1024", "index", "truncate -s 70M tree/t; echo end >> tree/t"},
    {"Ext2Blocks4K", "-t ext2 -b 4096"},
    {"Ext2Blocks64K", "-t ext2 -b 65536"},
    {"Ext3Blocks1K", "-t ext3 -b 1024", "index"},
    {"Ext3Blocks4K", "-t ext3 -b 4096", "index"},
    {"Ext3Blocks64K", "-t ext3 -b 65536", "index"},
    {"Ext4Blocks1K", "-t ext4 -b 1024", "index", kLongNames},
    {"Ext4Blocks4K", "-t ext4 -b 4096", "index"},
    {"Ext4Blocks64K", "-t ext4 -b 65536", "index", kLongNames},
    {"DiskBlocks4K", "-t ext4 -b 4096", "", "", "256M", "--sector 4096"},
    {"Revision0", "-b 1024 -r 0 -O none"},
    {"Without64Bit", "-t ext4 -b 4096 -O ^64bit"},
    {"GroupChecksums", "-t ext4 -b 4096 -O ^metadata_csum,uninit_bg"},
    {"ChecksumSeed", "-t ext4 -b 4096 -O metadata_csum_seed", "tune2fs -U random image"},
    {"Orphans", "-t ext4 -b 4096 -O orphan_file"},
    {"QuotaAndProjects", "-t ext4 -b 4096 -O quota,project"},
    {"MountProtection", "-t ext4 -b 4096 -O mmp"},
    {"Verity", "-t ext4 -b 4096 -O verity"},
    {"MetaGroups", "-t ext4 -b 1024 -O ^resize_inode,meta_bg", "", "", "9G"},
    // The last group begins with a copy of the superblock, then descriptors.
    {"TwoSuperBlockCopies", "-t ext4 -b 1024 -O ^resize_inode,meta_bg,sparse_super2", "", "",
     "136M"},

    {"UnsignedHash", "-t ext4 -b 1024", "echo 'ssv flags 2' | edit; index",
     "seq -f 'tree/many/Имя-%g' 300 | xargs touch"},
    {"TeaHash", "-t ext4 -b 1024", "tune2fs -E hash_alg=tea image; index"},
    {"EqualHashes", "-t ext4 -b 1024 -E hash_seed=01234567-89ab-cdef-0123-456789abcdef", "index",
     kEqualHashes},
    {"DeepExtentTree", "-t ext4 -b 1024", "", kManyHoles},
    {"UnwrittenExtents", "-t ext4 -b 1024", R"(
printf 'fallocate empty 1 50\nsif empty size 60000\nsif empty mtime @7\n' | edit
truncate -s 60000 tree/empty; touch -d @7 tree/empty)"},
    {"Times", "-t ext4 -b 1024 -I 256", R"(
printf 'sif empty mtime @4102444800\nsif fifo mtime @-5\n' | edit
touch -d @4102444800 tree/empty; touch -d @-5 tree/fifo)"},
    {"ShortInodeExtra", "-t ext4 -b 1024", R"(
printf 'sif empty extra_isize 0\nsif empty mtime @9\n' | edit; touch -d @9 tree/empty)"},
};

INSTANTIATE_TEST_SUITE_P(, ExtfsVolumes, testing::ValuesIn(kVolumes),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
