/*
 * Holds what the kinds of file system have in common: the description of a partition, bounded
 * transfers of sectors, and refusals for operations that a processor doesn't support. SetPlacement
 * gives the disk and the range, LoadInformation the figures of an earlier description, and
 * SaveInformation writes both back out. Block lists are turned into runs and go through Read and
 * Write, which check the bounds, move the sectors and then look at the cancel flag. The count of
 * written sectors feeds the progress, the check after a copy, and the caller's knowledge of
 * whether the partition was touched.
 */
#include "core/resizer/processor.h"

#include <ctime>

#include "core/common/guid.h"
#include "core/resizer/errors.h"

namespace resizer {
namespace {

constexpr Common::SourceFile kHere{"core/resizer/generic/fs"};

[[noreturn]] void RaiseInternal(const char* message, const char* function = __builtin_FUNCTION()) {
  throw Common::Error(kHere.At(function), kInternalError.code, message);
}

}  // namespace

FSProcessor::FSProcessor() {
  // A new processor starts with a random identifier, which LoadInformation replaces by the stored
  // one.
  GetRandomBytes(volume_identifier_.data(), uint32_t(volume_identifier_.size()), false);
}

void FSProcessor::SetFileFilterBitmap(const Bitmap&) {
  RaiseInternal("Internal error: file filtering not supported");
}

void FSProcessor::SetVolumeLabel(const LabelParameters&) {
  throw UnableToSetVolumeLabel(kHere.At());
}

void FSProcessor::GetIncrementalHash(Bitmap*, Bitmap*, Bitmap*) {
  RaiseInternal("Internal error: incremental hash not supported");
}

void FSProcessor::GetFSBitmaps(Bitmap*, Bitmap*) {
  RaiseInternal("Internal error: incremental hash not supported");
}

void FSProcessor::TraverseDirectoryTree(FileFilter&, const char16_t*, bool) {
  RaiseInternal("Internal error: file filtering not supported");
}

void FSProcessor::GetFilterBitmap(Bitmap*) {
  RaiseInternal("Internal error: file filtering not supported");
}

// ---- The description

void FSProcessor::SetPlacement(Fdisk::SimpleDisk* disk, uint32_t sector_size, uint64_t start,
                               uint64_t sectors, const uint8_t* cancel_flag, uint64_t extra) {
  disk_ = disk;
  start_ = start;
  // The file system is taken to fill the partition until LoadInformation gives its own size.
  partition_sectors_ = file_system_sectors_ = sectors;
  // The pointer is never null, so transfers can read the flag without a check.
  cancel_flag_ = cancel_flag ? cancel_flag : &kNeverCanceled;
  placement_extra_ = extra;
  // A size of 0 means the disk's own, so it needs a disk. A given size must match the disk, since
  // sectors are passed on to it uncounted in bytes.
  if (sector_size == 0) {
    if (!disk) RaiseInternal("Internal error: sector size not specified");
    sector_size = disk->GetBlockSize();
  } else if (disk && disk->GetBlockSize() != sector_size) {
    RaiseInternal("Internal error: sector size does not match in SetPlacement");
  }
  sector_size_ = sector_size;
}

void FSProcessor::LoadInformation(const Drive& drive) {
  // Used blocks are compared first, so the subtraction can't wrap. With 100 blocks and 30 used, 70
  // available pass and 71 are refused.
  if (drive.sector_size == 0 || drive.file_system_sectors == 0 || drive.block_count == 0 ||
      drive.used_blocks > drive.block_count ||
      drive.available_blocks > drive.block_count - drive.used_blocks) {
    RaiseInternal("Internal error: invalid generic partition information");
  }
  // Checked before the counts are narrowed. Used and available blocks are no more than this, so
  // they fit as well. Up to here no field has changed, so a refusal leaves the processor as it
  // was.
  if (drive.block_count > UINT32_MAX) throw LimitOf32Bit(kHere.At());
  // Disk, start and partition size aren't taken from the description; they stay as SetPlacement
  // left them.
  file_system_sectors_ = drive.file_system_sectors;
  sector_size_ = drive.sector_size;
  sectors_per_block_ = drive.sectors_per_block;
  block_count_ = uint32_t(drive.block_count);
  available_blocks_ = uint32_t(drive.available_blocks);
  used_blocks_ = uint32_t(drive.used_blocks);
  processor_counts_ = {uint32_t(drive.processor_counts[0]), uint32_t(drive.processor_counts[1])};
  processor_value_ = drive.processor_value;
  processor_word_ = drive.processor_word;
  volume_identifier_ = drive.volume_identifier;
  information_ = drive.information;
}

void FSProcessor::SaveInformation(Drive& drive) {
  // Replaces the whole description, so fields not named here fall back to their defaults. What the
  // caller wants to keep must be copied before. The internal flag is given out as null, which
  // SetPlacement turns back into it.
  drive = {.disk = disk_,
           .sector_size = sector_size_,
           .start = start_,
           .sectors = partition_sectors_,
           .placement_extra = placement_extra_,
           .cancel_flag = cancel_flag_ == &kNeverCanceled ? nullptr : cancel_flag_,
           .type = GetFSType(),
           .processor_word = processor_word_,
           .file_system_sectors = file_system_sectors_,
           .file_system_sectors_copy = file_system_sectors_,
           .sectors_per_block = sectors_per_block_,
           .block_count = block_count_,
           .available_blocks = available_blocks_,
           .information = information_,
           .volume_identifier = volume_identifier_,
           .processor_value = processor_value_,
           .used_blocks = used_blocks_,
           .processor_counts = {processor_counts_[0], processor_counts_[1]}};
}

// ---- Transfers

void FSProcessor::CheckTransfer(uint64_t sector, uint32_t count, const void* buffer,
                                bool write) const {
  // The error names the transfer that was asked for, not this check.
  const char* const function = write ? "Write" : "Read";
  // Only a description was loaded, so there is no place to read or write.
  if (!disk_) RaiseInternal("Internal error: drive not specified", function);
  // Written without adding sector and count, which could wrap. In a file system of 1000 sectors, 8
  // sectors may start at 992 but not at 993. The limit is the file system, which may differ from
  // the partition.
  if (count > file_system_sectors_ || sector > file_system_sectors_ - count) {
    RaiseInternal(write ? "Internal error: attempt to write outside partition"
                        : "Internal error: attempt to read outside partition",
                  function);
  }
  if (reinterpret_cast<uintptr_t>(buffer) % disk_->GetBlockSize()) {
    RaiseInternal(write ? "Internal error: unaligned write" : "Internal error: unaligned read",
                  function);
  }
}

void FSProcessor::Read(uint64_t sector, uint32_t count, void* buffer) {
  CheckTransfer(sector, count, buffer, false);
  // The check was relative to the partition; the disk wants its own sector number.
  const Common::Error error = disk_->IoOp(Fdisk::kRead, start_ + sector, buffer, count);
  if (error.Code() != 0) throw Common::Error(kHere.At(), kReadFailed, error);
  if (*cancel_flag_) throw Canceled(kHere.At());
}

void FSProcessor::Write(uint64_t sector, uint32_t count, const void* buffer) {
  CheckTransfer(sector, count, buffer, true);
  // ChangeInPlace relies on this count to tell whether the partition may have changed. A transfer
  // that CheckTransfer refuses isn't counted.
  sectors_written_ += count;  // also when it fails, since it may fail halfway
  const Common::Error error =
      disk_->IoOp(Fdisk::kWrite, start_ + sector, const_cast<void*>(buffer), count);
  if (error.Code() != 0) throw Common::Error(kHere.At(), kWriteFailed, error);
  if (*cancel_flag_) throw Canceled(kHere.At());
}

// Calls `transfer` with the sectors of each run of blocks that follow one another, and where in the
// buffer they lie.
template <class Transfer>
void FSProcessor::ForEachRun(const uint32_t* blocks, uint32_t count, Transfer&& transfer) {
  // Blocks 5, 6, 7, 20 of 8 sectors of 512 bytes give two runs: 24 sectors from 40 at offset 0,
  // and 8 sectors from 160 at offset 12288.
  const uint64_t block_bytes = uint64_t(sectors_per_block_) * sector_size_;
  for (uint32_t first = 0, end; first < count; first = end) {
    // The next block is compared in 64 bits, so block 0 after the largest number doesn't count as
    // its successor.
    end = first + 1;
    while (end < count && blocks[end] == uint64_t(blocks[end - 1]) + 1) ++end;
    uint64_t sector = uint64_t(blocks[first]) * sectors_per_block_;
    uint64_t left = uint64_t(end - first) * sectors_per_block_;
    uint64_t offset = first * block_bytes;
    // A transfer takes a 32-bit count, so a longer run is split.
    while (left) {
      const auto moved = uint32_t(std::min<uint64_t>(left, UINT32_MAX));
      transfer(sector, moved, size_t(offset));
      sector += moved;
      offset += uint64_t(moved) * sector_size_;
      left -= moved;
    }
  }
}

// An empty list reads nothing. After a failure or cancellation, the runs before it are already in
// the buffer.
void FSProcessor::ReadBlockList(const uint32_t* blocks, uint32_t count, void* buffer) {
  ForEachRun(blocks, count, [&](uint64_t sector, uint32_t sectors, size_t offset) {
    Read(sector, sectors, static_cast<char*>(buffer) + offset);
  });
}

void FSProcessor::WriteBlockList(const uint32_t* blocks, uint32_t count, const void* buffer) {
  ForEachRun(blocks, count, [&](uint64_t sector, uint32_t sectors, size_t offset) {
    Write(sector, sectors, static_cast<const char*>(buffer) + offset);
  });
  // Reports this processor's running total, not the size of the list, and only once the whole list
  // is written.
  progress_.Advance(sectors_written_);
}

void FSProcessor::CheckSectorsCopied() const {
  // Each sector passed to Write counts, also one written twice, so the processor's expected number
  // must include them all.
  if (sectors_written_ != expected_sectors_) {
    RaiseInternal("Internal error: number of copied sectors differs from counted");
  }
}

uint32_t FSProcessor::GetOpenFiles(const char16_t* const** names) {
  uint32_t count = 0;
  auto* snapshot = dynamic_cast<Fdisk::SnapshotVolume*>(disk_);
  const Common::Error error = snapshot ? snapshot->GetOpenFileList(&count, names) : Common::NoError;
  // A disk that isn't a snapshot fails with the same code as a list that can't be had.
  if (!snapshot || error.Code() != 0) throw Common::Error(kHere.At(), kSnapshotFailed, error);
  return count;
}

int64_t FSProcessor::CurrentTime() {
  return time(nullptr);
}

}  // namespace resizer
