#include "core/hosted/file_disk.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "core/common/error_record.h"
#include "tests/simulated/command.h"

namespace {

using Hosted::FileDisk;

struct FileDisks : testing::Test {
  FileDisks() { std::filesystem::create_directory(folder); }
  ~FileDisks() override { std::filesystem::remove_all(folder); }

  // An image that holds these bytes at its end.
  void MakeImage(uint64_t size, const std::string& end = "") {
    std::ofstream(image).seekp(std::streamoff(size - end.size())) << end;
    std::filesystem::resize_file(image, size);
  }
  std::string BytesAt(uint64_t offset, size_t count) {
    std::string bytes(count, '\0');
    std::ifstream(image).seekg(std::streamoff(offset)).read(bytes.data(), std::streamsize(count));
    return bytes;
  }

  const std::string folder =
      std::filesystem::temp_directory_path() / ("vantrel-disk-" + std::to_string(getpid()));
  const std::string image = folder + "/image";
};

TEST_F(FileDisks, TellWhyTheyCannotBeOpened) {
  MakeImage(511);
  const std::pair<std::string, int> cases[] = {
      {folder + "/nothing", ENOENT}, {image + "/below", ENOTDIR}, {folder, ENOTBLK},
      {"/dev/null", ENOTBLK},        {image, ENOMEDIUM},
  };
  for (const auto& [path, cause] : cases) {
    try {
      const FileDisk disk(path);
      ADD_FAILURE() << path;
    } catch (const Common::Error& error) {
      EXPECT_EQ(error.Code(), 0x40007u);
      EXPECT_EQ(error.Record()->kind->GetWideString(error.Record(), "path"),
                std::filesystem::path(path).u16string());
      EXPECT_EQ(error.Inner().Code(), uint32_t(cause)) << path;
    }
  }
}

TEST_F(FileDisks, ReachTheBlocksOfAnImageAndNoOther) {
  constexpr uint64_t kSize = 5ull << 30;  // a sparse file
  MakeImage(kSize + 100, std::string(100, 'z'));
  FileDisk disk(image, 4096);
  const uint64_t last = kSize / 4096 - 1;
  EXPECT_EQ(disk.GetBlockSize(), 4096u);
  EXPECT_EQ(disk.GetLastBlock(), last);

  std::string blocks(2 * 4096 + 1, 'a');
  EXPECT_EQ(disk.IoOp(Fdisk::kWrite, last - 1, &blocks[1], 2).Code(), 0u);
  EXPECT_EQ(disk.IoOp(Fdisk::kFlush, 0, nullptr, 0).Code(), 0u);
  EXPECT_EQ(BytesAt(kSize - 8193, 8193 + 100),
            '\0' + std::string(8192, 'a') + std::string(100, 'z'));
  EXPECT_EQ(disk.IoOp(Fdisk::kRead, last - 2, &blocks[1], 2).Code(), 0u);
  EXPECT_EQ(blocks, 'a' + std::string(4096, '\0') + std::string(4096, 'a'));

  for (const auto operation : {Fdisk::kRead, Fdisk::kWrite}) {
    EXPECT_EQ(disk.IoOp(operation, last, &blocks[0], 2).Code(), 0x10D002u);
    EXPECT_EQ(disk.IoOp(operation, UINT64_MAX, &blocks[0], 2).Code(), 0x10D002u);
    EXPECT_EQ(disk.IoOp(operation, 1, &blocks[0], UINT64_MAX).Code(), 0x10D002u);
  }
  EXPECT_EQ(std::filesystem::file_size(image), kSize + 100);
}

TEST_F(FileDisks, FailWhenTheImageWasCutOff) {
  MakeImage(4096);
  FileDisk disk(image);
  std::filesystem::resize_file(image, 1000);
  char blocks[1024];
  EXPECT_EQ(disk.IoOp(Fdisk::kRead, 0, blocks, 1).Code(), 0u);
  const Common::Error error = disk.IoOp(Fdisk::kRead, 0, blocks, 2);
  EXPECT_EQ(error.Code(), 0x10D007u);
  EXPECT_EQ(error.Inner().Code(), uint32_t(ENODATA));
}

TEST_F(FileDisks, AreProtectedWhenNobodyMayWrite) {
  MakeImage(4096);
  std::filesystem::permissions(image, std::filesystem::perms(0444));
  const uid_t user = geteuid();
  ASSERT_TRUE(user != 0 || seteuid(65534) == 0) << "root may write everything";
  FileDisk disk(image);
  ASSERT_EQ(seteuid(user), 0);
  char block[512];
  EXPECT_EQ(disk.IoOp(Fdisk::kRead, 0, block, 1).Code(), 0u);
  const Common::Error error = disk.IoOp(Fdisk::kWrite, 0, block, 1);
  EXPECT_EQ(error.Code(), 0x10D008u);
  EXPECT_EQ(error.Inner().Code(), uint32_t(EACCES));
}

TEST_F(FileDisks, LetOneAtATimeWriteToAnImage) {
  MakeImage(4096);
  char block[512] = "mine";
  auto first = std::make_unique<FileDisk>(image);
  FileDisk second(image);
  EXPECT_EQ(first->IoOp(Fdisk::kWrite, 0, block, 1).Code(), 0u);
  EXPECT_EQ(second.IoOp(Fdisk::kRead, 0, block, 1).Code(), 0u);
  const Common::Error error = second.IoOp(Fdisk::kWrite, 0, block, 1);
  EXPECT_EQ(error.Code(), 0x10D008u);
  EXPECT_EQ(error.Inner().Code(), uint32_t(EBUSY));
  first.reset();
  EXPECT_EQ(FileDisk(image).IoOp(Fdisk::kWrite, 0, block, 1).Code(), 0u);
}

// What a driver writes to a device, the system then reads there. Nothing is written while the
// system uses the device itself, nor when it's locked. The last one lies on a disk that is too
// small for it: that shows only in a flush, and the volume must not be marked as sound any more.
constexpr char kOnDevices[] = R"(set -e
attach() {
  truncate -s 16M $1
  mkfs.ext4 -q -b 4096 -O ^has_journal $1
  device=$(losetup --find --show --sector-size 4096 $1 2> log) || { echo skip; exit; }
}
detach() {
  umount mnt 2> log || true
  blockdev --setrw $device 2> log || true
  losetup --detach $device 2> log || true
}
trap 'detach; umount small 2> log || true' EXIT
put() { printf 'put\t%s\tdata\n' $1 | volume change $device 2>&1 | sed -n 's/^| error.*: //p'; }
head -c 1M /dev/urandom > data
mkdir mnt small

attach image
put first
mount $device mnt
cmp mnt/first data
put second
umount mnt
blockdev --setro $device
put third
e2fsck -fn $device > log 2>&1
detach

mount -t tmpfs -o size=400k none small
attach small/image
put large
dumpe2fs -h $device 2> log | grep state
)";

TEST_F(FileDisks, MayBeDevices) {
  const std::string output = Simulated::RunCommand(kOnDevices, "");
  if (output == "skip\n") GTEST_SKIP() << "There are no devices over files here";
  EXPECT_EQ(output,
            "Write protected.\nDevice or resource busy\n"
            "Write protected.\nOperation not permitted\n"
            "A device error.\nInput/output error\n"
            "Filesystem state:         not clean\n");
}

}  // namespace
