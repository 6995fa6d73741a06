#pragma once

#include "core/file/filesys/hfsplus/format.h"

namespace hfsplus {

class HFSPlusDriver;

// The volume header in memory. On the disk it lies at the volume's start, and again at its end.
class HFSPlusVolumeHeader {
 public:
  // Reads the header, or its copy at the end, and checks that it describes a usable volume.
  HFSPlusVolumeHeader(HFSPlusDriver& driver, bool is_alternate);

  const VolumeHeader& operator*() const { return header_; }
  const VolumeHeader* operator->() const { return &header_; }

  // Returns the header for a change that follows at once. This reaches the disk with the next
  // flush.
  VolumeHeader& Change() {
    changed_ = true;
    return header_;
  }
  bool IsChanged() const { return changed_; }
  void SetWritten() { changed_ = false; }

  // Returns the fork of a special file, which only the header describes.
  const HFSPlusForkData& Fork(uint32_t file_id) const;
  HFSPlusForkData& ChangeFork(uint32_t file_id) {
    changed_ = true;
    return const_cast<HFSPlusForkData&>(Fork(file_id));
  }

  // These tell whether this can be an HFS+ volume at all, and whether the driver can read more of
  // it.
  static bool IsSignatureInvalid(const VolumeHeader& header);
  static bool IsBlockSizeInvalid(const VolumeHeader& header, uint32_t disk_block_size);

 private:
  VolumeHeader header_{};
  bool changed_ = false;
};

}  // namespace hfsplus
