#include "core/resizer/snapshot_emulation.h"

#include "core/resizer/errors.h"

namespace resizer {
namespace {

constexpr Common::SourceFile kHere{"core/resizer/generic/snapshot_emulation"};

Fdisk::SimpleDisk& DiskOf(const Drive& drive) {
  if (!drive.disk) {
    throw Common::Error(kHere.At(), kInternalError.code, "Internal error: drive not specified");
  }
  if (drive.sectors == 0) throw InvalidPartitionSize(kHere.At());
  return *drive.disk;
}

}  // namespace

SnapshotEmulation::SnapshotEmulation(Fdisk::SimpleDisk& disk,
                                     const Fdisk::ChangeBlockTracker* tracker)
    : disk_(disk), tracker_(tracker), offset_(0), geometry_(disk.GetGeometry()) {
  SetSize(disk.GetBlockSize(), disk.GetLastBlock());
}

SnapshotEmulation::SnapshotEmulation(const Drive& drive)
    : disk_(DiskOf(drive)),
      tracker_(nullptr),
      offset_(drive.start),
      geometry_(disk_.GetGeometry()) {
  SetSize(disk_.GetBlockSize(), drive.sectors - 1);
}

Common::Error SnapshotEmulation::IoOp(uint32_t operation, uint64_t first_block, void* buffer,
                                      uint64_t block_count, uint32_t) {
  if (operation != Fdisk::kRead) {
    return Common::Error(kHere.At(), kInternalError.code, "Internal error: only read is supported");
  }
  if (!buffer) return Common::NoError;
  return disk_.IoOp(Fdisk::kRead, first_block + offset_, buffer, block_count);
}

Common::Error SnapshotEmulation::CreateSnapshot(uint32_t, uint32_t, uint64_t, uint32_t) {
  return Common::NoError;
}

Common::Error SnapshotEmulation::GetOpenFileList(uint32_t* count, const char16_t* const** names) {
  *count = 0;
  *names = nullptr;
  return Common::NoError;
}

uint32_t SnapshotEmulation::ChangedBlockQuery() const {
  return tracker_ ? tracker_->ChangedBlockQuery() : 0;
}

Common::Error SnapshotEmulation::GetChangedSectors(uint32_t from, uint32_t to,
                                                   uint32_t argument) const {
  return tracker_ ? tracker_->GetChangedSectors(from, to, argument)
                  : SnapshotVolume::GetChangedSectors(from, to, argument);
}

}  // namespace resizer
