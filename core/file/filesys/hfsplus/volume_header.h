#pragma once

#include "core/file/filesys/hfsplus/format.h"

namespace hfsplus {

class HFSPlusDriver;

// The volume header, which lies at the volume's start and again at its end, as it stands in memory.
class HFSPlusVolumeHeader {
 public:
  // Reads the header, or its copy at the end, and checks that it describes a usable volume.
  HFSPlusVolumeHeader(HFSPlusDriver& driver, bool is_alternate);

  const VolumeHeader& operator*() const { return header_; }
  const VolumeHeader* operator->() const { return &header_; }

  // The fork of one of the special files, which only the header describes.
  const HFSPlusForkData& Fork(uint32_t file_id) const;

  // What counts as an HFS+ volume at all, and what the driver must know before it can read more.
  static bool IsSignatureInvalid(const VolumeHeader& header);
  static bool IsBlockSizeInvalid(const VolumeHeader& header, uint32_t disk_block_size);

 private:
  VolumeHeader header_{};
};

}  // namespace hfsplus
