#include "loader/efi/file_changes.h"

#include <algorithm>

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

// The path of a file that isn't there. Its name is short, so that it needs one entry alone.
std::u16string FindFreePath(const std::u16string& folder) {
  for (uint32_t number = 0; number < 1000; number++) {
    const std::u16string path = folder + u"vantrel." + WidenBytes(std::to_string(number));
    if (!FileExists(path)) return path;
  }
  throw Common::Error(kHere.At(), Common::kAlreadyExists);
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

// Puts the content into a new file at the path. If there is an old one, it goes when the new one is
// whole, which until then has another name.
void Create(const std::u16string& path, EfiFile* old, ri_file& content) {
  const size_t name = path.rfind(u'\\') + 1;
  const auto file = OpenLoaderEfiFile(old ? FindFreePath(path.substr(0, name)) : path, kCreateFile);
  try {
    Write(content, *file);
    if (!old) return;
    old->Delete();
    file->Rename(path.substr(name));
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
  const auto content = OpenLoaderEfiFile(source, kUpdateFile);
  std::unique_ptr<EfiFile> old;
  std::u16string path = target;
  if (FileExists(target)) {
    // In another spelling the name could need more room than a full folder has, and the firmware
    // loses a file that it can't rename.
    path = GetVolumePath(target);
    if (AreSame(path, GetVolumePath(source))) return;
    old = OpenLoaderEfiFile(target, kUpdateFile);
  }

  try {
    Create(path, old.get(), *content);
  } catch (const Common::Error& error) {
    if (!old) throw;
    if (!FileExists(path))
      Create(path, nullptr, *content);  // some firmware can't rename
    else if (error.Inner().Code() == kVolumeFull)
      Overwrite(*old, *content);
    else
      throw;
  }
  content->Delete();
}

}  // namespace EfiLoader
