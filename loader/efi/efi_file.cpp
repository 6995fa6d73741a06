#include "loader/efi/efi_file.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/fdisk/efi_status.h"
#include "loader/efi/errors.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/efi_file"};

constexpr uint32_t kLargestRead = 1 << 20;  // a firmware call that the disk can answer in one piece

constexpr uint64_t kFailed = ~uint64_t{0};
constexpr bool IsPosition(uint64_t position) {
  return position >> 63 == 0;
}

}  // namespace

// With a success status the failure has no cause.
void EfiFile::Fail(const Common::ErrorLocation& at, const Common::Failure& failure,
                   efi::Status status) {
  lastError = Common::Error(at, failure);
  if (efi::IsError(status)) lastError.SetInner(EfiStatus2FdiskError(status));
}

bool EfiFile::Checks() {
  if (HasError()) return false;
  if (!file_) Fail(kHere.At(), Common::kFileNotFound, efi::kSuccess);
  return file_ != nullptr;
}

void EfiFile::Read(void* to, uint32_t count, uint32_t* got) {
  if (!Checks()) return;
  *got = 0;
  for (;;) {
    const efi::Uintn chunk = std::min(count, kLargestRead);
    efi::Uintn size = chunk;
    const efi::Status status = file_->Read(file_.get(), &size, static_cast<char*>(to) + *got);
    if (efi::IsError(status)) return Fail(kHere.At(), Common::kReadFailed, status);
    *got += size;
    count -= size;
    if (count == 0 || size != chunk) return;
  }
}

void EfiFile::Write(const void* from, uint32_t count, uint32_t* written) {
  if (!Checks()) return;
  *written = 0;
  efi::Uintn size = count;
  const efi::Status status = file_->Write(file_.get(), &size, from);
  if (efi::IsError(status)) return Fail(kHere.At(), Common::kWriteFailed, status);
  *written = size;
}

void EfiFile::Flush() {
  if (!Checks()) return;
  const efi::Status status = file_->Flush(file_.get());
  if (efi::IsError(status)) Fail(kHere.At(), Common::kWriteFailed, status);
}

uint64_t EfiFile::GetPosition() {
  if (!Checks()) return kFailed;
  uint64_t position = 0;
  const efi::Status status = file_->GetPosition(file_.get(), &position);
  if (!efi::IsError(status) && IsPosition(position)) return position;
  Fail(kHere.At(), Common::kSeekFailed, status);
  return kFailed;
}

uint64_t EfiFile::Seek(uint64_t position) {
  if (!Checks()) return kFailed;
  const efi::Status status =
      IsPosition(position) ? file_->SetPosition(file_.get(), position) : efi::kSuccess;
  if (!efi::IsError(status) && IsPosition(position)) return position;
  Fail(kHere.At(), Common::kSeekFailed, status);
  return kFailed;
}

uint64_t EfiFile::SeekCur(int64_t delta) {
  return Seek(GetPosition() + uint64_t(delta));
}

uint64_t EfiFile::SeekEnd(int64_t delta) {
  if (!Checks()) return kFailed;
  const efi::Status status = file_->SetPosition(file_.get(), efi::kEndOfFilePosition);
  if (efi::IsError(status)) {
    Fail(kHere.At(), Common::kSeekFailed, status);
    return kFailed;
  }
  const uint64_t end = GetPosition();
  return delta == 0 ? end : Seek(end + uint64_t(delta));
}

void EfiFile::Truncate(uint64_t) {
  Fail(kHere.At(), Common::kNotSupported, efi::kSuccess);
}

void EfiFile::Delete() {
  if (!Checks()) return;
  efi::File* file = file_.release();  // the firmware closes it, whatever it answers
  // A file that stays is answered with a mere warning.
  if (const efi::Status status = file->Delete(file); status != efi::kSuccess)
    throw Common::Error(kFileSource.Stored(345, "Delete"), Common::kDeleteFailed,
                        EfiStatus2FdiskError(status));
}

void EfiFile::Rename(const std::u16string& name) {
  FileDescription description = Describe(file_, kHere.At());
  description.name = name;
  Redescribe(file_, description, kHere.At(), Common::kRenameFailed);
}

void EfiFile::Resize(uint64_t size) {
  FileDescription description = Describe(file_, kHere.At());
  description.size = size;
  Redescribe(file_, description, kHere.At(), Common::kDiskFull);
}

uint64_t EfiFile::GetAttributes() {
  return Describe(file_, kHere.At()).attributes;
}

void EfiFile::SetAttributes(uint64_t attributes) {
  FileDescription description = Describe(file_, kHere.At());
  description.attributes = attributes;
  Redescribe(file_, description, kHere.At(), Common::kWriteFailed);
}

}  // namespace EfiLoader
