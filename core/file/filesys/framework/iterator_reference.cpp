/*
 * The cursor forwards each question to the driver's own iterator object inside the driver's Run
 * and keeps the first error until the caller takes it. The object's presence is the state that
 * counts: once Next finds no further entry or fails, Close destroys it and the cursor stays at its
 * end. From then on getters return their fallback answers, and Next and IOCTL report kEndOfFile
 * unless an error is already pending.
 */
#include "core/file/filesys/framework/iterator_reference.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/errors.h"

namespace {

constexpr const Common::StoredSource& kHere = kFileSystemSource;

}  // namespace

FileSystemDriver::IteratorReference* FileSystemDriver::CreateIteratorReference(
    std::unique_ptr<IteratorObject> object) {
  return new IteratorReference(*this, std::move(object));
}

FileSystemDriver::IteratorReference::IteratorReference(FileSystemDriver& driver,
                                                       std::unique_ptr<IteratorObject> object)
    : driver_(&driver), object_(std::move(object)) {
  // An empty directory thus shows up as a pending kEndOfFile before the first call of Next.
  if (!object_) lastError = Common::Error(kFileSystemHeaderSource.Stored(355), Common::kEndOfFile);
}

FileSystemDriver::IteratorReference::~IteratorReference() {
  Close();
}

void FileSystemDriver::IteratorReference::Close() {
  // The object is destroyed inside Run, and the result is dropped so that lastError keeps what the
  // caller set. Calling this again on an empty pointer does no harm, as the destructor does after
  // Next has closed the cursor.
  driver_->Run([&] { object_.reset(); });
}

FileSystemDriver::IteratorObject* FileSystemDriver::IteratorReference::GetObject() const {
  // Raises instead of setting lastError, so callers need to be where a Common::Error is caught, or
  // ask IsAtEnd first.
  if (!object_) throw Common::Error(kHere.Stored(1472), Common::kEndOfFile);
  return object_.get();
}

void FileSystemDriver::IteratorReference::Next() {
  if (HasError()) return;
  if (!object_) {
    lastError = Common::Error(kHere.Stored(1482), Common::kEndOfFile);
    return;
  }
  bool moved = false;
  lastError = driver_->Run([&] { moved = object_->Next(); });
  // `moved` is still false both at the end and after a failure. Either way the object goes; a
  // failure keeps its own error, and only a plain end becomes kEndOfFile.
  if (moved) return;
  Close();
  if (!HasError()) lastError = Common::Error(kHere.Stored(1493), Common::kEndOfFile);
}

void FileSystemDriver::IteratorReference::IOCTL(ioctl_request* request) {
  if (HasError()) return;
  if (!object_) {
    lastError = Common::Error(kHere.Stored(1510), Common::kEndOfFile);
  } else if (request->code == RequestCode("GPHL")) {
    auto& location = static_cast<EntryLocationRequest&>(*request);
    lastError = driver_->Run([&] { location.first_block = object_->StartSector(); });
  } else if (request->code == RequestCode("GRSQ")) {
    auto& security = static_cast<EntrySecurityRequest&>(*request);
    // The object fills the request's buffer pointer and returns the length, so both belong
    // together only when no error was set.
    lastError = driver_->Run([&] { security.length = object_->GetRawSecurity(security.data); });
  } else {
    lastError = Common::Error(kHere.Stored(1543), Common::kNotSupported);
  }
}

template <class Result>
Result FileSystemDriver::IteratorReference::Ask(Result (IteratorObject::*getter)(), Result answer,
                                                uint32_t line, const char* function) {
  // `answer` comes in as the fallback and is overwritten only if the getter returns. After Next
  // has run off the end, Size() gives 0 and the pending kEndOfFile stays; once that is taken, the
  // next getter sets a new one under its own line and function name.
  Common::Error error;
  if (object_) {
    error = driver_->Run([&] { answer = (object_.get()->*getter)(); });
  } else if (!HasError()) {
    error = Common::Error(kHere.Stored(line, function), Common::kEndOfFile);
  }
  // An older error wins, although the getter has been asked all the same.
  if (!HasError()) lastError = error;
  return answer;
}

file_identifier* FileSystemDriver::IteratorReference::GetIdentifier() {
  // The unique_ptr owns the identifier on its way through Ask; release() then hands it to the
  // caller, who gets null on a failure.
  return Ask(&IteratorObject::GetIdentifier, std::unique_ptr<file_identifier>(), 1577).release();
}

const char16_t* FileSystemDriver::IteratorReference::FileName() {
  // The result type is spelled out because nullptr, like the 0 in other getters, would deduce a
  // type different from the getter's.
  return Ask<const char16_t*>(&IteratorObject::FileName, nullptr, 1578);
}

const char16_t* FileSystemDriver::IteratorReference::ShortName() {
  return Ask<const char16_t*>(&IteratorObject::ShortName, nullptr, 1579);
}

uint64_t FileSystemDriver::IteratorReference::Size() {
  return Ask<uint64_t>(&IteratorObject::Size, 0, 1580);
}

uint64_t FileSystemDriver::IteratorReference::SizeOnDisk() {
  return Ask<uint64_t>(&IteratorObject::SizeOnDisk, 0, 1581);
}

uint32_t FileSystemDriver::IteratorReference::FileType() {
  return Ask<uint32_t>(&IteratorObject::FileType, 0, 1582);
}

int64_t FileSystemDriver::IteratorReference::ModificationTime() {
  return Ask<int64_t>(&IteratorObject::ModificationTime, 0, 1583);
}

int64_t FileSystemDriver::IteratorReference::StatusChangeTime() {
  return Ask<int64_t>(&IteratorObject::StatusChangeTime, 0, 1584);
}

int64_t FileSystemDriver::IteratorReference::CreationTime() {
  return Ask<int64_t>(&IteratorObject::CreationTime, 0, 1585);
}

int64_t FileSystemDriver::IteratorReference::AccessTime() {
  return Ask<int64_t>(&IteratorObject::AccessTime, 0, 1586);
}

uint32_t FileSystemDriver::IteratorReference::DOSAttributes() {
  return Ask<uint32_t>(&IteratorObject::DOSAttributes, 0xFFFFFFFF, 1587);
}

uint32_t FileSystemDriver::IteratorReference::UnixPermissions() {
  return Ask<uint32_t>(&IteratorObject::UnixPermissions, 0xFFFFFFFF, 1588);
}

bool FileSystemDriver::IteratorReference::IsHidden() {
  // An entry that can't be asked counts as hidden.
  return Ask<bool>(&IteratorObject::IsHidden, true, 1589);
}

uint32_t FileSystemDriver::IteratorReference::HardLinkCount() {
  return Ask<uint32_t>(&IteratorObject::HardLinkCount, 1, 1590);
}

uint64_t FileSystemDriver::IteratorReference::InodeId() {
  return Ask<uint64_t>(&IteratorObject::InodeId, 0, 1591);
}

uint32_t FileSystemDriver::IteratorReference::OwnerID() {
  // The fallback isn't 0, because 0 is a real user ID, that of root.
  return Ask<uint32_t>(&IteratorObject::OwnerID, 0xFFFFFFFF, 1592);
}

uint32_t FileSystemDriver::IteratorReference::GroupID() {
  return Ask<uint32_t>(&IteratorObject::GroupID, 0xFFFFFFFF, 1593);
}

uint32_t FileSystemDriver::IteratorReference::DeviceMajor() {
  return Ask<uint32_t>(&IteratorObject::DeviceMajor, 0, 1594);
}

uint32_t FileSystemDriver::IteratorReference::DeviceMinor() {
  return Ask<uint32_t>(&IteratorObject::DeviceMinor, 0, 1595);
}

const char16_t* FileSystemDriver::IteratorReference::SymbolicLinkTarget() {
  return Ask<const char16_t*>(&IteratorObject::SymbolicLinkTarget, nullptr, 1596);
}

void FileSystemDriver::RootSelfIterator::Next() {
  FailUnsupported(kHere.Stored(1612));
}
