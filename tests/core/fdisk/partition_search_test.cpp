/*
 * Searches simulated firmware handles for partitions by GUID or by number and opens them as disks.
 * The search reads device paths, so the tests build paths, install them with or without a disk,
 * and change the handles while the search runs. Firmware hooks are plain functions that can't
 * capture, which is why they reach the fixture through static variables.
 */
#include "core/fdisk/partition_search.h"

#include <gtest/gtest.h>

#include "tests/simulated/block_io.h"
#include "tests/simulated/firmware.h"

namespace {

using Simulated::BlockIoDisk;
using Simulated::DevicePath;

constexpr efi::Guid kData{
    0x11223344, 0x5566, 0x7788, {0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF, 0}};
constexpr efi::Guid kOther{1, 2, 3, {4}};

struct Partitions : testing::Test {
  efi::Handle Add(DevicePath& path, BlockIoDisk* disk = nullptr) {
    // The firmware gets a pointer, so the path must stay alive as long as the handle is in use.
    // The disk joins the same handle.
    const efi::Handle handle = firmware.Install(efi::kDevicePathGuid, path.Get());
    if (disk) firmware.Install(efi::kBlockIoGuid, disk, handle);
    return handle;
  }

  Simulated::Firmware firmware;
  BlockIoDisk whole{std::string(16 * 512, 'w')};
  BlockIoDisk data{std::string(8 * 512, 'd')};
  std::unique_ptr<Fdisk::SimpleDisk> disk;
};

TEST_F(Partitions, AreFoundByGuid) {
  DevicePath console = DevicePath().Sata(7);
  DevicePath sata = DevicePath().Sata(0);
  DevicePath other = DevicePath().Sata(0).HardDrive(1, kOther);
  DevicePath wanted = DevicePath().Sata(0).HardDrive(2, kData);
  // The same bytes as the signature of an old partition table, and a path that never ends.
  std::string mbr = wanted.Bytes();
  // The signature type is the last byte of the partition node, just before the 4-byte end node.
  mbr[mbr.size() - 5] = efi::kSignatureTypeMbr;
  std::string endless = wanted.Bytes();
  // Byte 2 is the low byte of the first node's length. With length 0, a walk along the path would
  // stay on this node forever.
  endless[2] = 0;
  Add(console);
  firmware.Install(efi::kDevicePathGuid, mbr.data());
  firmware.Install(efi::kDevicePathGuid, endless.data());
  Add(sata, &whole);
  Add(other, &whole);
  Add(wanted, &data);

  uint32_t count = 0;
  EXPECT_EQ(SbGetVolumeCnt(count).Code(), 0u);
  EXPECT_EQ(count, 4u) << "the old partition, the disk and two partitions";
  ASSERT_EQ(OpenVolumeByGuid(kData, disk).Code(), 0u);
  // The disks differ in size, so 7 proves that the 8-block one was opened.
  EXPECT_EQ(disk->GetLastBlock(), 7u);
  char block[512];
  EXPECT_EQ(disk->IoOp(Fdisk::kRead, 7, block, 1).Code(), 0u);
  EXPECT_EQ(block[0], 'd');

  EXPECT_EQ(OpenVolumeByGuid({}, disk).Code(), 0x10D00Eu);
  // Numbers start at 1: of the four volumes, 1 is the old partition and 5 is just past the end.
  EXPECT_EQ(SbOpenVolume(5, disk).Code(), 0x10D01Fu);
  const Common::Error error = SbOpenVolume(1, disk);  // it has no block protocol
  EXPECT_EQ(error.Code(), 0x10D020u);
  EXPECT_EQ(error.Inner().Code(), 0x10D003u);
  // A failed open leaves the pointer empty, although it held a disk before.
  EXPECT_FALSE(disk);
}

TEST_F(Partitions, AreFoundOnDisksWithoutDriversYet) {
  DevicePath controller = DevicePath().Sata(0);
  static DevicePath wanted;
  static Partitions* test;
  wanted = DevicePath().Sata(0).HardDrive(1, kData);
  test = this;
  Add(controller);
  // The partition appears only once the firmware connects its drivers, so the search has to do
  // that before it gives up.
  firmware.boot.ConnectController = [](efi::Handle, efi::Handle*, efi::DevicePath*, efi::Boolean) {
    test->Add(wanted, &test->data);
    return efi::kSuccess;
  };
  EXPECT_EQ(OpenVolumeByGuid(kData, disk).Code(), 0u);
}

TEST_F(Partitions, CanComeDuringTheSearch) {
  DevicePath other = DevicePath().Sata(0).HardDrive(1, kOther);
  static DevicePath wanted;
  static Partitions* test;
  static decltype(firmware.boot.LocateHandle) locate;
  wanted = DevicePath().Sata(0).HardDrive(2, kData);
  test = this;
  locate = firmware.boot.LocateHandle;
  Add(other, &whole);
  // The real list is taken first and the partition added afterwards, so the answer is outdated
  // when it arrives. The hook then removes itself, and later calls see the new handle.
  firmware.boot.LocateHandle = [](auto... arguments) {
    const efi::Status status = locate(arguments...);
    test->Add(wanted, &test->data);
    test->firmware.boot.LocateHandle = locate;
    return status;
  };
  EXPECT_EQ(OpenVolumeByGuid(kData, disk).Code(), 0u);
}

TEST_F(Partitions, CanGoDuringTheSearch) {
  DevicePath wanted = DevicePath().Sata(0).HardDrive(1, kData);
  Add(wanted, &data);
  Simulated::Calls<&efi::BootServices::HandleProtocol> questions(firmware.boot);
  // An invalid parameter is what the firmware answers for a handle that is gone. The search must
  // skip it and end with "not found", not pass that error on.
  for (const size_t nth : {2, 4}) questions.Fail(nth, efi::kInvalidParameter);
  EXPECT_EQ(OpenVolumeByGuid(kData, disk).Code(), 0x10D00Eu);
}

// Without any handles the listing itself fails, which gets a code of its own around the "not
// found".
TEST_F(Partitions, NeedAnEnumeration) {
  const Common::Error error = OpenVolumeByGuid(kData, disk);
  EXPECT_EQ(error.Code(), 0x10D023u);
  EXPECT_EQ(error.Inner().Code(), 0x10D00Eu);
}

}  // namespace
