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

  // For a change that follows at once. It reaches the disk with the next flush.
  VolumeHeader& Change() {
    changed_ = true;
    return header_;
  }
  bool IsChanged() const { return changed_; }
  void SetWritten() { changed_ = false; }

  // The fork of one of the special files, which only the header describes.
  const HFSPlusForkData& Fork(uint32_t file_id) const;
  HFSPlusForkData& ChangeFork(uint32_t file_id) {
    changed_ = true;
    return const_cast<HFSPlusForkData&>(Fork(file_id));
  }

  // What counts as an HFS+ volume at all, and what the driver must know before it can read more.
  static bool IsSignatureInvalid(const VolumeHeader& header);
  static bool IsBlockSizeInvalid(const VolumeHeader& header, uint32_t disk_block_size);

 private:
  VolumeHeader header_{};
  bool changed_ = false;
};

}  // namespace hfsplus
