/*
 * Loads one copy of the volume header and refuses it unless it describes a volume that fits its
 * disk range. The constructor checks signature and block size first, then the total size, and then
 * the forks of the five special files against that size. Fork maps a file id to its field, both
 * for these checks and for later changes.
 */
#include "core/file/filesys/hfsplus/volume_header.h"

#include <bit>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/volume_header"};

// Whether the fork's extents lie in the volume and add up. Those behind the first eight lie in the
// extents overflow file, which can't have any itself.
bool IsForkDataValid(const HFSPlusForkData& fork, uint32_t file_id, uint32_t volume_blocks) {
  // The attributes and startup files may be empty; the other three must have data.
  if (fork.logical_size == 0) return file_id == kAttributesFileId || file_id == kStartupFileId;
  ExtentsArray extents;
  extents.Add(fork.extents, volume_blocks);
  if (extents.TotalBlocks() == fork.total_blocks) return true;
  // A shortfall is accepted if the eighth extent is in use: with 20 blocks counted and eight
  // extents of two, four more must come from the overflow file.
  return extents.TotalBlocks() < fork.total_blocks && file_id != kExtentsFileId &&
         fork.extents[kExtentsPerRecord - 1].block_count != 0;
}

}  // namespace

HFSPlusVolumeHeader::HFSPlusVolumeHeader(HFSPlusDriver& driver, bool is_alternate)
    : header_(driver.ReadVolumeHeader(is_alternate)) {
  Require(!IsSignatureInvalid(header_) && !IsBlockSizeInvalid(header_, driver.BlockSize()),
          kHere.At());
  // Multiplied in 64 bits. The volume may be smaller than its range, but not larger.
  Require(uint64_t(header_.total_blocks) * header_.block_size <=
              driver.VolumeSize() * driver.BlockSize(),
          kHere.At());
  for (const uint32_t id :
       {kAllocationFileId, kExtentsFileId, kCatalogFileId, kAttributesFileId, kStartupFileId}) {
    Require(IsForkDataValid(Fork(id), id, header_.total_blocks), kHere.At());
  }
}

const HFSPlusForkData& HFSPlusVolumeHeader::Fork(uint32_t file_id) const {
  switch (file_id) {
    case kAllocationFileId:
      return header_.allocation_file;
    case kExtentsFileId:
      return header_.extents_file;
    case kCatalogFileId:
      return header_.catalog_file;
    case kAttributesFileId:
      return header_.attributes_file;
    default:
      return header_.startup_file;
  }
}

bool HFSPlusVolumeHeader::IsSignatureInvalid(const VolumeHeader& header) {
  return !(header.signature == kSignature && header.version == 4) &&
         !(header.signature == kCaseSensitiveSignature && header.version == 5);
}

bool HFSPlusVolumeHeader::IsBlockSizeInvalid(const VolumeHeader& header, uint32_t disk_block_size) {
  // Zero has no bit set, so it is refused here as well.
  return !std::has_single_bit(header.block_size.value()) || header.block_size < disk_block_size;
}

}  // namespace hfsplus
