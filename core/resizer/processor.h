#pragma once

#include <memory>

#include "core/fdisk/snapshot_volume.h"
#include "core/resizer/bitmap.h"
#include "core/resizer/drive.h"
#include "core/resizer/number_array.h"
#include "core/resizer/progress.h"

namespace resizer {

class FileFilter;  // known to the processors that can filter files

struct LabelParameters {
  uint8_t flag = 0;
  std::array<uint8_t, 512> label{};
};

// What a file system is to become.
struct TargetFormat {
  uint32_t type = 0;  // 0: whatever it is, its contents don't matter
  LabelParameters label = {};
  ProgressReceiver* progress_receiver = nullptr;
  uint64_t* progress_accumulator = nullptr;
};

// The base of what the engine knows of one kind of file system: it plans, formats, copies and
// analyses a partition. Execute (request.h) makes processors and calls them in a fixed order. This
// base moves sectors within the partition, and keeps the description.
//
// Failures are thrown. An operation that a processor doesn't override does nothing where that is an
// answer, and else refuses.
class FSProcessor {
 public:
  FSProcessor();
  FSProcessor(const FSProcessor&) = delete;
  FSProcessor& operator=(const FSProcessor&) = delete;
  virtual ~FSProcessor() = default;

  virtual uint32_t GetFSType() = 0;
  virtual void ReadSuperblock() = 0;  // may raise ErrorInSuperblock
  // `mode` has the request's bits kAnalyze and kAnalyzeAll. The drive, if there is one, holds what
  // a processor of this type found out before.
  virtual void Analyze(uint32_t mode, const Drive* known) = 0;
  virtual void PlanLayout(const TargetFormat& target, FSProcessor* source) = 0;
  virtual void CopyFrom(FSProcessor& source) = 0;
  virtual void Format() = 0;
  // Takes a bitmap that GetFilterBitmap of such a processor made for the same volume. The analysis
  // and a copy then count only the files that passed.
  virtual void SetFileFilterBitmap(const Bitmap& filter);
  virtual void ApplyTargetFormat(const TargetFormat&) {}
  virtual void SaveInformation(Drive& drive);
  virtual void LoadInformation(const Drive& drive);
  virtual void SetVolumeLabel(const LabelParameters& label);
  // Sets one bit for each block of the file system (not each sector) that is in use. Here and below
  // the processor gives a bitmap its size.
  virtual void GetBitmap(Bitmap& bitmap) = 0;
  virtual void GetSnapshotBitmap(Bitmap& bitmap) { GetBitmap(bitmap); }
  // Answers the volume as it will be once its journal is written home, or null: there is no need,
  // or no journal.
  virtual std::unique_ptr<Fdisk::SimpleDisk> GetOverlayDisk() { return nullptr; }
  // These give a caller what he keeps to find out later what has changed, and numbers that go with
  // GetBitmap. The engine only hands them on: what is in them is between the file system and a
  // caller who knows it. A bitmap that he doesn't want is null.
  virtual void GetIncrementalHash(Bitmap* first, Bitmap* second, Bitmap* third);
  virtual void GetFSBitmaps(Bitmap* first, Bitmap* second);
  virtual void GetNumberArray(NumberArray& numbers) { numbers.Reset(1, 0); }
  virtual void TraverseDirectoryTree(FileFilter& filter, const char16_t* number, bool all_bitmaps);
  virtual void GetFilterBitmap(Bitmap* bitmap);  // for SetFileFilterBitmap, after the walk
  virtual void SetFlag(uint8_t) {}  // the request's, before the analysis whose bitmap is wanted

  // Tells where the partition lies. Without a disk the processor only plans.
  void SetPlacement(Fdisk::SimpleDisk* disk, uint32_t sector_size, uint64_t start, uint64_t sectors,
                    const uint8_t* cancel_flag, uint64_t extra);
  Fdisk::SimpleDisk* Disk() const { return disk_; }
  uint64_t Start() const { return start_; }
  uint64_t FileSystemSectors() const { return file_system_sectors_; }
  uint64_t SectorsWritten() const { return sectors_written_; }
  void ForbidCanceling() { cancel_flag_ = &kNeverCanceled; }
  void SetRequestValue(uint32_t value) { request_value_ = value; }
  Progress& GetProgress() { return progress_; }

  // Sectors count from the partition's start. The buffer is aligned to the sector size. When
  // Canceled is raised, the transfer has taken place.
  void Read(uint64_t sector, uint32_t count, void* buffer);
  void Write(uint64_t sector, uint32_t count, const void* buffer);
  // These move listed blocks, which lie one behind the other in the buffer.
  void ReadBlockList(const uint32_t* blocks, uint32_t count, void* buffer);
  void WriteBlockList(const uint32_t* blocks, uint32_t count, const void* buffer);
  void CheckSectorsCopied() const;  // compares those written with those expected
  // Answers their number and names when the disk is a snapshot.
  uint32_t GetOpenFiles(const char16_t* const** names);

 protected:
  static int64_t CurrentTime();  // in seconds since 1970

  uint32_t available_blocks_ = 0;
  uint32_t used_blocks_ = 0;
  uint32_t sectors_per_block_ = 1;
  uint32_t block_count_ = 0;
  uint32_t processor_word_ = 0;
  std::array<uint8_t, 512> information_{};
  std::array<uint8_t, 16> volume_identifier_;
  std::array<uint32_t, 2> processor_counts_{0, 1};
  uint64_t processor_value_ = 0;
  uint32_t request_value_ = 0;
  uint64_t expected_sectors_ = 0;  // that a copy writes

 private:
  static constexpr uint8_t kNeverCanceled = 0;

  void CheckTransfer(uint64_t sector, uint32_t count, const void* buffer, bool write) const;
  template <class Transfer>
  void ForEachRun(const uint32_t* blocks, uint32_t count, Transfer&& transfer);

  Fdisk::SimpleDisk* disk_ = nullptr;
  const uint8_t* cancel_flag_ = &kNeverCanceled;
  uint32_t sector_size_ = 0;
  uint64_t start_ = 0;
  uint64_t partition_sectors_ = 1;
  uint64_t file_system_sectors_ = 1;
  uint64_t placement_extra_ = 0;
  uint64_t sectors_written_ = 0;
  Progress progress_;
};

}  // namespace resizer
