#include "loader/efi/file_changes.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/memory_file.h"
#include "core/file/stream_copy.h"
#include "loader/efi/firmware.h"
#include "loader/efi/loader_file.h"
#include "loader/efi/own_image.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/file_changes"};

constexpr uint32_t kVolumeFull = 0x10D00B;  // the disk layer's code for the firmware's answer

constexpr uint32_t kCopyBuffer = 0x8000;

// Tells a file under its preliminary name from somebody's own that is called so.
constexpr uint64_t kPreliminary = efi::kFileAttributeHidden | efi::kFileAttributeSystem;

// The path in the names that the volume itself gives: short names, ".." and letter case make
// several paths to a file.
std::u16string GetVolumePath(const std::u16string& path) {
  const auto at = kHere.At();
  OwnedFile entry = OpenVolume(GetImageProtocol()->DeviceHandle, at);
  std::u16string result;
  for (size_t begin = 0; begin < path.size();) {
    const size_t end = std::min(path.find_first_of(u"\\/", begin), path.size());
    const std::u16string name = path.substr(begin, end - begin);
    begin = end + 1;
    if (name.empty() || name == u".") continue;
    entry = OpenIn(entry, name, kReadFile, at);
    if (name == u"..")
      result.erase(std::min(result.rfind(u'\\'), result.size()));
    else
      result += u'\\' + Describe(entry, at).name;
  }
  return result;
}

bool AreSame(std::u16string path, std::u16string other) {
  Common::ToLower(path);
  Common::ToLower(other);
  return path == other;
}

// For a file that the job deletes. Read-only ones, such as those copied from a CD, are no
// exception.
std::unique_ptr<EfiFile> OpenToDelete(const std::u16string& path) {
  auto file = OpenLoaderEfiFile(path, kReadFile);
  const uint64_t attributes = file->GetAttributes();
  if (attributes & efi::kFileAttributeReadOnly)
    file->SetAttributes(attributes & ~efi::kFileAttributeReadOnly);
  file.reset();
  return OpenLoaderEfiFile(path, kUpdateFile);
}

// Writes all of `content` to the disk.
void Write(ri_file& content, EfiFile& file) {
  content.Rewind();
  const uint64_t size = content.GetSize();
  if (content.HasError()) throw content.TakeError();
  uint64_t copied = 0;
  const Common::Error error = SimpleCopyFile(&content, &file, &copied, kCopyBuffer);
  if (error.Code() != 0) throw error;
  Require(copied == size, kHere.At(), Common::kEndOfFile);
  file.Flush();
  if (file.HasError()) throw file.TakeError();
}

std::unique_ptr<EfiFile> Create(const std::u16string& path, uint64_t attributes, ri_file& content) {
  auto file = OpenLoaderEfiFile(path, kCreateFile, attributes);
  try {
    Write(content, *file);
  } catch (...) {
    file->Delete();
    throw;
  }
  return file;
}

// A file that can't be read has no content.
bool HaveSameContent(ri_file& file, ri_file& other) {
  file.Rewind();
  other.Rewind();
  if (file.GetSize() != other.GetSize()) return false;
  std::vector<char> bytes(kCopyBuffer), other_bytes(kCopyBuffer);
  for (;;) {
    uint32_t count = 0, other_count = 0;
    file.Read(bytes.data(), kCopyBuffer, &count);
    other.Read(other_bytes.data(), kCopyBuffer, &other_count);
    if (file.HasError() || other.HasError() || count != other_count) return false;
    if (count == 0) return true;
    if (memcmp(bytes.data(), other_bytes.data(), count) != 0) return false;
  }
}

// Puts the content into a file under a preliminary name, a short one that needs one entry alone.
// After a power cut there may be such a file already. When it's whole it's taken as it is: the file
// that it replaces may be half deleted, and a new one could get clusters that go with that one.
std::unique_ptr<EfiFile> WritePreliminary(const std::u16string& folder, ri_file& content) {
  for (uint32_t number = 0; number < 1000; number++) {
    const std::u16string path = folder + u"vantrel." + WidenBytes(std::to_string(number));
    if (FileExists(path)) {
      const uint64_t attributes = OpenLoaderEfiFile(path, kReadFile)->GetAttributes();
      if ((attributes & kPreliminary) != kPreliminary) continue;
      if (auto file = OpenLoaderEfiFile(path, kUpdateFile); HaveSameContent(*file, content))
        return file;
      DeleteFile(path);
    }
    return Create(path, kPreliminary, content);
  }
  throw Common::Error(kHere.At(), Common::kAlreadyExists);
}

// Puts the content into a new file at the path. If there is an old one, it goes when the new one is
// whole.
void Replace(const std::u16string& path, EfiFile* old, ri_file& content) {
  const size_t name = path.rfind(u'\\') + 1;
  const auto file = WritePreliminary(path.substr(0, name), content);
  try {
    if (old) old->Delete();
    file->Rename(path.substr(name));
    file->SetAttributes(0);
  } catch (...) {
    file->Delete();
    throw;
  }
}

// Puts the content into a file that has another one. That isn't lost before the new one is in
// memory and sure of its room.
void Overwrite(EfiFile& file, ri_file& content) {
  content.Rewind();
  const uint64_t size = content.GetSize();
  auto memory = AllocateBuffer(size, kHere.At(), Common::kReadFailed);
  content.Read(memory.get(), uint32_t(size));
  if (content.HasError()) throw content.TakeError();
  file.Resize(size);
  file.Resize(0);  // the firmware might start an image that has a part of each
  buf_ifile whole(std::move(memory), uint32_t(size));
  Write(whole, file);
}

}  // namespace

void DeleteFile(const std::u16string& path) {
  OpenLoaderEfiFile(path, kUpdateFile)->Delete();
}

void MoveFile(const std::u16string& source, const std::u16string& target) {
  // A file that can't be deleted is refused before anything has changed.
  const auto content = OpenToDelete(source);
  std::unique_ptr<EfiFile> old;
  std::u16string path = target;
  if (FileExists(target)) {
    // In another spelling the name could need more room than a full folder has, and the firmware
    // loses a file that it can't rename.
    path = GetVolumePath(target);
    if (AreSame(path, GetVolumePath(source))) return;
    old = OpenToDelete(target);
  }

  try {
    Replace(path, old.get(), *content);
  } catch (const Common::Error& error) {
    if (!FileExists(path))
      Create(path, 0, *content);  // some firmware can't rename
    else if (error.Inner().Code() == kVolumeFull)
      Overwrite(*old, *content);
    else
      throw;
  }
  content->Delete();
}

}  // namespace EfiLoader
