/*
 * Drives a block device on top of a simulated firmware disk of eight 512-byte blocks. Opening it
 * reports failure through the error passed in, while later operations return theirs. Errors that
 * match a firmware status carry its number in the low bits, such as 0x10D00D for status 13,
 * changed media.
 */
#include "core/fdisk/block_device.h"

#include <gtest/gtest.h>

#include "core/common/error_record.h"
#include "tests/simulated/block_io.h"
#include "tests/simulated/firmware.h"

namespace {

using Simulated::BlockIoDisk;

struct BlockDevices : testing::Test {
  std::unique_ptr<Fdisk::BlockDevice> Open(BlockIoDisk& medium) {
    const efi::Handle handle = firmware.Install(efi::kBlockIoGuid, &medium);
    return std::make_unique<Fdisk::BlockDevice>(handle, error);
  }

  Simulated::Firmware firmware;
  BlockIoDisk data{std::string(8 * 512, 'd')};
  Common::Error error;
  char block[512] = {};
};

TEST_F(BlockDevices, MoveNothingThatDoesNotFit) {
  const auto device = Open(data);
  Simulated::Calls<&efi::BlockIo::WriteBlocks> writes(data);
  // With 512-byte blocks, 1 << 23 blocks are 2^32 bytes, which is 0 in 32 bits; the largest count
  // overflows even 64 bits. Such a request must fail before the firmware sees it, as the buffer
  // holds a single block.
  for (const uint64_t count : {uint64_t(1) << 23, uint64_t(1) << 32, UINT64_MAX}) {
    EXPECT_EQ(device->IoOp(Fdisk::kWrite, 0, block, count).Code(), 0x10D004u);
  }
  EXPECT_EQ(writes.made.size(), 0u);
}

TEST_F(BlockDevices, StandForOneMedium) {
  const auto device = Open(data);
  EXPECT_EQ(device->IoOp(Fdisk::kWrite, 0, block, 1).Code(), 0u);
  // A new media ID stands for a swapped disk, whose content must survive the refused write.
  data.media.MediaId = 2;
  data.bytes.assign(8 * 512, 'n');
  EXPECT_EQ(device->IoOp(Fdisk::kWrite, 0, block, 1).Code(), 0x10D00Du);
  EXPECT_EQ(data.bytes, std::string(8 * 512, 'n'));
}

TEST_F(BlockDevices, NeedAMedium) {
  data.media.BlockSize = 0;
  Open(data);
  EXPECT_EQ(error.Code(), 0x10D00Cu);
  EXPECT_EQ(error.Record()->location.line, 372u);
}

TEST_F(BlockDevices, AnswerByOperation) {
  const auto device = Open(data);
  // A flush has no range, so block 99 and the null buffer don't matter.
  EXPECT_EQ(device->IoOp(Fdisk::kFlush, 99, nullptr, 0).Code(), 0u);
  EXPECT_EQ(device->IoOp(5, 0, nullptr, 0).Code(), 0u);
  for (const uint32_t operation : {0u, 1u, 7u, UINT32_MAX}) {
    EXPECT_EQ(device->IoOp(operation, 0, nullptr, 0).Code(), 0x10D01Eu);
  }
  // The blocks are 0 to 7, so 8 is the first past the end.
  EXPECT_EQ(device->IoOp(Fdisk::kRead, 8, block, 1).Code(), 0x10D002u);
  EXPECT_EQ(device->GetPlatformHandle().Code(), 0x100401u);
  EXPECT_EQ(device->GetGeometry().last_cylinder, 0u);
}

}  // namespace
