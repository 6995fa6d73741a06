#include "tests/simulated/disk.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <system_error>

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
    return failure == failures_.end() ? Common::NoError : EfiStatus2FdiskError(efi::kDeviceError);
  }
  const uint64_t blocks = GetLastBlock() + 1;
  if (first_block >= blocks || block_count > blocks - first_block) {
    return EfiStatus2FdiskError(efi::kInvalidParameter);
  }
  if (operation == Fdisk::kWrite && write_protected) {
    return EfiStatus2FdiskError(efi::kWriteProtected);
  }
  if (operation == Fdisk::kWrite && ++writes_ >= refused_write_ && refused_write_ &&
      (writes_ == refused_write_ || refuse_all_after_)) {
    return EfiStatus2FdiskError(efi::kDeviceError);
  }
  uint64_t moved = block_count;
  if (failure != failures_.end()) moved = failure->second ? block_count / 2 : 0;
  const uint64_t offset = first_block * GetBlockSize();
  const uint64_t size = moved * GetBlockSize();
  if (operation == Fdisk::kRead) {
    Read(offset, buffer, size);
  } else {
    Write(offset, buffer, size);
    if (logs_writes) log.push_back({offset, std::string(static_cast<const char*>(buffer), size)});
  }
  bytes_moved += size;
  return failure == failures_.end() ? Common::NoError : EfiStatus2FdiskError(efi::kDeviceError);
}

MemoryDisk::MemoryDisk(std::string contents, uint32_t block_size) : bytes(std::move(contents)) {
  SetSize(block_size, bytes.size() / block_size - 1);
}

void MemoryDisk::Read(uint64_t offset, void* to, size_t count) {
  memcpy(to, bytes.data() + offset, count);
}

void MemoryDisk::Write(uint64_t offset, const void* from, size_t count) {
  memcpy(bytes.data() + offset, from, count);
}

ChangedDisk::ChangedDisk(const MemoryDisk& before) : before_(before.bytes) {
  SetSize(before.GetBlockSize(), before.GetLastBlock());
}

std::string ChangedDisk::Bytes() const {
  std::string bytes = before_;
  for (const auto& [offset, piece] : pieces_) bytes.replace(offset, piece.size(), piece);
  return bytes;
}

void ChangedDisk::Read(uint64_t offset, void* to, size_t count) {
  memcpy(to, before_.data() + offset, count);
  const uint64_t end = offset + count;
  for (auto next = pieces_.lower_bound(offset - offset % kPiece);
       next != pieces_.end() && next->first < end; ++next) {
    const uint64_t from = std::max(offset, next->first);
    memcpy(static_cast<char*>(to) + (from - offset), &next->second[from - next->first],
           std::min(end, next->first + next->second.size()) - from);
  }
}

void ChangedDisk::Write(uint64_t offset, const void* from, size_t count) {
  for (size_t done = 0; done < count;) {
    const size_t skipped = (offset + done) % kPiece;
    const uint64_t start = offset + done - skipped;
    std::string& piece = pieces_[start];
    if (piece.empty()) piece = before_.substr(start, kPiece);
    const size_t moved = std::min(count - done, kPiece - skipped);
    memcpy(&piece[skipped], static_cast<const char*>(from) + done, moved);
    done += moved;
  }
}

namespace {

[[noreturn]] void RaiseSystemError(const std::string& what) {
  throw std::system_error(errno, std::generic_category(), what);
}

}  // namespace

ImageDisk::ImageDisk(const std::string& path, uint32_t block_size)
    : file_(open(path.c_str(), O_RDWR | O_CLOEXEC)) {
  if (file_ < 0) {
    file_ = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    write_protected = true;
  }
  if (file_ < 0) RaiseSystemError(path);
  SetSize(block_size, uint64_t(lseek(file_, 0, SEEK_END)) / block_size - 1);
}

ImageDisk::~ImageDisk() {
  close(file_);
}

void ImageDisk::Read(uint64_t offset, void* to, size_t count) {
  for (size_t done = 0; done < count;) {
    const ssize_t got = pread(file_, static_cast<char*>(to) + done, count - done, offset + done);
    if (got <= 0) RaiseSystemError("image");
    done += size_t(got);
  }
}

void ImageDisk::Write(uint64_t offset, const void* from, size_t count) {
  for (size_t done = 0; done < count;) {
    const ssize_t written =
        pwrite(file_, static_cast<const char*>(from) + done, count - done, offset + done);
    if (written <= 0) RaiseSystemError("image");
    done += size_t(written);
  }
}

}  // namespace Simulated
