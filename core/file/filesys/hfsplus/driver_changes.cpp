#include "core/common/clock.h"
#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/dates.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "core/file/filesys/hfsplus/journal.h"
#include "core/file/filesys/hfsplus/write_order.h"

// How changes reach the volume, from the first one to the unmount.

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/driver_changes"};

// Tells other systems that the volume was written without a journal.
constexpr char kOurMark[] = {'V', 'E', 'L', 'M'};
constexpr uint64_t kCopyBytes = 1 << 20;

bool HasNoBootFolder(const VolumeHeader& header) {
  return header.finder_info[0] == 0 && header.finder_info[1] == 0 && header.finder_info[5] == 0;
}

// Copies what changes while the volume is used. In its other fields, the header at the volume's end
// stays as it is.
void CopyCounters(const VolumeHeader& from, VolumeHeader& to) {
  to.modify_date = from.modify_date;
  to.file_count = from.file_count;
  to.folder_count = from.folder_count;
  to.free_blocks = from.free_blocks;
  to.next_allocation = from.next_allocation;
  to.next_catalog_id = from.next_catalog_id;
  to.write_count = from.write_count;
  to.encodings = from.encodings;
  std::copy(std::begin(from.finder_info), std::end(from.finder_info), to.finder_info);
  to.allocation_file = from.allocation_file;
  to.extents_file = from.extents_file;
  to.catalog_file = from.catalog_file;
  to.attributes_file = from.attributes_file;
  to.startup_file = from.startup_file;
}

}  // namespace

// After a failure, all of this can run again.
void HFSPlusDriver::PrepareToWrite() {
  if (read_only_) throw Common::Error(kHere.At(), Common::kReadOnly);
  if (in_use_) return;
  if (journal_) {
    for (const auto& [place, item] : replay_items_.Items()) {
      const BufferPtr copy = NewBuffer(std::min(item.length, kCopyBytes), BlockSize());
      for (uint64_t done = 0, size; done < item.length; done += size) {
        size = std::min(item.length - done, kCopyBytes);
        ReadBytes(copy->data, item.source + done, size, DiskBlocksPerBlock(), 0);
        WriteVolume(copy->data, place + done, size);
      }
    }
    FinishWrites();
    journal_->MarkEmpty();
    replay_items_.Clear();
  }
  VolumeHeader header = **header_;
  if (HasNoBootFolder(header)) header.attributes &= ~kUnmounted;
  header.attributes |= kInconsistent;
  memcpy(header.last_mounted_version, kOurMark, sizeof(kOurMark));
  header.modify_date = CurrentHFSTime();
  header.write_count += 1;
  WriteVolumeHeader(header, false);
  header_->Change() = header;
  in_use_ = true;
}

void HFSPlusDriver::WriteVolume(const void* from, uint64_t offset, uint64_t count) {
  const uint64_t before = offset % BlockSize();
  const uint64_t blocks = (before + count + BlockSize() - 1) / BlockSize();
  if (before + count == blocks * BlockSize() && before == 0) {
    return WriteNoCache(from, offset / BlockSize(), blocks);
  }
  const BufferPtr whole = NewBuffer(blocks * BlockSize(), BlockSize());
  ReadNoCache(whole->data, offset / BlockSize(), blocks, 1, 0);
  memcpy(whole->data + before, from, count);
  WriteNoCache(whole->data, offset / BlockSize(), blocks);
}

void HFSPlusDriver::FinishWrites() {
  WriteBuffers();
  FlushDisk();
}

void HFSPlusDriver::WriteFork(const ExtentsArray& extents, const void* from, uint64_t offset,
                              uint64_t count) {
  auto* bytes = static_cast<const uint8_t*>(from);
  extents.ForEachPiece(BytesPerBlock(), offset, count, [&](uint64_t place, uint64_t length) {
    WriteVolume(bytes, place, length);
    bytes += length;
  });
}

void HFSPlusDriver::ClearFork(const ExtentsArray& extents, uint64_t offset, uint64_t end) {
  if (offset >= end) return;
  extents.ForEachPiece(BytesPerBlock(), offset, end - offset, [&](uint64_t place, uint64_t length) {
    if (const uint64_t used = place % BlockSize()) {
      const uint64_t rest = std::min(length, BlockSize() - used);
      WriteVolume(std::vector<uint8_t>(rest).data(), place, rest);
      place += rest;
      length -= rest;
    }
    WriteZeros(place / BlockSize(), (length + BlockSize() - 1) / BlockSize());
  });
}

void HFSPlusDriver::CopyFork(const ExtentsArray& from, const ExtentsArray& to, uint64_t size) {
  const BufferPtr copy = NewBuffer(std::min(size, kCopyBytes), BlockSize());
  for (uint64_t done = 0, length; done < size; done += length) {
    length = std::min(size - done, kCopyBytes);
    ReadFork(from, copy->data, done, length);
    WriteFork(to, copy->data, done, length);
  }
}

void HFSPlusDriver::WriteVolumeHeader(const VolumeHeader& header, bool is_alternate) {
  const uint64_t offset =
      is_alternate ? VolumeSize() * BlockSize() - kVolumeHeaderOffset : kVolumeHeaderOffset;
  WriteVolume(&header, offset, sizeof(header));
  FinishWrites();
  if (!is_alternate) header_on_disk_ = header;
}

// Writes the volume's own structures in the order that write_order.h tells.
void HFSPlusDriver::FlushMetadata() {
  if (!in_use_) return;
  for (NodeFile* tree : Trees()) tree->FlushNewNodes();
  const bool takes_blocks = (*header_)->free_blocks < header_on_disk_.free_blocks;
  if (!takes_blocks) allocation_->Flush();
  FinishWrites();
  if (!extents_overflow_->LosesExtents()) {
    VolumeHeader header = header_on_disk_;
    header.extents_file = extents_overflow_->Fork();
    const bool has_grown = extents_overflow_->Size() != header_on_disk_.extents_file.logical_size;
    if (has_grown) WriteVolumeHeader(header, false);
    extents_overflow_->Flush();
    FinishWrites();
  }
  if (header_->IsChanged()) {
    allocation_->NoteFirstFreeBlock();
    WriteVolumeHeader(**header_, false);
  }
  if (takes_blocks) allocation_->Flush();
  for (NodeFile* tree : Trees()) tree->Flush();
  header_->SetWritten();
}

void HFSPlusDriver::CheckInUse(const ExtentsArray& blocks) {
  allocation_->CheckInUse(blocks);
  for (uint32_t i = 0; i < blocks.Count(); ++i)
    Require(!IsFreedLater(kFreedBlocks, blocks[i].first, blocks[i].count), kHere.At());
}

void HFSPlusDriver::FreeBlocksLater(const ExtentsArray& blocks) {
  CheckInUse(blocks);
  for (uint32_t i = 0; i < blocks.Count(); ++i)
    FreeLater(kFreedBlocks, blocks[i].first, blocks[i].count);
}

void HFSPlusDriver::Free(uint32_t kind, uint64_t first, uint64_t count) {
  for (NodeFile* tree : Trees()) {
    if (tree->Id() == kind) return tree->FreeUnusedNodes(uint32_t(first), uint32_t(count));
  }
  ExtentsArray blocks;
  blocks.Add({uint32_t(first), uint32_t(count)});
  allocation_->Free(blocks);
}

uint32_t HFSPlusDriver::BlocksOfFreed(uint32_t kind) const {
  return kind == kFreedBlocks ? disk_blocks_per_block_ : 0;
}

HFSPlusDriver::~HFSPlusDriver() {
  ClearDirectoryCache();
  if (!in_use_) return;
  if (!FlushAtEnd() || NeedsCheck()) return;
  RunAtEnd([&] { MarkUnmounted(); });
}

void HFSPlusDriver::MarkUnmounted() {
  VolumeHeader header = **header_;  // copied, since a flush would write a changed one again
  header.modify_date = CurrentHFSTime();
  header.attributes |= kUnmounted;
  header.attributes &= ~kInconsistent;
  VolumeHeader alternate = ReadVolumeHeader(true);
  CopyCounters(header, alternate);
  WriteVolumeHeader(alternate, true);
  WriteVolumeHeader(header, false);
}

}  // namespace hfsplus
