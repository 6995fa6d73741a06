#pragma once

#include "core/resizer/processor.h"

namespace resizer {

// What a request is to do. Each step needs what its comment names.
enum Operations : uint32_t {
  kAnalyze = 0x1,           // the source; with kDetectSource
  kAnalyzeAll = 0x2,        // goes to the analysis as it is
  kDetectSource = 0x4,      // finds the source's file system
  kAnalyzeForCopy = 0x8,    // as kAnalyze; the destination's information then counts as valid
  kFromSnapshot = 0x10,     // the analysis, or kGetBitmaps
  kLoadSource = 0x20,       // takes what the source's description says instead of kDetectSource
  kSetLabel = 0x40,         // label
  kPlanDestination = 0x80,  // target, destination
  kFormat = 0x100,          // with kPlanDestination
  kCopy = 0x200,            // with kPlanDestination, a source
  kApplyTarget = 0x400,     // target
  kGetBitmaps = 0x800,      // bitmap and numbers; hands on the flag before
  kGetFilterBitmaps =
      0x1000,  // hashes, bitmaps and the filter; the destination gets the information
  kUseFilterBitmap = 0x2000,  // filter_bitmap
  kGetOverlay = 0x4000,       // overlay
  kDescribeSource = 0x8000,   // destination
};

// A job for one partition: what to do, with what, and where its results go. Only what its
// operations use needs to be there.
struct Request {
  uint32_t operations = 0;
  const TargetFormat* target = nullptr;
  const LabelParameters* label = nullptr;
  Drive* source = nullptr;
  Drive* destination = nullptr;  // may be the source
  uint8_t* modified = nullptr;   // becomes 1 when a failure left the partition half changed
  NumberArray* numbers = nullptr;
  Bitmap* bitmap = nullptr;
  std::array<Bitmap*, 3> incremental_hash{};
  std::array<Bitmap*, 2> file_system_bitmaps{};
  FileFilter* file_filter = nullptr;  // with one, the source's directories are walked
  Bitmap* filter_bitmap = nullptr;
  uint8_t flag = 0;
  uint32_t traversal_number = 0;  // goes to the walk as text
  uint32_t request_value = 0;
  std::unique_ptr<Fdisk::SimpleDisk>* overlay = nullptr;
  uint32_t progress_start = 0;  // the destination's thousandths
  uint32_t progress_end = 0;
};

// Runs the request with the processors that its file systems need; they live for the call only.
// Failures are thrown. Exhausted memory needs a ResizerAllocationGuard of the caller.
void Execute(const Request& request);

// These make the processors, by type. None is built in, so each job that needs one ends in "Invalid
// format.".
using ProcessorFactory = std::unique_ptr<FSProcessor> (*)();
extern ProcessorFactory processor_factories[kTypeCount];

}  // namespace resizer
