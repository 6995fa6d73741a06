#pragma once

#include "core/resizer/request.h"

// The jobs that callers ask for, each a request with fixed operations.
namespace resizer {

// These return the failure and raise nothing.

Common::Error ExecuteResizeRequest(Request request);
// Works on the drive itself, which then holds what was found out, or the error. After "Operation
// canceled." it's as it was.
Common::Error ExecuteResizeRequestForDrive(uint32_t operations, Drive& drive);

enum class Analysis { kNone, kFiles, kForCopy };
Common::Error DescribeDrive(Drive& drive, Analysis analysis);
// Describes the drive from a snapshot that `disk` makes.
Common::Error DescribeSnapshot(Drive& drive, Fdisk::SnapshotVolume& disk);
Common::Error PlanFileSystem(const TargetFormat& target, Drive& destination);
Common::Error FormatDrive(const TargetFormat& target, Drive& destination);
// Plans from what the source's description says.
Common::Error PlanCopy(const TargetFormat& target, Drive& source, Drive& destination);
// `modified` tells whether a failure left the destination half changed.
Common::Error CopyFileSystem(const TargetFormat& target, Drive& source, Drive& destination,
                             uint8_t& modified);
Common::Error SetVolumeLabel(const LabelParameters& label, Drive& drive, uint8_t& modified);
// Copies the files that pass the filter.
Common::Error CopyWithFilter(Drive& destination, const Drive& source, const TargetFormat& target,
                             FileFilter* filter, uint32_t number);
Common::Error TraverseDirectoryTree(Drive& drive, FileFilter* filter, uint32_t number);

// These raise the failure. Exhausted memory needs a ResizerAllocationGuard of the caller.

void TraverseFiltered(Drive& source, Bitmap& filter_bitmap, FileFilter* filter, uint32_t number);
void ApplyTargetFiltered(const TargetFormat& target, Drive& source, Bitmap& filter_bitmap);
void AnalyzeFiltered(Drive& drive, Bitmap& filter_bitmap);
void CopyFiltered(const TargetFormat& target, Drive& source, Drive& destination,
                  Bitmap& filter_bitmap, uint32_t progress_start, uint32_t progress_end);

// All that a filter asks for at once. What a caller doesn't need he leaves alone.
struct GatheredBitmaps {
  NumberArray numbers;
  Bitmap bitmap;
  std::array<Bitmap, 3> incremental_hash;
  std::array<Bitmap, 2> file_system_bitmaps;
  Bitmap filter_bitmap;
};
// Gathers them for the drive, which lies on `disk` for the call.
void GatherBitmaps(Drive& drive, Fdisk::SimpleDisk& disk, FileFilter* filter, uint32_t number,
                   GatheredBitmaps& results, uint8_t flag = 0, uint32_t request_value = 0);
void AnalyzeAndGatherBitmaps(Drive& drive, Fdisk::SimpleDisk& disk, NumberArray& numbers,
                             Bitmap& bitmap, uint8_t flag);

}  // namespace resizer
