#include "core/resizer/requests.h"

#include "core/resizer/errors.h"
#include "core/resizer/snapshot_emulation.h"

namespace resizer {
namespace {

constexpr Common::SourceFile kHere{"core/resizer/generic/iface"};

constexpr uint32_t kWholeRange = 1000;
constexpr uint32_t kCopyOperations =
    kPlanDestination | kCopy | kDetectSource | kAnalyzeForCopy;  // 0x28C

// Runs what raises its failures, and returns them.
template <class Job>
Common::Error Run(Job&& job) {
  const ResizerAllocationGuard guard;
  try {
    job();
    return Common::NoError;
  } catch (const Common::Error& error) {
    return error;
  } catch (...) {
    return Common::Error(kHere.At("ExecuteResizeRequest"), kInternalError.code,
                         "Internal error: unknown error");
  }
}

Common::Error NoFileFilter(const char* function) {
  return Common::Error(kHere.At(function), kInternalError.code,
                       "Internal error: file filter not specified");
}

}  // namespace

Common::Error ExecuteResizeRequest(Request request) {
  request.progress_end = kWholeRange;
  return Run([&] { Execute(request); });
}

Common::Error ExecuteResizeRequestForDrive(uint32_t operations, Drive& drive) {
  Drive result{.disk = drive.disk,
               .sector_size = drive.disk ? drive.disk->GetBlockSize() : 0,
               .start = drive.start,
               .sectors = drive.sectors,
               .cancel_flag = drive.cancel_flag,
               .file_system_sectors = drive.sectors,
               .file_system_sectors_copy = drive.sectors,
               .sectors_per_block = 1};
  const Common::Error error =
      ExecuteResizeRequest({.operations = operations, .source = &drive, .destination = &result});
  if (error.Code() == kCanceled.code) return error;
  if (error.Code() != 0) result.error = error;
  drive = result;
  return error;
}

Common::Error DescribeDrive(Drive& drive, Analysis analysis) {
  uint32_t operations = kDescribeSource | kDetectSource;
  if (analysis == Analysis::kFiles) operations |= kAnalyze;
  if (analysis == Analysis::kForCopy) operations |= kAnalyzeForCopy;
  return ExecuteResizeRequestForDrive(operations, drive);
}

Common::Error DescribeSnapshot(Drive& drive, Fdisk::SnapshotVolume& disk) {
  const SetDrive on_snapshot(drive, &disk);
  return ExecuteResizeRequestForDrive(
      kDescribeSource | kDetectSource | kAnalyzeForCopy | kFromSnapshot, drive);
}

Common::Error PlanFileSystem(const TargetFormat& target, Drive& destination) {
  return ExecuteResizeRequest(
      {.operations = kPlanDestination, .target = &target, .destination = &destination});
}

Common::Error FormatDrive(const TargetFormat& target, Drive& destination) {
  return ExecuteResizeRequest(
      {.operations = kPlanDestination | kFormat, .target = &target, .destination = &destination});
}

Common::Error PlanCopy(const TargetFormat& target, Drive& source, Drive& destination) {
  return ExecuteResizeRequest({.operations = kPlanDestination | kLoadSource,
                               .target = &target,
                               .source = &source,
                               .destination = &destination});
}

Common::Error CopyFileSystem(const TargetFormat& target, Drive& source, Drive& destination,
                             uint8_t& modified) {
  modified = 0;
  return ExecuteResizeRequest({.operations = kCopyOperations,
                               .target = &target,
                               .source = &source,
                               .destination = &destination,
                               .modified = &modified});
}

Common::Error SetVolumeLabel(const LabelParameters& label, Drive& drive, uint8_t& modified) {
  return Run([&] {
    Request request{.operations = kSetLabel | kDetectSource,
                    .label = &label,
                    .source = &drive,
                    .destination = &drive,
                    .modified = &modified};
    modified = 0;
    try {
      Execute(request);
    } catch (const ResizeRequired&) {
      // There is no room for the label until the file system is written anew.
      const TargetFormat target{.label = label};
      request.operations = kCopyOperations;
      request.target = &target;
      modified = 0;
      Execute(request);
    }
  });
}

Common::Error CopyWithFilter(Drive& destination, const Drive& source, const TargetFormat& target,
                             FileFilter* filter, uint32_t number) {
  if (!filter) return NoFileFilter("CopyWithFilter");
  return Run([&] {
    Drive copy = source;
    SnapshotEmulation snapshot(source);
    auto results = std::make_unique<GatheredBitmaps>();
    GatherBitmaps(copy, snapshot, filter, number, *results);
    Bitmap filter_bitmap = std::move(results->filter_bitmap);
    results.reset();  // the copy needs the memory
    CopyFiltered(target, copy, destination, filter_bitmap, 0, kWholeRange);
  });
}

Common::Error TraverseDirectoryTree(Drive& drive, FileFilter* filter, uint32_t number) {
  if (!filter) return NoFileFilter("TraverseDirectoryTree");
  const Common::Error error = Run([&] {
    SnapshotEmulation snapshot(drive);
    const auto results = std::make_unique<GatheredBitmaps>();
    GatherBitmaps(drive, snapshot, filter, number, *results);
  });
  return error.Code() != 0 ? error : drive.error;
}

void TraverseFiltered(Drive& source, Bitmap& filter_bitmap, FileFilter* filter, uint32_t number) {
  Execute({.operations = kUseFilterBitmap | kDetectSource,
           .source = &source,
           .file_filter = filter,
           .filter_bitmap = &filter_bitmap,
           .traversal_number = number});
}

void ApplyTargetFiltered(const TargetFormat& target, Drive& source, Bitmap& filter_bitmap) {
  Execute({.operations = kUseFilterBitmap | kApplyTarget | kDetectSource,
           .target = &target,
           .source = &source,
           .filter_bitmap = &filter_bitmap});
}

void AnalyzeFiltered(Drive& drive, Bitmap& filter_bitmap) {
  Execute({.operations =
               kDescribeSource | kUseFilterBitmap | kAnalyzeForCopy | kDetectSource | kAnalyzeAll,
           .source = &drive,
           .destination = &drive,
           .filter_bitmap = &filter_bitmap});
}

void CopyFiltered(const TargetFormat& target, Drive& source, Drive& destination,
                  Bitmap& filter_bitmap, uint32_t progress_start, uint32_t progress_end) {
  Execute({.operations = kCopyOperations | kUseFilterBitmap | kAnalyzeAll,
           .target = &target,
           .source = &source,
           .destination = &destination,
           .filter_bitmap = &filter_bitmap,
           .progress_start = progress_start,
           .progress_end = progress_end});
}

void GatherBitmaps(Drive& drive, Fdisk::SimpleDisk& disk, FileFilter* filter, uint32_t number,
                   GatheredBitmaps& results, uint8_t flag, uint32_t request_value) {
  const SetDrive on_disk(drive, &disk);
  Execute(
      {.operations = kDescribeSource | kGetFilterBitmaps | kGetBitmaps | kDetectSource,
       .source = &drive,
       .destination = &drive,
       .numbers = &results.numbers,
       .bitmap = &results.bitmap,
       .incremental_hash = {&results.incremental_hash[0], &results.incremental_hash[1],
                            &results.incremental_hash[2]},
       .file_system_bitmaps = {&results.file_system_bitmaps[0], &results.file_system_bitmaps[1]},
       .file_filter = filter,
       .filter_bitmap = &results.filter_bitmap,
       .flag = flag,
       .traversal_number = number,
       .request_value = request_value});
}

void AnalyzeAndGatherBitmaps(Drive& drive, Fdisk::SimpleDisk& disk, NumberArray& numbers,
                             Bitmap& bitmap, uint8_t flag) {
  const SetDrive on_disk(drive, &disk);
  Execute({.operations = kDescribeSource | kGetBitmaps | kFromSnapshot | kDetectSource | kAnalyze,
           .source = &drive,
           .destination = &drive,
           .numbers = &numbers,
           .bitmap = &bitmap,
           .flag = flag});
}

}  // namespace resizer
