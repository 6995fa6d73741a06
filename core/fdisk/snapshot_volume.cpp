#include "core/fdisk/snapshot_volume.h"

namespace Fdisk {
namespace {

constexpr Common::SourceFile kHere{0x872A1035BA9A738F, "core/fdisk/ver2/snapshot_volume"};

}  // namespace

uint64_t SnapshotVolume::Prefetch(uint64_t, uint64_t) {
  return 0;
}

Common::Error SnapshotVolume::SetSnapshotHandle() {
  return Common::Error(kHere.Stored(30), 0x102002, u"Snapshot handle setting is not supported.");
}

Common::Error SnapshotVolume::SetVssParams() {
  return Common::Error(kHere.Stored(40), 0x10200B,
                       u"Setting VSS snapshot parameters is not supported.");
}

Common::Error SnapshotVolume::GetInternalPath() const {
  return Common::Error(kHere.Stored(45), 0x10200E,
                       u"Getting a snapshot internal path is not supported.");
}

Common::Error SnapshotVolume::CollectExt2Bitmap() {
  return Common::Error(kHere.Stored(55), 0x10200A,
                       u"Snapshot optimization for Ext2/Ext3 is not supported.");
}

uint32_t SnapshotVolume::ChangedBlockQuery() const {
  return 0;
}

Common::Error SnapshotVolume::GetChangedSectors(uint32_t, uint32_t, uint32_t) const {
  return Common::Error(kHere.Stored(60), 0x10200C,
                       u"Changed Block Tracking (CBT) is not supported.");
}

Common::Error SnapshotVolume::GetVolumeList() const {
  return Common::Error(kHere.Stored(71), 0x102010,
                       u"Getting the list of volumes is not supported.");
}

}  // namespace Fdisk
