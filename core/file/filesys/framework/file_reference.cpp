/*
 * Each stream checks and counts its sharing claims on the file when it is made, then passes work
 * at its own position to the file object through the driver's Run, whose returned error lands in
 * lastError. While an error is pending, operations do nothing, except that GetSize still asks. A
 * read that reaches the range left over by ScheduleReadAhead orders the next run of it on the way.
 * The last writer to go saves the file.
 */
#include "core/file/filesys/framework/file_reference.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/errors.h"

namespace {

constexpr const Common::StoredSource& kHere = kFileSystemSource;

}  // namespace

FileSystemDriver::FileReference* FileSystemDriver::CreateFileReference(FilePtr file, bool write,
                                                                       bool shareWrite) {
  return new FileReference(*this, std::move(file), write, shareWrite);
}

FileSystemDriver::FileReference::FileReference(FileSystemDriver& driver, FilePtr file, bool write,
                                               bool shareWrite)
    : driver_(&driver), file_(std::move(file)), write_(write), share_write_(shareWrite) {
  // A stream that doesn't share writing and writes itself needs the file alone.
  if (write) {
    // A writer that shares yields only to streams that deny writing, one that doesn't share yields
    // to any stream. Both checks come before the counters change, because a constructor that
    // throws gets no destructor call to undo them.
    if (shareWrite ? file_->write_denials_ : file_->streams_) {
      throw Common::Error(kHere.Stored(1173), Common::kOpenFailed);
    }
  } else if (file_->writers_ && (!shareWrite || file_->write_denials_)) {
    throw Common::Error(kHere.Stored(1178), Common::kOpenFailed);
  }
  ++file_->streams_;
  if (write && file_->writers_++ == 0) driver.KeepUntilSaved(*file_);
  if (!shareWrite) ++file_->write_denials_;
}

FileSystemDriver::FileReference::~FileReference() {
  --file_->streams_;
  if (!share_write_) --file_->write_denials_;
  if (write_ && --file_->writers_ == 0) {
    // The caller can't read lastError of a stream that is being destroyed, so a failed save goes
    // to the driver.
    const Common::Error error = driver_->Run([&] { driver_->Save(*file_); });
    if (error.Code() != 0) driver_->KeepFailure(error);
  }
  driver_->Run([&] { file_.reset(); });
}

template <class Operation>
void FileSystemDriver::FileReference::Run(Operation&& operation) {
  if (HasError()) return;
  lastError = driver_->Run(operation);
}

void FileSystemDriver::FileReference::Read(void* to, uint32_t count, uint32_t* got) {
  *got = 0;
  const uint64_t ahead_end = ahead_start_ + ahead_length_;
  if (position_ < ahead_end && position_ + count > ahead_start_) {
    // At position 100 with count 50 and a leftover range from 120 to 400, this reads 20 bytes,
    // orders read-ahead from 120 for 280 bytes, then reads the other 30.
    const uint64_t start = std::max(position_, ahead_start_);
    const auto before = uint32_t(start - position_);
    Run([&] {
      if (before) file_->Read(to, position_, before, got);
      if (*got == before) ScheduleReadAhead(start, ahead_end - start);
    });
    // After a short first part the second read asks for 0 bytes, so the data handed out has no
    // gap.
    if (*got < before) count = *got;
  }
  uint32_t rest = 0;
  Run([&] { file_->Read(static_cast<char*>(to) + *got, position_ + *got, count - *got, &rest); });
  *got += rest;
  position_ += *got;
}

void FileSystemDriver::FileReference::ScheduleReadAhead(uint64_t offset, uint64_t length) {
  // Cleared first, so that no early return or error leaves an old range behind.
  ahead_start_ = ahead_length_ = 0;
  if (!driver_->ReadsAhead()) return;
  if (length == 0 || int64_t(length) < 0 || int64_t(offset) < 0) return;
  const uint32_t block_size = driver_->BlockSize();
  const uint64_t in_block = offset % block_size;
  const uint64_t blocks = (length + in_block + block_size - 1) / block_size;
  uint64_t first, count;
  try {
    file_->GetPhysLocation(offset - in_block, &first, &count);
  } catch (const Common::Error& error) {
    const uint32_t code = error.Code();
    if (code == Common::kNotSupported.code || code == Common::kEndOfFile.code) return;
    throw;
  }
  if (count == 0) return;
  count = std::min(count, blocks);
  // A hole has no blocks to fetch and counts as taken in full.
  const uint64_t taken = first == kHole ? count : driver_->PrefetchBlocks(first, count);
  if (taken == 0 || taken >= blocks) return;
  // With 4096-byte blocks, offset 5000 and length 10000, in_block is 904 and blocks is 3. If 2 are
  // taken, 7288 bytes are covered, and 2712 bytes from 12288 stay for a later read.
  const uint64_t covered = taken * block_size - in_block;
  ahead_start_ = offset + covered;
  ahead_length_ = length - covered;
}

void FileSystemDriver::FileReference::Write(const void* from, uint32_t count, uint32_t* written) {
  *written = 0;
  // Without this return, the step below would take away a kDiskFull that was pending before the
  // call.
  if (HasError()) return;
  const auto write = [&] {
    uint32_t done = 0;
    Run([&] {
      driver_->BeginChange();
      file_->Write(static_cast<const char*>(from) + *written, position_, count - *written, &done);
    });
    *written += done;
    position_ += done;
    // The short count tells of a full disk.
    if (lastError.Code() == Common::kDiskFull.code) TakeError();
  };
  write();
  // One more try, and only if the driver could free space; it goes on behind what is already
  // written.
  if (*written < count && !HasError() && driver_->FreeSpace()) write();
}

void FileSystemDriver::FileReference::Flush() {
  Run([&] { driver_->Flush(); });
}

void FileSystemDriver::FileReference::Truncate(uint64_t size) {
  if (HasError()) return;
  lastError = driver_->RunWithSpace([&] {
    driver_->BeginChange();
    file_->Truncate(size);
  });
}

uint64_t FileSystemDriver::FileReference::GetSize() {
  uint64_t size = 0;
  const Common::Error error = driver_->Run([&] { size = file_->Size(); });
  if (!HasError()) lastError = error;
  return size;
}

uint64_t FileSystemDriver::FileReference::Seek(uint64_t position) {
  if (!HasError()) position_ = position;
  return position_;
}

uint64_t FileSystemDriver::FileReference::SeekCur(int64_t delta) {
  return Seek(position_ + delta);
}

uint64_t FileSystemDriver::FileReference::SeekEnd(int64_t delta) {
  // If GetSize fails, its error is pending by the time Seek runs, and the position stays.
  return Seek(GetSize() + delta);
}

void FileSystemDriver::FileReference::IOCTL(ioctl_request* request) {
  if (HasError()) return;
  lastError = driver_->RunWithSpace([&] {
    switch (request->code) {
      case RequestCode("GSEC"): {
        auto& location = static_cast<FileLocationRequest&>(*request);
        file_->GetPhysLocation(position_, &location.first_block, &location.block_count);
        location.flag = false;
        break;
      }
      case RequestCode("ADVS"): {
        const auto& range = static_cast<ReadAheadRequest&>(*request);
        if (range.mode == 1) ScheduleReadAhead(range.offset, range.length);
        break;
      }
      case RequestCode("DFRG"):
      case RequestCode("SFTM"):
        if (!write_) throw Common::Error(kHere.Stored(1381, "IOCTL"), Common::kReadOnly);
        driver_->BeginChange();
        [[fallthrough]];
      default:
        file_->IOCTL(request);
    }
  });
}
