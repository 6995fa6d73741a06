#pragma once

#include "platform/uefi/base.h"

// Disks and partitions as blocks.
namespace efi {

struct BlockIoMedia {
  uint32_t MediaId;  // changes with the medium; every request names the one it means
  Boolean RemovableMedia;
  Boolean MediaPresent;
  Boolean LogicalPartition;
  Boolean ReadOnly;
  Boolean WriteCaching;
  uint32_t BlockSize;
  uint32_t IoAlign;  // of buffers in memory; 0 and 1 ask for nothing
  alignas(8) uint64_t LastBlock;

  // From revision 2 on.
  alignas(8) uint64_t LowestAlignedLba;
  uint32_t LogicalBlocksPerPhysicalBlock;
  uint32_t OptimalTransferLengthGranularity;  // from revision 3 on
};
static_assert(offsetof(BlockIoMedia, BlockSize) == 12 && offsetof(BlockIoMedia, LastBlock) == 24);
static_assert(sizeof(BlockIoMedia) == 48);

struct BlockIo {
  alignas(8) uint64_t Revision;
  BlockIoMedia* Media;
  Status (*Reset)(BlockIo* self, Boolean extended_verification);
  Status (*ReadBlocks)(BlockIo* self, uint32_t media_id, uint64_t first_block, Uintn size,
                       void* buffer);
  Status (*WriteBlocks)(BlockIo* self, uint32_t media_id, uint64_t first_block, Uintn size,
                        const void* buffer);
  Status (*FlushBlocks)(BlockIo* self);
};
static_assert(LiesAt(offsetof(BlockIo, Media), 8) && LiesAt(offsetof(BlockIo, FlushBlocks), 24));

constexpr uint64_t kBlockIoRevision = 0x10000;

constexpr Guid kBlockIoGuid{
    0x964E5B21, 0x6459, 0x11D2, {0x8E, 0x39, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};

}  // namespace efi
