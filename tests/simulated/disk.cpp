/*
 * Carries out a driver's disk requests on a store that a subclass provides, and makes them fail as
 * a test has asked. IoOp records each request first, then goes through the reasons to refuse it,
 * and turns the blocks of a read or write into bytes for the store. The stores are a string in
 * memory, a set of changed pieces over another disk's bytes, and an image file.
 */
#include "tests/simulated/disk.h"

#include <algorithm>
#include <cstring>

#include "core/common/allocation_guard.h"
#include "core/fdisk/efi_status.h"
#include "platform/uefi/uefi.h"

namespace Simulated {

Common::Error Disk::IoOp(uint32_t operation, uint64_t first_block, void* buffer,
                         uint64_t block_count, uint32_t) {
  const Common::AllocationGuard own_memory(nullptr);  // it isn't the driver's that runs out
  requests.push_back({operation, first_block, block_count});
  if (requests.size() > fails_from_) return EfiStatus2FdiskError(efi::kDeviceError);
  const auto failure = failures_.find(requests.size());
  if (operation != Fdisk::kRead && operation != Fdisk::kWrite) {
    return failure == failures_.end() ? Flush() : EfiStatus2FdiskError(efi::kDeviceError);
  }
  const uint64_t blocks = GetLastBlock() + 1;
  if (first_block >= blocks || block_count > blocks - first_block) {
    return EfiStatus2FdiskError(efi::kInvalidParameter);
  }
  if (operation == Fdisk::kWrite && write_protected) {
    return EfiStatus2FdiskError(efi::kWriteProtected);
  }
  // Counts only writes that got this far, and a refused_write_ of 0 means none is to be refused.
  // After three writes RefuseWrite(2) sets it to 5: the fifth is refused, and the sixth too only
  // with and_all_after.
  if (operation == Fdisk::kWrite && ++writes_ >= refused_write_ && refused_write_ &&
      (writes_ == refused_write_ || refuse_all_after_)) {
    return EfiStatus2FdiskError(efi::kDeviceError);
  }
  // Unsigned wrapping makes one comparison enough: bad block 10 lies in a write of 4 from block 8,
  // as 2 < 4, while from block 11 the difference is huge.
  if (operation == Fdisk::kWrite && bad_block - first_block < block_count) {
    return EfiStatus2FdiskError(efi::kDeviceError);
  }
  uint64_t moved = block_count;
  // A torn request of 7 blocks moves 3, one that plainly fails moves none; both report the error
  // after that.
  if (failure != failures_.end()) moved = failure->second ? block_count / 2 : 0;
  const uint64_t offset = first_block * GetBlockSize();
  const uint64_t size = moved * GetBlockSize();
  const Common::Error error =
      operation == Fdisk::kRead ? Read(offset, buffer, size) : Write(offset, buffer, size);
  if (error.Code() != 0) return error;
  if (operation == Fdisk::kWrite && logs_writes) {
    log.push_back({offset, std::string(static_cast<const char*>(buffer), size)});
  }
  bytes_moved += size;
  return failure == failures_.end() ? Common::NoError : EfiStatus2FdiskError(efi::kDeviceError);
}

MemoryDisk::MemoryDisk(std::string contents, uint32_t block_size) : bytes(std::move(contents)) {
  SetSize(block_size, bytes.size() / block_size - 1);
}

Common::Error MemoryDisk::Read(uint64_t offset, void* to, size_t count) {
  memcpy(to, bytes.data() + offset, count);
  return Common::NoError;
}

Common::Error MemoryDisk::Write(uint64_t offset, const void* from, size_t count) {
  memcpy(bytes.data() + offset, from, count);
  return Common::NoError;
}

// Keeps a reference to the other disk's bytes, which must outlive this one and stay unchanged.
ChangedDisk::ChangedDisk(const MemoryDisk& before) : before_(before.bytes) {
  SetSize(before.GetBlockSize(), before.GetLastBlock());
}

std::string ChangedDisk::Bytes() const {
  std::string bytes = before_;
  for (const auto& [offset, piece] : pieces_) bytes.replace(offset, piece.size(), piece);
  return bytes;
}

Common::Error ChangedDisk::Read(uint64_t offset, void* to, size_t count) {
  memcpy(to, before_.data() + offset, count);
  const uint64_t end = offset + count;
  // Rounding down finds a piece that begins before the offset: a read at 5000 starts with the
  // piece at 4096, from its byte 904.
  for (auto next = pieces_.lower_bound(offset - offset % kPiece);
       next != pieces_.end() && next->first < end; ++next) {
    const uint64_t from = std::max(offset, next->first);
    memcpy(static_cast<char*>(to) + (from - offset), &next->second[from - next->first],
           std::min(end, next->first + next->second.size()) - from);
  }
  return Common::NoError;
}

Common::Error ChangedDisk::Write(uint64_t offset, const void* from, size_t count) {
  for (size_t done = 0; done < count;) {
    const size_t skipped = (offset + done) % kPiece;
    const uint64_t start = offset + done - skipped;
    std::string& piece = pieces_[start];
    // A piece starts as the original's bytes, since a write may cover only part of it: 100 bytes
    // at 4090 change 6 in the piece at 0 and 94 in the next.
    if (piece.empty()) piece = before_.substr(start, kPiece);
    const size_t moved = std::min(count - done, kPiece - skipped);
    memcpy(&piece[skipped], static_cast<const char*>(from) + done, moved);
    done += moved;
  }
  return Common::NoError;
}

ImageDisk::ImageDisk(const std::string& path, uint32_t block_size) : file_(path, block_size) {
  SetSize(file_.GetBlockSize(), file_.GetLastBlock());
}

Common::Error ImageDisk::Read(uint64_t offset, void* to, size_t count) {
  // IoOp passes whole blocks, so these divisions leave no rest.
  return file_.IoOp(Fdisk::kRead, offset / GetBlockSize(), to, count / GetBlockSize());
}

Common::Error ImageDisk::Write(uint64_t offset, const void* from, size_t count) {
  return file_.IoOp(Fdisk::kWrite, offset / GetBlockSize(), const_cast<void*>(from),
                    count / GetBlockSize());
}

Common::Error ImageDisk::Flush() {
  return file_.IoOp(Fdisk::kFlush, 0, nullptr, 0);
}

}  // namespace Simulated
