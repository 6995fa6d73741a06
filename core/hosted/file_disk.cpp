#include "core/hosted/file_disk.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/fdisk/efi_status.h"
#include "platform/uefi/status.h"

namespace Hosted {
namespace {

constexpr Common::SourceFile kHere{"core/hosted/file_disk"};

// The error with what the system says of it, in English as all messages are.
Common::Error WithCause(Common::Error error, const Common::ErrorLocation& at, int number) {
  error.SetInner(Common::Error(at, uint32_t(number), strerrordesc_np(number)));
  return error;
}

Common::Error DiskError(const Common::ErrorLocation& at, efi::Status status, int number) {
  return WithCause(Fdisk::StatusError(at, status), at, number);
}

Common::Error OpenError(const Common::ErrorLocation& at, const std::string& path, int number) {
  std::u16string text;
  Common::Utf8ToUtf16(text, path.c_str());
  return WithCause(Common::CreatePathError(at, Common::kOpenFailed, text.c_str()), at, number);
}

}  // namespace

FileDisk::FileDisk(const std::string& path, uint32_t image_sector_size) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) throw OpenError(kHere.At(), path, errno);
  const bool is_device = S_ISBLK(status.st_mode);
  if (!is_device && !S_ISREG(status.st_mode)) throw OpenError(kHere.At(), path, ENOTBLK);

  file_ = open(path.c_str(), O_RDWR | O_CLOEXEC | (is_device ? O_EXCL : 0));
  if (file_ < 0) {
    protection_ = errno;
    file_ = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  } else if (!is_device) {
    struct flock whole_image {};
    whole_image.l_type = F_WRLCK;
    // Any other failure means that the image lies where there are no locks.
    if (fcntl(file_, F_OFD_SETLK, &whole_image) != 0 && errno == EAGAIN) protection_ = EBUSY;
  }
  if (file_ < 0) throw OpenError(kHere.At(), path, errno);

  int sector_size = int(image_sector_size);
  if (is_device) ioctl(file_, BLKSSZGET, &sector_size);
  const int64_t size = lseek(file_, 0, SEEK_END);
  if (size < sector_size) {
    close(file_);
    throw OpenError(kHere.At(), path, ENOMEDIUM);
  }
  SetSize(uint32_t(sector_size), uint64_t(size / sector_size - 1));
}

FileDisk::~FileDisk() {
  close(file_);
}

Common::Error FileDisk::IoOp(uint32_t operation, uint64_t first_block, void* buffer,
                             uint64_t block_count, uint32_t) {
  if (operation == Fdisk::kFlush) return Flush();
  if (operation != Fdisk::kRead && operation != Fdisk::kWrite) {
    return Common::Error(kHere.At(), Common::kNotSupported);
  }
  // A write past the end would make an image longer.
  const uint64_t blocks = GetLastBlock() + 1;
  if (first_block > blocks || block_count > blocks - first_block) {
    return Fdisk::StatusError(kHere.At(), efi::kInvalidParameter);
  }
  if (operation == Fdisk::kWrite && protection_) {
    return DiskError(kHere.At(), efi::kWriteProtected, protection_);
  }
  return Move(operation, first_block * GetBlockSize(), buffer, block_count * GetBlockSize());
}

Common::Error FileDisk::Move(uint32_t operation, uint64_t offset, void* buffer, uint64_t size) {
  constexpr uint64_t kMostAtOnce = 1 << 30;  // the system takes less than 2 GiB
  auto* bytes = static_cast<char*>(buffer);
  while (size) {
    const auto count = size_t(std::min(size, kMostAtOnce));
    const ssize_t moved = operation == Fdisk::kRead ? pread(file_, bytes, count, off_t(offset))
                                                    : pwrite(file_, bytes, count, off_t(offset));
    if (moved > 0) {
      bytes += moved;
      offset += uint64_t(moved);
      size -= uint64_t(moved);
    } else if (moved == 0) {  // somebody has made the image shorter
      return DiskError(kHere.At(), efi::kDeviceError, ENODATA);
    } else if (errno == EPERM) {  // a device with a lock, which opens for writing all the same
      return DiskError(kHere.At(), efi::kWriteProtected, errno);
    } else if (errno != EINTR) {
      return DiskError(kHere.At(), efi::kDeviceError, errno);
    }
  }
  return Common::NoError;
}

// The system tells only once that it has lost what was written. So a flush that failed stays
// failed.
Common::Error FileDisk::Flush() {
  while (!flush_failure_ && fdatasync(file_) != 0) {
    if (errno != EINTR) flush_failure_ = errno;
  }
  return flush_failure_ ? DiskError(kHere.At(), efi::kDeviceError, flush_failure_)
                        : Common::NoError;
}

}  // namespace Hosted
