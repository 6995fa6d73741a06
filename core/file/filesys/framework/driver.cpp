#include "core/file/filesys/framework/driver.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/framework/errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/framework/driver"};

constexpr size_t kMostKnownPaths = 256;
constexpr size_t kMostIdleDirectories = 8;

}  // namespace

FileSystemDriver::FileSystemDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start,
                                   uint64_t volume_size, uint32_t cache_key)
    : VolumeBlocks(disk, partition_start, volume_size, cache_key) {}

// Directories hold buffers, so they go before the cache.
FileSystemDriver::~FileSystemDriver() {
  ClearDirectoryCache();
}

void FileSystemDriver::Flush() {
  Common::FirstFailure failure;
  failure.Add(std::exchange(kept_failure_, Common::NoError));
  for (auto next = written_files_.begin(); next != written_files_.end();) {
    FileObject& file = *next++;
    failure.Try([&] { Save(file); });
  }
  failure.Try([&] { FlushBuffers(); });
  failure.Try([&] { FlushDisk(); });
  failure.Raise();
}

// The list holds a reference to each file.
void FileSystemDriver::KeepUntilSaved(FileObject& file) {
  if (!file.is_linked()) intrusive_ptr_add_ref(&file);
  file.MoveToFront(written_files_);
}

void FileSystemDriver::Release(FileObject& file) {
  file.unlink();
  intrusive_ptr_release(&file);
}

void FileSystemDriver::Save(FileObject& file) {
  file.Flush();
  if (file.writers_ == 0) Release(file);
}

// Returns whether it could save any.
bool FileSystemDriver::SaveClosedFiles() {
  bool saved = false;
  for (auto next = written_files_.begin(); next != written_files_.end();) {
    FileObject& file = *next++;
    if (file.writers_ == 0) saved |= Run([&] { Save(file); }).Code() == 0;
  }
  return saved;
}

bool FileSystemDriver::FlushAtEnd() noexcept {
  return RunAtEnd([&] { Flush(); }).Code() == 0;
}

bool FileSystemDriver::FreeSpace() {
  return HasSpaceToFree() && Run([&] { FlushBuffers(); }).Code() == 0;
}

void FileSystemDriver::MakeRoom(uint64_t bytes) {
  constexpr uint64_t kForItsRecords = 1 << 20;
  if (!HasSpaceToFree()) return;
  uint64_t total, free, available;
  GetSpace(&total, &free, &available);
  if (available < bytes + kForItsRecords) FreeSpace();
}

void FileSystemDriver::KeepFailure(const Common::Error& error) {
  if (kept_failure_.Code() == 0) kept_failure_ = error;
}

void FileSystemDriver::IOCTL(ioctl_request* request) {
  if (request->code == RequestCode("DMNT")) {
    Flush();
  } else if (request->code == RequestCode("GFST")) {
    auto& name = static_cast<FileSystemTypeRequest&>(*request).name;
    const std::string_view type = FSType();
    *std::copy_n(type.begin(), std::min(type.size(), std::size(name) - 1), name) = 0;
  } else if (request->code == RequestCode("GSYP")) {
    static_cast<MountKeyRequest&>(*request).key = 0;
  } else {
    throw Common::Error(kFileSystemSource.Stored(917), Common::kNotSupported);
  }
}

FileSystemDriver::DirectoryObject* FileSystemDriver::OpenCachedDirectory(uint64_t id) {
  auto known = directories_.find(id);
  if (known == directories_.end()) known = directories_.emplace(id, OpenDirById(id)).first;
  DirectoryObject& directory = *known->second;
  directory.MoveToFront(recent_directories_);
  return &directory;
}

FileSystemDriver::DirectoryObject* FileSystemDriver::LookupDirectory(const std::u16string& path) {
  const std::u16string rest = path.substr(std::min<size_t>(path.size(), 1));

  // From the longest part of the path whose directory is known.
  uint64_t id = 0;
  size_t position = 0;
  for (size_t end = rest.size(); end != 0 && end != rest.npos; end = rest.rfind(u'/', end - 1)) {
    const auto known = known_paths_.find(rest.substr(0, end));
    if (known != known_paths_.end()) {
      id = known->second;
      position = end + 1;
      break;
    }
  }
  DirectoryObject* directory = OpenCachedDirectory(id);
  while (position < rest.size()) {
    const size_t end = std::min(rest.find(u'/', position), rest.size());
    id = directory->FindSubdir(rest.substr(position, end - position));
    known_paths_[rest.substr(0, end)] = id;
    position = end + 1;
    directory = OpenCachedDirectory(id);
  }
  TrimDirectories(*directory);
  return directory;
}

FileSystemDriver::DirectoryObject* FileSystemDriver::LookupDirectory(DirectoryObject& from,
                                                                     const std::u16string& path) {
  DirectoryObject* directory = &from;
  for (size_t position = 0; position < path.size();) {
    const size_t end = std::min(path.find(u'/', position), path.size());
    directory = OpenCachedDirectory(directory->FindSubdir(path.substr(position, end - position)));
    position = end + 1;
  }
  TrimDirectories(*directory);
  return directory;
}

void FileSystemDriver::TrimDirectories(DirectoryObject& keep) {
  if (known_paths_.size() > kMostKnownPaths) known_paths_.clear();
  auto next = recent_directories_.end();
  while (directories_.size() > kMostIdleDirectories && next != recent_directories_.begin()) {
    DirectoryObject& directory = *--next;
    if (directory.References() || &directory == &keep) continue;
    ++next;
    std::erase_if(directories_, [&](auto& entry) { return entry.second.get() == &directory; });
  }
}

// Files need their directories. What can't be saved now is lost, so all that fails is tried twice.
void FileSystemDriver::ClearDirectoryCache() {
  SaveClosedFiles();
  SaveClosedFiles();
  while (!written_files_.empty()) {
    RequireCheck();
    Run([&] { Release(written_files_.front()); });
  }
  directories_.clear();
}

void FileSystemDriver::ForgetEmptyDirectory(DirectoryObject& directory) {
  const auto refuse = [](uint32_t line) {
    throw Common::Error(kFileSystemSource.Stored(line, "RemoveDir"), Common::kDeleteFailed);
  };
  if (directory.References()) refuse(845);
  if (directory.GetIterator()) refuse(849);
  const uint64_t id = directory.Id();
  std::erase_if(known_paths_, [&](const auto& known) { return known.second == id; });
  directories_.erase(id);
}
