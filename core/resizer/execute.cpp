/*
 * Carries out one request: it gets a processor for the source file system, puts it through the
 * steps whose bits are set, and may plan, format or fill a destination. Execute runs the steps in
 * a fixed order, and the source processor it holds is the state they share. DetectSource works out
 * that processor from the disk, LoadSource from a stored description. Processors come from the
 * table of factories, so a type's entry must be filled before a request needs it. Arguments are
 * checked when a step reaches them, so earlier steps may have taken effect before a missing one is
 * raised.
 */
#include <cstdio>

#include "core/common/text.h"
#include "core/resizer/errors.h"
#include "core/resizer/request.h"

namespace resizer {

// Indexed by type number. A null entry means the type can't be processed, and detection passes
// over it.
ProcessorFactory processor_factories[kTypeCount] = {};

namespace {

constexpr Common::SourceFile kHere{"core/resizer/generic/iface"};

using ProcessorPtr = std::unique_ptr<FSProcessor>;

constexpr char kNoSource[] = "Internal error: source drive not specified";
// Also the text for an absent target, label, overlay, bitmap or number array.
constexpr char kNoDestination[] = "Internal error: destination drive not specified";
constexpr char kNoFilter[] = "Internal error: file filter not specified";

// Checks that a caller gave what the operations need that he asks for.
template <class Value>
Value& Need(Value* value, const char* message, const char* function = __builtin_FUNCTION()) {
  // The default argument is evaluated where Need is called, so the error names the calling
  // function and not Need.
  if (!value) throw Common::Error(kHere.At(function), kInternalError.code, message);
  return *value;
}

ProcessorPtr DoCreateFSProcessor(uint32_t type) {
  // The range check must come first, since the type is the index. Both cases raise what a
  // processor raises for a foreign format, so detection just goes on to the next type.
  if (type >= kTypeCount || !processor_factories[type]) throw InvalidFileSystem(kHere.At());
  return processor_factories[type]();
}

ProcessorPtr InitSourceFSProcessor(const Drive& drive, uint32_t type) {
  // This isn't an InvalidFileSystem, so it ends a detection instead of moving it to the next type.
  if (drive.sectors == 0) throw InvalidPartitionSize(kHere.At());
  ProcessorPtr processor = DoCreateFSProcessor(type);
  // ReadSuperblock needs the placement: without a disk, Read refuses.
  processor->SetPlacement(drive.disk, drive.sector_size, drive.start, drive.sectors,
                          drive.cancel_flag, drive.placement_extra);
  try {
    processor->ReadSuperblock();
  } catch (ErrorInSuperblock& error) {
    // The processor dies as the error leaves, so its type is noted in the error. Caught by
    // reference and raised again with a bare throw, the same object carries it to DetectSource.
    error.file_system_type = processor->GetFSType();
    throw;
  }
  return processor;
}

// Answers the types of the mask that have a processor, without `type` itself.
uint32_t OtherCandidates(uint32_t mask, uint32_t type) {
  // The remainder keeps the shift defined for a type of 32 or more.
  mask &= ~(1u << type % 32);
  for (uint32_t i = 1; i < kTypeCount; ++i) {
    if (!processor_factories[i]) mask &= ~(1u << i);
  }
  // Drops bits beyond the table, which the loop didn't look at, and type 0, which is a fallback
  // and not a candidate. The shift needs kTypeCount below 32.
  return mask & ((1u << kTypeCount) - 1) & ~1u;
}

// Tries the drive's own type first, then the others that may be tried.
ProcessorPtr DetectSourceFSProcessor(const Drive& drive) {
  const uint32_t candidates = OtherCandidates(drive.type_mask, drive.type);
  // With nothing else to try, the error of the drive's own type reaches the caller as it is.
  if (candidates == 0) return InitSourceFSProcessor(drive, drive.type);
  // Just InvalidFileSystem means "try another type". A read error, a cancellation or a damaged
  // superblock ends the search.
  const auto try_type = [&](uint32_t type) -> ProcessorPtr {
    try {
      return InitSourceFSProcessor(drive, type);
    } catch (const InvalidFileSystem&) {
      return nullptr;
    }
  };
  // With type 15 and candidates 14 and 16, the order is 15, 14, 16. The drive's own type is tried
  // even when the mask lacks it.
  ProcessorPtr processor = drive.type ? try_type(drive.type) : nullptr;
  for (uint32_t type = 1; !processor && type < kTypeCount; ++type) {
    if (candidates >> type & 1) processor = try_type(type);
  }
  if (processor) return processor;
  // An unnamed type that nobody recognized falls back to processor 0, while a named one is refused
  // below.
  if (drive.type == 0) return InitSourceFSProcessor(drive, 0);
  throw InvalidFileSystem(kHere.At());
}

// Answers how many sectors a snapshot of the volume may leave out.
uint32_t SectorsBeforeData(const Drive& drive) {
  // With 4 leading sectors, 2 tables of 200 and a root directory of 32, FAT16 gives 4 + 400 + 32 =
  // 436, FAT32 404 and exFAT 4. Other types give 0, so nothing is left out.
  constexpr uint32_t kFat16 = 14, kFat32 = 15, kExFat = 16;
  uint32_t sectors = 0;
  if (drive.type == kFat16 || drive.type == kFat32 || drive.type == kExFat) {
    sectors = drive.leading_sectors;
  }
  if (drive.type == kFat16 || drive.type == kFat32) {
    sectors += drive.table_count * drive.sectors_per_table;
  }
  return drive.type == kFat16 ? sectors + drive.root_directory_sectors : sectors;
}

// The description is the request's destination, which DetectSource fills beforehand if
// kDescribeSource is set. A disk that isn't a snapshot volume fails with the same code as a
// snapshot that can't be made.
void CreateSnapshot(const Drive& source, const Drive& description) {
  auto* volume = dynamic_cast<Fdisk::SnapshotVolume*>(source.disk);
  const Common::Error error =
      volume ? volume->CreateSnapshot(SectorsBeforeData(description), description.sectors_per_block,
                                      description.block_count, 0)
             : Common::NoError;
  if (!volume || error.Code() != 0) {
    throw Common::Error(kHere.At("DetectOrLoadSourceFS"), kSnapshotFailed, error);
  }
}

ProcessorPtr DetectSource(const Request& request) {
  const uint32_t operations = request.operations;
  Drive& source = *request.source;
  ProcessorPtr processor;
  // For a target of type 0 the contents don't matter, so nothing is detected. The source's
  // description must then pass the checks of LoadInformation.
  if (operations & (kPlanDestination | kApplyTarget) &&
      Need(request.target, kNoDestination).type == 0) {
    processor = InitSourceFSProcessor(source, 0);
    processor->LoadInformation(source);
  } else {
    try {
      processor = DetectSourceFSProcessor(source);
    } catch (const ErrorInSuperblock& error) {
      // The caller learns the type although the detection fails. The other fields of the
      // destination stay as they were.
      if (operations & kDescribeSource) {
        Need(request.destination, kNoDestination).type = error.file_system_type;
      }
      throw;
    }
  }
  // A missing bitmap is an error, while an empty one is just not handed on. This must precede
  // Analyze, which counts by the filter.
  if (operations & kUseFilterBitmap && Need(request.filter_bitmap, kNoFilter).Size()) {
    processor->SetFileFilterBitmap(*request.filter_bitmap);
  }
  // An earlier description counts only if the type found now is the one it was made for. This is
  // settled before the destination, perhaps the same object, is overwritten.
  const bool is_known = source.information_valid && source.type == processor->GetFSType();
  // The source may be its own destination, whose description is emptied before it's written.
  const Drive known = is_known ? source : Drive{};
  if (operations & kDescribeSource) {
    Drive& destination = Need(request.destination, kNoDestination);
    if (!is_known) {
      processor->SaveInformation(destination);
    } else if (&destination != &source) {
      destination = source;
    }
  }
  if (operations & kGetBitmaps) processor->SetFlag(request.flag);
  if (operations & kAnalyzeForCopy && operations & kFromSnapshot) {
    CreateSnapshot(source, Need(request.destination, kNoDestination));
  }
  if (operations & (kAnalyze | kAnalyzeForCopy)) {
    // With kAnalyzeForCopy alone the mode is 0.
    processor->Analyze(operations & (kAnalyze | kAnalyzeAll), is_known ? &known : nullptr);
    if (operations & kDescribeSource) {
      // Saved again to take in what the analysis found. SaveInformation replaces the whole
      // description, so the flag can only be set after it.
      processor->SaveInformation(*request.destination);
      if (operations & kAnalyzeForCopy) request.destination->information_valid = 1;
    }
  }
  return processor;
}

// Sets no placement, so the processor has no disk, and a Read or Write through it is refused. A
// stored error of the source matters only if the target has a type.
ProcessorPtr LoadSource(const Request& request) {
  const Drive& source = Need(request.source, kNoSource);
  const bool is_typed = Need(request.target, kNoDestination).type != 0;
  if (is_typed && source.error.Code() != 0) {
    throw ResizeImpossible(kHere.At("DetectOrLoadSourceFS"));
  }
  ProcessorPtr processor = DoCreateFSProcessor(is_typed ? source.type : 0);
  processor->LoadInformation(source);
  return processor;
}

// Notes a failure after the first write: it leaves the partition neither old nor new, which the
// caller must know.
template <class Change>
void ChangeInPlace(const FSProcessor& changed, uint8_t* modified, Change&& change) {
  try {
    change();
  } catch (...) {
    // Failed writes count too, since they may have changed sectors. With none tried the flag is
    // left alone, and it's never cleared here.
    if (modified && changed.SectorsWritten()) *modified = 1;
    throw;
  }
}

// The ends are exclusive: 50 sectors from 100 don't overlap a file system at 150, as 150 < 150
// fails, but do overlap one at 149.
bool Overlap(const FSProcessor& a, const FSProcessor& b) {
  return a.Disk() == b.Disk() && a.Start() < b.Start() + b.FileSystemSectors() &&
         b.Start() < a.Start() + a.FileSystemSectors();
}

void MakeDestination(const Request& request, FSProcessor* source) {
  const uint32_t operations = request.operations;
  const TargetFormat& target = Need(request.target, kNoDestination);
  Drive& drive = Need(request.destination, kNoDestination);
  if (operations & kCopy) Need(source, kNoSource);
  // The source may be the same description, which is emptied before it's written.
  const uint8_t source_valid =
      operations & kLoadSource ? Need(request.source, kNoSource).information_valid : 1;
  const ProcessorPtr destination = DoCreateFSProcessor(target.type);
  if (operations & (kFormat | kCopy)) {
    Need(drive.disk, kNoDestination, "Execute");
    // A copy is canceled through the source's flag, formatting alone through the destination's.
    const Drive& canceled = operations & kCopy ? Need(request.source, kNoSource) : drive;
    destination->SetPlacement(drive.disk, drive.sector_size, drive.start, drive.sectors,
                              canceled.cancel_flag, 0);
    destination->GetProgress().SetReceiver(target.progress_receiver, target.progress_accumulator,
                                           request.progress_start, request.progress_end);
  } else {
    // Without a disk the destination is only planned, and a transfer would be refused.
    destination->SetPlacement(nullptr, drive.sector_size, 0, drive.sectors, nullptr, 0);
  }
  // The layout comes first, then formatting, then the copy. The source may be null unless there is
  // a copy.
  destination->PlanLayout(target, source);
  if (operations & kFormat) destination->Format();
  if (operations & kCopy) {
    // Stopping halfway would ruin the source as well. Both processors must ignore canceling, since
    // each checks its own flag after a transfer. Without `modified` the overlap isn't looked at.
    const bool in_place = request.modified && Overlap(*destination, *source);
    if (in_place) {
      destination->ForbidCanceling();
      source->ForbidCanceling();
    }
    ChangeInPlace(*destination, in_place ? request.modified : nullptr,
                  [&] { destination->CopyFrom(*source); });
  }
  destination->SaveInformation(drive);
  // Must follow SaveInformation, which resets the description.
  drive.information_valid = source_valid;
}

}  // namespace

void Execute(const Request& request) {
  const uint32_t operations = request.operations;
  if (operations & (kDetectSource | kApplyTarget)) {
    Need(Need(request.source, kNoSource).disk, kNoSource);
  }
  ProcessorPtr source;
  // If both bits are set, detection wins over loading.
  if (operations & kDetectSource) {
    source = DetectSource(request);
  } else if (operations & kLoadSource) {
    source = LoadSource(request);
  }
  // A missing source is raised only when a step needs it. The name is passed because the default
  // would name the lambda.
  const auto used = [&]() -> FSProcessor& { return Need(source.get(), kNoSource, "Execute"); };

  if (operations & kGetOverlay) {
    Need(request.overlay, kNoDestination) = used().GetOverlayDisk();
  }
  if (operations & kGetFilterBitmaps) used().SetRequestValue(request.request_value);
  if (request.file_filter) {
    // The largest number, 4294967295, takes ten digits and the terminator, so 16 is enough.
    char number[16];
    snprintf(number, sizeof(number), "%u", request.traversal_number);
    used().TraverseDirectoryTree(*request.file_filter, WidenBytes(number).c_str(),
                                 operations & kGetFilterBitmaps);
  }
  // These follow the walk, because the filter bitmap is its result.
  if (operations & kGetFilterBitmaps) {
    const auto& [first, second, third] = request.incremental_hash;
    used().GetIncrementalHash(first, second, third);
    used().GetFSBitmaps(request.file_system_bitmaps[0], request.file_system_bitmaps[1]);
    used().GetFilterBitmap(&Need(request.filter_bitmap, kNoFilter));
    used().SaveInformation(Need(request.destination, kNoDestination));
  }
  if (operations & kGetBitmaps) {
    Bitmap& bitmap = Need(request.bitmap, kNoDestination);
    if (operations & kFromSnapshot) {
      used().GetSnapshotBitmap(bitmap);
    } else {
      used().GetBitmap(bitmap);
    }
    used().GetNumberArray(Need(request.numbers, kNoDestination));
  }
  if (operations & kSetLabel) {
    const LabelParameters& label = Need(request.label, kNoDestination);
    Drive& destination = Need(request.destination, kNoDestination);
    // The check in used() runs before the lambda does, so `source` isn't null there.
    ChangeInPlace(used(), request.modified, [&] { source->SetVolumeLabel(label); });
    // Goes through a scratch description, so that just the information bytes of the destination
    // change.
    Drive description;
    source->SaveInformation(description);
    destination.information = description.information;
  }
  if (operations & kPlanDestination) MakeDestination(request, source.get());
  if (operations & kApplyTarget) used().ApplyTargetFormat(Need(request.target, kNoDestination));
}

}  // namespace resizer
