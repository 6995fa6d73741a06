#pragma once

#include "core/fdisk/disk.h"

namespace Fdisk {

// Tells which blocks of a disk have changed since a time that it knows.
class ChangeBlockTracker {
 public:
  virtual ~ChangeBlockTracker() = default;
  virtual uint32_t ChangedBlockQuery() const = 0;
  virtual Common::Error GetChangedSectors(uint32_t from, uint32_t to, uint32_t argument) const = 0;
};

// A disk that stands for a snapshot of a volume. What a kind of snapshot can't do, it refuses by
// returning an error; arguments that receive something stay as they were then.
class SnapshotVolume : public SimpleDisk, public ChangeBlockTracker {
 public:
  // Makes a snapshot of what lies behind the first sectors of a volume, in its file system's
  // blocks.
  virtual Common::Error CreateSnapshot(uint32_t first_sectors, uint32_t sectors_per_block,
                                       uint64_t block_count, uint32_t argument) = 0;
  // Writes the names of the files that were open when the snapshot was made.
  virtual Common::Error GetOpenFileList(uint32_t* count, const char16_t* const** names) = 0;

  // Brings the blocks into the disk's memory, since they will be read soon. Returns how many it
  // takes; 0 when the disk doesn't read ahead.
  virtual uint64_t Prefetch(uint64_t first_block, uint64_t count);
  // Gives way to the disk below, because the volume is about to change.
  virtual Common::Error SetSnapshotHandle();
  virtual Common::Error SetVssParams();
  virtual Common::Error GetInternalPath() const;
  virtual Common::Error CollectExt2Bitmap();
  virtual Common::Error GetVolumeList() const;

  uint32_t ChangedBlockQuery() const override;
  Common::Error GetChangedSectors(uint32_t from, uint32_t to, uint32_t argument) const override;
};

}  // namespace Fdisk
