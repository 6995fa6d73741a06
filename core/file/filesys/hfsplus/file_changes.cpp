#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/dates.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "core/file/filesys/hfsplus/file.h"

// How open files change. There are no holes on HFS+: a file has blocks for all of its size, and
// they hold zeros where nobody has written.

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/file_changes"};

}  // namespace

// Raises an error unless the file may be written. Each try counts as an access, also when the file
// is locked. The target of a symbolic link is written only once, when the link is made.
void HFSPlusFileObject::CheckWritable() {
  if (!is_writable_) {
    const CatalogPlace place = driver_.Catalog().FindPlace(record_.id);
    if (compressed_ || IsDeviceNode(record_) || (IsSymbolicLink(record_) && Size() != 0) ||
        driver_.IsHiddenRootItem(place.name, place.parent_id)) {
      throw Common::Error(kHere.At(), Common::kReadOnly);
    }
    is_writable_ = true;
  }
  accessed_ = true;
  if (record_.flags & kLocked) throw Common::Error(kHere.At(), Common::kLockFailed);
}

uint64_t HFSPlusFileObject::BlocksFor(uint64_t size) const {
  const uint64_t block_size = driver_.BytesPerBlock();
  return size / block_size + (size % block_size != 0);
}

// Gives the file the blocks for this size, or fewer when the disk is full. Raises kDiskFull when
// there aren't even enough for the size `least`, or when there's no room to note them.
void HFSPlusFileObject::Extend(uint64_t size, uint64_t least) {
  const uint64_t wanted = BlocksFor(size);
  const uint32_t known = extents_.TotalBlocks();
  if (wanted <= known) return;
  AllocationFile& allocation = driver_.Allocation();
  const auto count = uint32_t(std::min<uint64_t>(wanted - known, allocation.FreeBlocks()));
  if (uint64_t(known) + count < BlocksFor(least))
    throw Common::Error(kHere.At(), Common::kDiskFull);
  const uint32_t pieces = extents_.Count();
  const ExtentsArray added = allocation.Allocate(count, pieces ? extents_[pieces - 1].End() : 0);
  try {
    extents_.Add(added);
    SaveExtents(pieces);
  } catch (...) {
    extents_.Shrink(known);
    allocation.Free(added);
    throw;
  }
}

// Notes the extents on the volume, which knows the first `known` of them already. Fails before any
// change.
void HFSPlusFileObject::SaveExtents(uint32_t known) {
  const RecordPosition position = driver_.Catalog().FindRecordPositionByFileID(record_.id);
  CatalogFileRecord record = CopyRecord(position);
  driver_.ExtentsOverflow().SaveExtents(record_.id, kDataFork, extents_, record.data_fork,
                                        known ? (known - 1) / kExtentsPerRecord : 0);
  record.data_fork.logical_size = Size();
  driver_.Catalog().UpdateRecord(position, BytesOf(record));
}

void HFSPlusFileObject::Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  CheckWritable();
  if (count == 0) return;
  if (offset > UINT64_MAX / 2) throw Common::Error(kHere.At(), Common::kWriteFailed);
  if (offset > Size()) Truncate(offset);
  Extend(offset + count, offset + 1);
  changed_ = true;
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t end = std::min(offset + count, extents_.TotalBlocks() * block_size);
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
    throw;
  }
  grow();
}

void HFSPlusFileObject::Truncate(uint64_t size) {
  CheckWritable();
  const uint64_t old_size = Size();
  if (size == old_size) return;
  if (size > UINT64_MAX / 2) throw Common::Error(kHere.At(), Common::kWriteFailed);
  if (size > old_size) {
    Extend(size, size);
    driver_.ClearFork(extents_, old_size, size);
    record_.data_fork.logical_size = size;
    changed_ = true;
    return;
  }
  const auto blocks = uint32_t(BlocksFor(size));
  const ExtentsArray old_extents = extents_;
  const ExtentsArray lost = extents_.From(blocks);
  driver_.CheckInUse(lost);
  extents_.Shrink(blocks);
  record_.data_fork.logical_size = size;
  try {
    SaveExtents(extents_.Count());
  } catch (...) {
    extents_ = old_extents;
    record_.data_fork.logical_size = old_size;
    throw;
  }
  changed_ = true;
  driver_.Complete([&] { driver_.FreeBlocksLater(lost); });
}

void HFSPlusFileObject::SetTime(int64_t modification, int64_t creation, int64_t access) {
  Flush();  // first, since it sets the dates to now
  CatalogFileRecord record = driver_.Catalog().FindByFileID(record_.id);
  SetDates(record, modification, creation, access);
  driver_.Catalog().UpdateRecordFor(record);
}

// Brings the size and the dates into the catalog. The rest of the record there may have changed
// since the file was opened, and stays.
void HFSPlusFileObject::Flush() {
  if (!accessed_) return;
  CatalogFileRecord record = driver_.Catalog().FindByFileID(record_.id);
  record.data_fork.logical_size = Size();
  record.access_date = CurrentHFSTime();
  if (changed_) record.content_mod_date = record.attribute_mod_date = record.access_date;
  driver_.Catalog().UpdateRecordFor(record);
  accessed_ = changed_ = false;
}

}  // namespace hfsplus
