#pragma once

#include "core/fdisk/snapshot_volume.h"
#include "core/resizer/drive.h"

namespace resizer {

// Stands in for a snapshot where none can be made: reads from the live disk, and refuses to write.
// Disk and tracker stay the caller's.
class SnapshotEmulation : public Fdisk::SnapshotVolume {
 public:
  // Stands for the whole disk. Without a tracker nothing is known of changes.
  explicit SnapshotEmulation(Fdisk::SimpleDisk& disk,
                             const Fdisk::ChangeBlockTracker* tracker = nullptr);
  // Stands for the drive's partition, as a disk of its own.
  explicit SnapshotEmulation(const Drive& drive);

  const Fdisk::DiskGeometry& GetGeometry() const override { return geometry_; }
  Common::Error IoOp(uint32_t operation, uint64_t first_block, void* buffer, uint64_t block_count,
                     uint32_t extra) override;
  Common::Error CreateSnapshot(uint32_t, uint32_t, uint64_t, uint32_t) override;
  Common::Error GetOpenFileList(uint32_t* count, const char16_t* const** names) override;
  uint32_t ChangedBlockQuery() const override;
  Common::Error GetChangedSectors(uint32_t from, uint32_t to, uint32_t argument) const override;

 private:
  Fdisk::SimpleDisk& disk_;
  const Fdisk::ChangeBlockTracker* const tracker_;
  const uint64_t offset_;
  const Fdisk::DiskGeometry geometry_;
};

}  // namespace resizer
