#include "core/file/filesys/framework/file_reference.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/errors.h"

namespace {

constexpr const Common::SourceFile& kHere = kFileSystemSource;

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
    if (shareWrite ? file_->write_denials_ : file_->streams_) {
      throw Common::Error(kHere.Stored(1173), Common::kOpenFailed);
    }
  } else if (file_->writers_ && (!shareWrite || file_->write_denials_)) {
    throw Common::Error(kHere.Stored(1178), Common::kOpenFailed);
  }
  ++file_->streams_;
  if (write && file_->writers_++ == 0) file_->MoveToFront(driver.written_files_);
  if (!shareWrite) ++file_->write_denials_;
}

FileSystemDriver::FileReference::~FileReference() {
  --file_->streams_;
  if (!share_write_) --file_->write_denials_;
  if (write_ && --file_->writers_ == 0) {
    file_->unlink();
    driver_->KeepFailure(driver_->Run([&] { file_->Flush(); }));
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
  Run([&] { file_->Read(to, position_, count, got); });
  position_ += *got;
}

void FileSystemDriver::FileReference::Write(const void* from, uint32_t count, uint32_t* written) {
  *written = 0;
  if (HasError()) return;
  Run([&] {
    driver_->BeginChange();
    file_->Write(from, position_, count, written);
  });
  position_ += *written;
  // The short count tells of a full disk.
  if (lastError.Code() == Common::kDiskFull.code) TakeError();
}

void FileSystemDriver::FileReference::Flush() {
  Run([&] { driver_->Flush(); });
}

void FileSystemDriver::FileReference::Truncate(uint64_t size) {
  Run([&] {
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
  return Seek(GetSize() + delta);
}

void FileSystemDriver::FileReference::IOCTL(ioctl_request* request) {
  Run([&] {
    switch (request->code) {
      case RequestCode("GSEC"): {
        auto& location = static_cast<FileLocationRequest&>(*request);
        file_->GetPhysLocation(position_, &location.first_block, &location.block_count);
        location.flag = false;
        break;
      }
      case RequestCode("ADVS"):  // an advice to read ahead, which no disk here takes
        break;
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
