/*
 * Makes volumes with NTFS tools, lets the volume program list and hash their contents, and
 * compares that with the source tree. The comparing happens in the shell scripts, where a diff
 * that finds something ends the run, so the C++ code only chooses the options and looks at how the
 * script ended. One test fills volumes without mounting them, the other needs a mount and is
 * skipped where there is none.
 */
#include <gtest/gtest.h>

#include "tests/core/file/filesys/ntfs/ntfs_volume.h"

// Volumes as the real tools make them must show exactly what was put in, and stay as they are.

namespace {

struct Volume {
  const char* name;
  // The first word is the size for truncate; the rest goes to mkntfs.
  const char* options;    // for mkntfs
  const char* view = "";  // options of our program
};

void PrintTo(const Volume& volume, std::ostream* out) {
  *out << volume.name;
}

// Needs $view, a filled v.img and the folder tree. Both sides list kind, size, time in seconds and
// path, sorted bytewise by path, then the hashes of the files. The image gets the time 1
// beforehand and must still have it at the end, which shows that reading wrote nothing.
constexpr char kCompare[] = R"(
    touch -d @1 v.img
    {
      find tree -mindepth 1 \( -type f -printf '%y %s' -o -printf '%y 0' \) -printf ' %Ts %P\n' |
        LC_ALL=C sort -k 4
      cd tree
      find -type f -printf '%P\n' | LC_ALL=C sort | xargs -d '\n' sha256sum
      cd ..
    } >expected
    { volume list v.img $view; volume sums v.img $view; } >shown
    diff expected shown >&2
    [ $(stat -c %Y v.img) = 1 ])";

class NtfsVolumes : public testing::TestWithParam<Volume> {};

TEST_P(NtfsVolumes, ShowWhatWasPutIn) {
  const Volume& volume = GetParam();
  // The year 1960 makes the time in seconds negative, and the linked file must appear under both
  // names. The script sets the time of grub.cfg last, as writing the file would replace it.
  EXPECT_NO_THROW(RunNtfsTools("view='" + std::string(volume.view) + "'; make " + volume.options +
                               R"(
      mkdir -p tree/boot/grub tree/many tree/empty
      touch $(seq -f tree/many/with-a-name-of-thirty-chars-%g 1500)
      seq 300000 >tree/boot/vmlinuz
      echo 'timeout=5' >tree/boot/grub/grub.cfg
      ln tree/boot/vmlinuz tree/boot/linked
      touch tree/Ключ
      touch -d 1960-02-03 tree/boot/grub/grub.cfg
      fill)" + kCompare));
}

constexpr Volume kVolumes[] = {
    {"Clusters512", "16M -c 512"},
    {"Clusters4K", "16M -c 4096"},
    {"Clusters64K", "24M -c 65536"},
    {"Blocks4K", "24M -s 4096 -c 16384", "--sector 4096"},
};

// The suite has no prefix, and the function names each test after its row rather than its index.
INSTANTIATE_TEST_SUITE_P(, NtfsVolumes, testing::ValuesIn(kVolumes),
                         [](const auto& info) { return std::string(info.param.name); });

// What is only made through a mount: holes, files compressed by either way, thousands of pieces,
// and names that differ in letter case only.
constexpr char kMounted[] = R"(
    make 32M -c 4096
    mkdir tree tree/packed tree/twin tree/TWIN
    attach

    truncate -s 3M tree/holes
    printf hello | dd of=tree/holes bs=1 seek=1000000 conv=notrunc status=none
    head -c 12288 /dev/urandom | dd of=tree/holes bs=4096 seek=300 conv=notrunc status=none
    cp --sparse=always tree/holes mnt

    mkdir mnt/packed
    setfattr -h -n system.ntfs_attrib_be -v 0x00000800 mnt/packed
    seq 200000 >tree/packed/text
    { seq 9000; head -c 2M /dev/zero; seq 9000; } >tree/packed/with-zeros
    head -c 300000 /dev/urandom >tree/packed/random
    head -c 20480 /dev/zero | tr '\0' a >tree/packed/equal
    cp tree/packed/* mnt/packed

    form=0
    for name in XPRESS4K LZX XPRESS8K XPRESS16K; do
      seq $((form + 1)) 90000 >tree/$name
      truncate -s $(stat -c %s tree/$name) mnt/$name
      python3 $scripts/wof_data.py $name <tree/$name >mnt/$name:WofCompressedData
      data=0x1700008010000000010000000200000001000000
      setfattr -h -n system.ntfs_reparse_data -v ${data}0${form}000000 mnt/$name
      form=$((form + 1))
    done

    echo one >tree/twin/file; echo two >tree/TWIN/file; echo 3 >tree/Twin
    cp -r tree/twin tree/TWIN tree/Twin mnt
    setfattr -h -n system.ntfs_dos_name -v 'LONGNA~1' mnt/holes

    mkdir mnt/fill
    head -c 32M /dev/zero | split -a 4 -b 4096 - mnt/fill/ 2>log || true
    rm mnt/fill/*[acegikmoqsuwy]
    seq 500000 | head -c 3M >tree/pieces
    cp tree/pieces mnt
    rm -r mnt/fill

    detach
    volume list v.img | cut -d' ' -f1,2,4- >listed
    find tree -mindepth 1 \( -type f -printf '%y %s' -o -printf '%y 0' \) -printf ' %P\n' |
      LC_ALL=C sort -k 3 | diff - listed >&2
    volume sums v.img >sums
    (cd tree; find -type f -printf '%P\n' | LC_ALL=C sort | xargs -d '\n' sha256sum) |
      diff - sums >&2
    volume read v.img 'longna~1' | cmp - tree/holes >&2)";

// To get a file in pieces, the script fills the volume with files of one cluster, removes those
// whose names end in every other letter and copies 3M into the gaps. The image is read only after
// detach, when all is written. Times aren't compared: cut drops the third column. The last line
// finds a file by its short name in lower case.
TEST(NtfsVolume, ShowsWhatAMountWrote) {
  const std::string scripts = "scripts='" + Simulated::SourceFolder() + "'";
  // If mounting fails, attach ends the script early but with success, so only this output tells a
  // skipped run from a good one.
  if (RunNtfsTools(scripts + kMounted) == kSkipped) {
    GTEST_SKIP() << "NTFS can't be mounted here";
  }
}

}  // namespace
