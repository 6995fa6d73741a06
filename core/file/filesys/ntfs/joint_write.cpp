/*
 * Collects writes to pieces of the cache and carries them out in one go. Each Add keeps hold of
 * the buffer and copies the bytes, so that Write only has to copy them into place, in the order in
 * which they were added.
 */
#include "core/file/filesys/ntfs/joint_write.h"

#include <algorithm>

namespace ntfs {

void JointWrite::Add(Attribute& value, uint64_t offset, Bytes bytes, WriteOrder order) {
  Add(value, offset, bytes, order, false);
}

void JointWrite::AddNew(Attribute& value, uint64_t offset, Bytes bytes) {
  Add(value, offset, bytes, FileSystemDriver::kWriteFirst, true);
}

void JointWrite::Add(FileSystemDriver::BufferRef piece, Bytes bytes, WriteOrder order,
                     uint32_t offset) {
  targets_.push_back({std::move(piece), offset, {bytes.begin(), bytes.end()}, order});
}

void JointWrite::Add(Attribute& value, uint64_t offset, Bytes bytes, WriteOrder order,
                     bool is_new) {
  const uint32_t piece_size = value.PieceSize();
  while (!bytes.empty()) {
    const auto skipped = uint32_t(offset % piece_size);
    const size_t count = std::min<size_t>(bytes.size(), piece_size - skipped);
    // With pieces of 4096 bytes, 5000 bytes at offset 4000 become 96, 4096 and 808. Only the
    // middle part may count as new, since the others leave bytes of their pieces standing.
    const bool is_whole = count == piece_size;
    Add(value.GetPiece(offset, is_new && is_whole), bytes.first(count), order, skipped);
    bytes = bytes.subspan(count);
    offset += count;
  }
}

void JointWrite::Write() noexcept {
  for (Target& target : targets_) {
    std::ranges::copy(target.bytes, target.piece.Change(target.order) + target.offset);
  }
}

}  // namespace ntfs
