/*
 * Serves reads and block lookups for files whose data lie in extents. ReadSizes has to run first:
 * until then both sizes are 0 and the file seems empty. The other methods ask FindStretch, which a
 * derived class supplies, for the run around a position, but only before the valid size.
 */
#include "core/file/filesys/refs/file.h"

#include <algorithm>
#include <cstring>

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/file"};

}  // namespace

void ReFSMappedFile::ReadSizes(uint32_t offset) {
  const auto& header = At<TreeValueHeader>(value_);
  Require(header.record >= 8 && header.record + offset + sizeof(DataRecord) <= header.index,
          kHere.At());
  const auto& record = At<DataRecord>(value_, header.record + offset);
  size_ = record.size;
  // GetPhysLocation ends runs on the disk at the valid size, so this must not pass the file's end.
  valid_size_ = std::min<uint64_t>(record.valid_size, size_);
}

void ReFSMappedFile::Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  // With a size of 10000, 4096 bytes from 9000 on come down to 1000, and from 10000 on to none,
  // without an error. The loop goes on from what *done holds, so a fresh read needs it at 0.
  const uint64_t wanted = offset < size_ ? std::min<uint64_t>(count, size_ - offset) : 0;
  while (*done < wanted) {
    const uint64_t position = offset + *done;
    uint8_t* to = static_cast<uint8_t*>(buffer) + *done;
    if (position >= valid_size_) {
      memset(to, 0, wanted - *done);
      *done = uint32_t(wanted);
      return;
    }
    const Stretch stretch = FindStretch(position);
    const uint64_t length =
        std::min({wanted - *done, valid_size_ - position, stretch.end - position});
    if (stretch.kind == Stretch::kOnDisk) {
      // ReadUnits gets `done` to move it itself; the sum below would count these bytes twice.
      volume_.ReadUnits(to, stretch.position + position - stretch.start,
                        position - stretch.extent_start, length, stretch.checksums, done);
      continue;
    }
    if (stretch.kind == Stretch::kInMemory) {
      CopyChecked(to, stretch, position, length);
    } else {
      memset(to, 0, length);
    }
    *done += uint32_t(length);
  }
}

void ReFSMappedFile::CopyChecked(uint8_t* to, const Stretch& stretch, uint64_t offset,
                                 uint64_t count) const {
  const uint8_t* data = stretch.data + (offset - stretch.start);
  if (stretch.checksums.kind != kNoChecksums) {
    const uint32_t unit_size = volume_.BytesPerUnit();
    // Checksums cover whole units, so these must be in memory from the first one's start to the
    // last one's end. With units of 4096, 4000 bytes from 5000 on touch units 1 and 2, and
    // unit_data steps back 904 bytes.
    const uint64_t first = (offset - stretch.extent_start) / unit_size;
    const uint64_t last = (offset - stretch.extent_start + count - 1) / unit_size;
    const uint8_t* unit_data = data - (offset - stretch.extent_start) % unit_size;
    for (uint64_t unit = first; unit <= last; ++unit, unit_data += unit_size) {
      VerifyChecksum(stretch.checksums.Of(unit), Bytes(unit_data, unit_size));
    }
  }
  memcpy(to, data, count);
}

void ReFSMappedFile::GetPhysLocation(uint64_t offset, uint64_t* first_block,
                                     uint64_t* block_count) {
  const uint32_t block_size = volume_.BlockSize();
  // Whoever reads the blocks himself would take what the disk holds behind it for data.
  if (valid_size_ < size_ && valid_size_ % block_size != 0) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  if (offset >= size_ || offset % block_size != 0) {
    throw Common::Error(kHere.At(), Common::kEndOfFile);
  }
  uint64_t end = size_;
  *first_block = kHole;
  if (offset < valid_size_) {
    const Stretch stretch = FindStretch(offset);
    if (stretch.kind == Stretch::kInMemory) throw Common::Error(kHere.At(), Common::kNotSupported);
    if (stretch.kind == Stretch::kOnDisk) {
      *first_block = (stretch.position + offset - stretch.start) / block_size;
      // A hole may run on across the valid size, as both sides read as zeros; a run on the disk
      // may not.
      end = valid_size_;
    }
    end = std::min(end, stretch.end);
  }
  *block_count = (end - offset - 1) / block_size + 1;
}

uint64_t ReFSMappedFile::GetStartSector() {
  // Without valid bytes there's nothing to ask FindStretch for. A start in a hole or in memory
  // gives 0.
  if (valid_size_ != 0) {
    const Stretch stretch = FindStretch(0);
    return stretch.kind == Stretch::kOnDisk ? stretch.position / volume_.BlockSize() : 0;
  }
  if (volume_.RefusesMissingStarts()) throw Common::Error(kHere.At(), Common::kNotSupported);
  return 0;
}

}  // namespace refs
