#include "core/file/directory.h"

#include "core/common/file_errors.h"

using Common::Error;
using Common::kNotSupported;

namespace {

constexpr Common::SourceFile kHere{"core/file/dir"};
constexpr Common::SourceFile kInterface{"core/include/file/dir"};

}  // namespace

// A directory replaces a pending error, unlike a stream, which keeps its first one.

i_dir* i_dir::OpenSpecialDir() {
  lastError = Error(kInterface.Stored(180), kNotSupported);
  return nullptr;
}

i_dir* si_dir::OpenSpecialDir() {
  lastError = Error(kInterface.Stored(278), kNotSupported);
  return nullptr;
}

i_dir* ri_dir::OpenSpecialDir() {
  lastError = Error(kInterface.Stored(292), kNotSupported);
  return nullptr;
}

i_dir* rio_dir::OpenSpecialDir() {
  lastError = Error(kInterface.Stored(336), kNotSupported);
  return nullptr;
}

void i_dir::GetDriveSize(uint64_t* total, uint64_t* free, uint64_t* available) {
  *total = *free = *available = 0;
  lastError = Error(kHere.Stored(26), kNotSupported);
}

void i_dir::GetVolumeLabel(char16_t* buffer, uint32_t capacity) {
  if (capacity) *buffer = 0;
  lastError = Error(kHere.Stored(34), kNotSupported);
}

void i_dir::IOCTL(ioctl_request*) {
  lastError = Error(kInterface.Stored(196), kNotSupported);
}

void rio_dir::IOCTL(ioctl_request* request) {
  i_dir::IOCTL(request);
}

void i_dir::EnableNotification() {
  lastError = Error(kInterface.Stored(198), kNotSupported);
}

std::pair<i_dir*, file_identifier*> i_dir::ResolveSymLinks(const file_identifier* id) {
  i_dir* directory = OpenDir(u".");
  if (!directory || !id) return {directory, nullptr};
  if (file_identifier* copy = id->Clone()) return {directory, copy};
  delete directory;
  lastError = Error(kHere.Stored(48), Common::kNotEnoughMemory);
  return {nullptr, nullptr};
}

void o_dir::CreateHardLink(const char16_t*, const char16_t*) {
  lastError = Error(kInterface.Stored(220), kNotSupported);
}

void o_dir::CreateSymLink(const char16_t*, const char16_t*) {
  lastError = Error(kInterface.Stored(225), kNotSupported);
}

void o_dir::SetAccessRights() {
  lastError = Error(kInterface.Stored(231), kNotSupported);
}

void o_dir::SetDOSAttributes(const char16_t*, uint32_t) {
  lastError = Error(kInterface.Stored(234), kNotSupported);
}

void o_dir::SetUnixPermissions(const char16_t*, uint32_t) {
  lastError = Error(kInterface.Stored(237), kNotSupported);
}

void o_dir::SetUnixOwner(const char16_t*, uint32_t, uint32_t) {
  lastError = Error(kInterface.Stored(240), kNotSupported);
}

void o_dir::CreateDeviceNode(const char16_t*, uint32_t, uint32_t, uint32_t, uint32_t) {
  lastError = Error(kInterface.Stored(245), kNotSupported);
}

void o_dir::IOCTL(ioctl_request*) {
  lastError = Error(kInterface.Stored(246), kNotSupported);
}
