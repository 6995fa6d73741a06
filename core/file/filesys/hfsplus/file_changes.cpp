#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/dates.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "core/file/filesys/hfsplus/file.h"

// There are no holes on HFS+: a file has blocks for all of its size, and what nobody wrote is
// zeros.

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/file_changes"};

}  // namespace

void HFSPlusFileObject::CheckWritable() {
  if (is_writable_) return;
  const CatalogPlace place = driver_.Catalog().FindPlace(record_.id);
  if (compressed_ || driver_.IsHiddenRootItem(place.name, place.parent_id)) {
    throw Common::Error(kHere.At(), Common::kReadOnly);
  }
  if (record_.flags & kLocked) throw Common::Error(kHere.At(), Common::kLockFailed);
  is_writable_ = true;
}

// Sees to blocks for this size. False when the disk is full, and then the file has what was left.
bool HFSPlusFileObject::Extend(uint64_t size) {
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t wanted = size / block_size + (size % block_size != 0);
  const uint32_t known = extents_.TotalBlocks();
  if (wanted <= known) return true;
  AllocationFile& allocation = driver_.Allocation();
  const uint64_t missing = wanted - known;
  const auto count = uint32_t(std::min<uint64_t>(missing, allocation.FreeBlocks()));
  if (count == 0) return false;
  const uint32_t behind = extents_.Count() ? extents_[extents_.Count() - 1].End() : 0;
  extents_.Add(allocation.Allocate(count, behind));
  try {
    const uint32_t records = extents_.RecordCount();
    driver_.ExtentsOverflow().ReserveRecords(records - std::min(records, saved_records_));
  } catch (const Common::Error& error) {
    allocation.Free(extents_.Shrink(known));
    if (error.Code() == Common::kDiskFull.code) return false;
    throw;
  }
  changed_ = extents_changed_ = true;
  return extents_.TotalBlocks() >= wanted;
}

// Gives back the blocks that a file of this size doesn't need.
void HFSPlusFileObject::CutTo(uint64_t size) {
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t needed = size / block_size + (size % block_size != 0);
  if (needed >= extents_.TotalBlocks()) return;
  ExtentsArray kept = extents_;
  driver_.FreeBlocksLater(kept.Shrink(uint32_t(needed)));
  extents_ = std::move(kept);
  changed_ = extents_changed_ = true;
  saved_records_ = std::min(saved_records_, std::max(1u, extents_.RecordCount()));
}

void HFSPlusFileObject::Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  CheckWritable();
  if (count == 0) return;
  if (offset > UINT64_MAX / 2) throw Common::Error(kHere.At(), Common::kWriteFailed);
  if (offset > Size()) Truncate(offset);
  const uint64_t block_size = driver_.BytesPerBlock();
  Extend(offset + count);
  const uint64_t end = std::min(offset + count, extents_.TotalBlocks() * block_size);
  if (end <= offset) throw Common::Error(kHere.At(), Common::kDiskFull);

  changed_ = true;
  auto* bytes = static_cast<const uint8_t*>(buffer);
  const uint64_t old_size = Size();
  const auto grow = [&] {
    record_.data_fork.logical_size = std::max<uint64_t>(old_size, offset + *done);
  };
  try {
    extents_.ForEachPiece(block_size, offset, end - offset, [&](uint64_t place, uint64_t length) {
      const uint64_t position = offset + *done;
      const uint64_t old_bytes = old_size > position ? old_size - position : 0;
      driver_.WriteBytes(bytes + *done, place, length, driver_.DiskBlocksPerBlock(), 0,
                         place + old_bytes, done);
    });
  } catch (...) {
    grow();
    CutTo(Size());
    throw;
  }
  grow();
}

void HFSPlusFileObject::Truncate(uint64_t size) {
  CheckWritable();
  const uint64_t old_size = Size();
  if (size == old_size) return;
  if (size > UINT64_MAX / 2) throw Common::Error(kHere.At(), Common::kWriteFailed);
  changed_ = true;
  if (size > old_size) {
    try {
      if (!Extend(size)) throw Common::Error(kHere.At(), Common::kDiskFull);
      driver_.ClearFork(extents_, old_size, size);
    } catch (...) {
      CutTo(old_size);
      throw;
    }
  } else {
    CutTo(size);
  }
  record_.data_fork.logical_size = size;
  // What it lost may soon be another file's, and its extents must shrink before they grow again.
  if (size < old_size) Flush();
}

void HFSPlusFileObject::SetTime(int64_t modification, int64_t creation, int64_t access) {
  Flush();  // which sets them to now
  CatalogFileRecord record = driver_.Catalog().FindByFileID(record_.id);
  SetDates(record, modification, creation, access);
  driver_.Catalog().UpdateRecordFor(record);
}

void HFSPlusFileObject::SaveExtents(HFSPlusForkData& fork) {
  if (!extents_changed_) return;
  driver_.ExtentsOverflow().SaveExtents(record_.id, kDataFork, extents_, fork);
  saved_records_ = std::max(1u, extents_.RecordCount());
  extents_changed_ = false;
}

// The catalog's record may have changed meanwhile, in all but what the file itself knows.
void HFSPlusFileObject::Flush() {
  if (!changed_) return;
  CatalogFileRecord record = driver_.Catalog().FindByFileID(record_.id);
  Common::Error failure;
  // Without room to note all the pieces, the file ends with those that are noted already, or at
  // worst with the catalog's own.
  for (uint32_t kept = saved_records_;; kept = 1) {
    try {
      SaveExtents(record.data_fork);
      break;
    } catch (const Common::Error& error) {
      if (error.Code() != Common::kDiskFull.code) throw;
      failure = error;
      const uint32_t first_lost = std::min(kept, extents_.RecordCount() - 1);
      const uint64_t size =
          uint64_t(extents_.StartBlockForRecord(first_lost)) * driver_.BytesPerBlock();
      record_.data_fork.logical_size = std::min(Size(), size);
      CutTo(size);
    }
  }
  record.data_fork.logical_size = Size();
  record.content_mod_date = record.attribute_mod_date = record.access_date = CurrentHFSTime();
  driver_.Catalog().UpdateRecordFor(record);
  changed_ = false;
  if (failure.Code() != 0) throw failure;
}

}  // namespace hfsplus
