/*
 * Answers the firmware's block protocol from a string in memory. The constructor fills the
 * protocol's table with functions that turn self back into the disk, and reads and writes pass
 * through the same check before a byte is copied. The functions look at media on each call, so a
 * test can change its fields while the disk is in use.
 */
#include "tests/simulated/block_io.h"

#include <cstring>

namespace Simulated {

BlockIoDisk::BlockIoDisk(std::string contents, uint32_t block_size)
    : efi::BlockIo{}, bytes(std::move(contents)) {
  media.MediaId = 1;
  media.MediaPresent = 1;
  media.BlockSize = block_size;
  media.LastBlock = bytes.size() / block_size - 1;
  Revision = efi::kBlockIoRevision;
  Media = &media;
  ReadBlocks = [](efi::BlockIo* self, uint32_t media_id, uint64_t first_block, efi::Uintn size,
                  void* buffer) {
    auto& disk = *static_cast<BlockIoDisk*>(self);
    const efi::Status status = disk.Check(media_id, first_block, size, buffer);
    if (status) return status;
    std::memcpy(buffer, disk.bytes.data() + first_block * disk.media.BlockSize, size);
    return efi::kSuccess;
  };
  WriteBlocks = [](efi::BlockIo* self, uint32_t media_id, uint64_t first_block, efi::Uintn size,
                   const void* buffer) {
    auto& disk = *static_cast<BlockIoDisk*>(self);
    const efi::Status status = disk.Check(media_id, first_block, size, buffer);
    if (status) return status;
    if (disk.media.ReadOnly) return efi::kWriteProtected;
    std::memcpy(disk.bytes.data() + first_block * disk.media.BlockSize, buffer, size);
    return efi::kSuccess;
  };
  FlushBlocks = [](efi::BlockIo*) { return efi::kSuccess; };
}

efi::Status BlockIoDisk::Check(uint32_t media_id, uint64_t first_block, efi::Uintn size,
                               const void* buffer) const {
  if (!media.MediaPresent) return efi::kNoMedia;
  if (media_id != media.MediaId) return efi::kMediaChanged;
  if (size % media.BlockSize != 0) return efi::kBadBufferSize;
  // The first comparison keeps the subtraction in the second from wrapping. With last block 3, a
  // request at block 3 has 3 + 1 - 3 = 1 block left, so two are refused.
  if (first_block > media.LastBlock || size / media.BlockSize > media.LastBlock + 1 - first_block) {
    return efi::kInvalidParameter;
  }
  if (media.IoAlign > 1 && uintptr_t(buffer) % media.IoAlign != 0) return efi::kInvalidParameter;
  return efi::kSuccess;
}

}  // namespace Simulated
