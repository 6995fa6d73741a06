/*
 * Supplies the behaviour that a driver's files and directories have until the driver overrides it.
 * Operations either raise one of two errors, read-only or not supported, or lead to a more basic
 * operation. Lookups by identifier turn into lookups by name, and opening by name goes through a
 * cursor, so a driver has to write just the pure virtual ones.
 */
#include "core/file/filesys/framework/driver_objects.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/errors.h"

namespace {

// A default argument is evaluated where the call stands, so `function` names the operation that
// was refused, such as "Write", and not this helper.
[[noreturn]] void RaiseReadOnly(const char* function = __builtin_FUNCTION()) {
  throw Common::Error(kFileSystemHeaderSource.Stored(0, function), Common::kReadOnly);
}

// Being noreturn, it also lets functions with a result end without a return statement.
[[noreturn]] void RaiseUnsupported(uint32_t line, const char* function = __builtin_FUNCTION()) {
  throw Common::Error(kFileSystemHeaderSource.Stored(line, function), Common::kNotSupported);
}

}  // namespace

void FileSystemDriver::FileObject::Write(const void*, uint64_t, uint32_t, uint32_t*) {
  RaiseReadOnly();
}

void FileSystemDriver::FileObject::Truncate(uint64_t) {
  RaiseReadOnly();
}

void FileSystemDriver::FileObject::SetTime(int64_t, int64_t, int64_t) {
  RaiseReadOnly();
}

// The code alone tells which structure the request really is, so a caller must pair "ALCM" with
// AllocationMapRequest and "SFTM" with SetTimesRequest. The map then belongs to the request.
void FileSystemDriver::FileObject::IOCTL(ioctl_request* request) {
  if (request->code == RequestCode("ALCM")) {
    auto& range = static_cast<AllocationMapRequest&>(*request);
    range.map = GetAllocationMap(range.offset, range.length);
  } else if (request->code == RequestCode("SFTM")) {
    const auto& times = static_cast<SetTimesRequest&>(*request);
    SetTime(times.modification, times.creation, times.access);
  } else {
    throw Common::Error(kFileSystemSource.Stored(1448), Common::kNotSupported);
  }
}

// Also the answer to "ALCM" for a driver without a map, since IOCTL calls this.
std::unique_ptr<uint8_t[]> FileSystemDriver::FileObject::GetAllocationMap(uint64_t, uint64_t) {
  RaiseUnsupported(203);
}

std::unique_ptr<FileSystemDriver::BackupObject> FileSystemDriver::FileObject::Backup(uint32_t) {
  RaiseUnsupported(206);
}

std::unique_ptr<file_restore_object> FileSystemDriver::FileObject::Restore(uint32_t) {
  RaiseUnsupported(210);
}

uint64_t FileSystemDriver::DirectoryObject::FindSubdir(IteratorObject& entry) {
  return FindSubdir(entry.FileName());
}

std::unique_ptr<FileSystemDriver::IteratorObject> FileSystemDriver::DirectoryObject::GetIterator(
    const file_identifier& id) {
  return GetIterator(id.Name());
}

FilePtr FileSystemDriver::DirectoryObject::Open(const std::u16string& name) {
  // The temporary cursor lives until Open returns, so an override of Open mustn't keep the
  // pointer.
  return Open(GetIterator(name).get());
}

// Goes by name to the overload above, so a driver that overrides that one changes this one too.
FilePtr FileSystemDriver::DirectoryObject::Open(const file_identifier& id) {
  return Open(id.Name());
}

FilePtr FileSystemDriver::DirectoryObject::Create(const std::u16string&) {
  RaiseReadOnly();
}

void FileSystemDriver::DirectoryObject::Remove(const std::u16string&) {
  RaiseReadOnly();
}

void FileSystemDriver::DirectoryObject::RemoveDir(const std::u16string&) {
  RaiseReadOnly();
}

void FileSystemDriver::DirectoryObject::RemoveEntry(IteratorObject& entry) {
  // Copied first, because the text belongs to the cursor while the removal changes the directory
  // under it.
  const std::u16string name = entry.FileName();
  // Types from kDirectory upwards count as directories, the same test as in
  // FileSystemDriver::RemoveEntry.
  entry.FileType() < kDirectory ? Remove(name) : RemoveDir(name);
}

void FileSystemDriver::DirectoryObject::CreateDir(const std::u16string&) {
  RaiseReadOnly();
}

void FileSystemDriver::DirectoryObject::Rename(const std::u16string&, DirectoryObject*,
                                               const std::u16string&) {
  RaiseReadOnly();
}

// RenameFile comes here after Rename raised kAlreadyExists. A driver whose Rename can raise that
// needs its own Replace, or the user gets the read-only error instead.
void FileSystemDriver::DirectoryObject::Replace(const std::u16string&, DirectoryObject*,
                                                const std::u16string&) {
  RaiseReadOnly();
}

void FileSystemDriver::DirectoryObject::CreateHardLink(const std::u16string&, DirectoryObject*,
                                                       const std::u16string&) {
  RaiseReadOnly();
}

void FileSystemDriver::DirectoryObject::CreateSymLink(const std::u16string&,
                                                      const std::u16string&) {
  RaiseReadOnly();
}

void FileSystemDriver::DirectoryObject::SetDOSAttributes(const std::u16string&, uint32_t) {
  RaiseReadOnly();
}

uint32_t FileSystemDriver::DirectoryObject::GetReparsePoint(const char16_t*, void*, uint32_t) {
  RaiseUnsupported(293);
}

void FileSystemDriver::DirectoryObject::SetRawSecurity(const std::u16string&, const void*,
                                                       uint32_t) {
  RaiseUnsupported(299);
}

void FileSystemDriver::DirectoryObject::SetUnixPermissions(const std::u16string&, uint32_t) {
  RaiseUnsupported(306);
}

void FileSystemDriver::DirectoryObject::SetUnixOwner(const std::u16string&, uint32_t, uint32_t) {
  RaiseUnsupported(311);
}

// Raises kNotSupported, unlike SetTime of an open file, which raises kReadOnly. Callers that tell
// the two apart must expect both.
void FileSystemDriver::DirectoryObject::SetTime(const std::u16string&, int64_t, int64_t, int64_t) {
  RaiseUnsupported(316);
}

void FileSystemDriver::DirectoryObject::CreateDeviceNode(const std::u16string&, uint32_t, uint32_t,
                                                         uint32_t, uint32_t) {
  RaiseUnsupported(323);
}

void FileSystemDriver::DirectoryObject::SetShortName(const std::u16string&, const char16_t*) {
  RaiseUnsupported(327);
}

std::unique_ptr<FileSystemDriver::BackupObject> FileSystemDriver::DirectoryObject::Backup(
    IteratorObject*, uint32_t) {
  RaiseUnsupported(331);
}

std::unique_ptr<file_restore_object> FileSystemDriver::DirectoryObject::Restore(uint32_t) {
  RaiseUnsupported(335);
}
