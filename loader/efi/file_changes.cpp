#include "loader/efi/file_changes.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/fdisk/efi_status.h"
#include "core/file/stream_copy.h"
#include "loader/efi/loader_file.h"
#include "loader/efi/own_image.h"
#include "loader/efi/unfinished_file.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/file_changes"};

constexpr uint32_t kCopyBuffer = 0x8000;

// These attributes tell a file under its preliminary name from somebody's own that is called so.
constexpr uint64_t kPreliminary = efi::kFileAttributeHidden | efi::kFileAttributeSystem;

// Answers the path in the names that the volume itself gives: short names, ".." and letter case
// make several paths to a file.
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

bool IsOwnImage(const std::u16string& path) {
  const std::u16string& own = GetSelfPath();  // an earlier job may have moved the file
  return FileExists(own) && AreSame(GetVolumePath(path), GetVolumePath(own));
}

// Opens a file that the job deletes. Read-only ones, such as those copied from a CD, are no
// exception.
std::unique_ptr<EfiFile> OpenToDelete(const std::u16string& path) {
  auto file = OpenLoaderEfiFile(path, kReadFile);
  const uint64_t attributes = file->GetAttributes();
  if (attributes & efi::kFileAttributeReadOnly)
    file->SetAttributes(attributes & ~efi::kFileAttributeReadOnly);
  file.reset();
  return OpenLoaderEfiFile(path, kUpdateFile);
}

bool IsForWantOfRoom(const Common::Error& error) {
  return error.Inner().Code() == Fdisk::EfiStatusToCode(efi::kVolumeFull);
}

// Deletes an open file. The firmware may say that it couldn't when the file is gone all the same.
void Delete(EfiFile& file, const std::u16string& path) try {
  file.Delete();
} catch (const Common::Error&) {
  if (FileExists(path)) throw;
}

// Writes all of `content` to the disk, into an empty file, and returns its size. It asks for its
// room at once: a write that finds too little leaves clusters behind that nobody has after a power
// cut.
uint64_t Write(ri_file& content, EfiFile& file) {
  content.Rewind();
  const uint64_t size = content.GetSize();
  if (content.HasError()) throw content.TakeError();
  try {
    file.Resize(size);
  } catch (const Common::Error& error) {
    if (IsForWantOfRoom(error)) throw;  // some firmware can't do it before the content comes
  }
  uint64_t copied = 0;
  const Common::Error error = SimpleCopyFile(&content, &file, &copied, kCopyBuffer);
  if (error.Code() != 0) throw error;
  Require(copied == size, kHere.At(), Common::kEndOfFile);
  file.Flush();
  if (file.HasError()) throw file.TakeError();
  return size;
}

std::unique_ptr<EfiFile> Create(const std::u16string& path, uint64_t attributes, ri_file& content) {
  auto file = OpenLoaderEfiFile(path, kCreateFile, attributes);
  uint64_t size = 0;
  try {
    size = Write(content, *file);
  } catch (...) {
    file->Delete();
    throw;
  }
  // When the disk has refused the size, some firmware takes the content without a word, and leaves
  // an empty file when it's closed.
  file.reset();
  file = OpenLoaderEfiFile(path, kUpdateFile);
  if (file->GetSize() == size) return file;
  file->Delete();
  throw Common::Error(kHere.At(), Common::kWriteFailed);
}

bool HasPreliminaryAttributes(const std::u16string& path) {
  const uint64_t attributes = OpenLoaderEfiFile(path, kReadFile)->GetAttributes();
  return (attributes & kPreliminary) == kPreliminary;
}

void ClearPreliminaryAttributes(const std::u16string& path) try {
  if (HasPreliminaryAttributes(path)) OpenLoaderEfiFile(path, kUpdateFile)->SetAttributes(0);
} catch (const Common::Error&) {  // the machine starts a hidden file, too
}

// Puts the content into a file under a preliminary name, a short one that needs one entry alone.
std::unique_ptr<EfiFile> WritePreliminary(const std::u16string& folder, ri_file& content) {
  for (uint32_t number = 0; number < 1000; number++) {
    const std::u16string path = folder + u"vantrel." + WidenBytes(std::to_string(number));
    if (FileExists(path)) {
      if (!HasPreliminaryAttributes(path)) continue;
      if (auto file = OpenLoaderEfiFile(path, kUpdateFile); HaveSameContent(*file, content))
        return file;
      DeleteFile(path);
    }
    return Create(path, kPreliminary, content);
  }
  throw Common::Error(kHere.At(), Common::kAlreadyExists);
}

// Puts the content into a new file at the path, in place of the old one if there is one.
void Replace(const std::u16string& path, EfiFile* old, ri_file& content) {
  const size_t name = path.rfind(u'\\') + 1;
  const auto file = WritePreliminary(path.substr(0, name), content);
  try {
    if (old) Delete(*old, path);
    file->Rename(path.substr(name));
    file->SetAttributes(0);
  } catch (...) {
    file->Delete();
    throw;
  }
}

// Deletes a file whose content has another place now.
void Discard(EfiFile& file, const std::u16string& path) {
  MarkAsUnfinished(file);
  file.TakeError();  // it goes in any case
  Delete(file, path);
}

}  // namespace

void DeleteFile(const std::u16string& path) {
  OpenLoaderEfiFile(path, kUpdateFile)->Delete();
}

// A power cut leaves one of these to the next start:
//
//     source      target                      how it goes on
//     whole       as it was, or half written  from the beginning
//     whole       half deleted, or gone       with the preliminary file, which is whole: a new one
//                                             could get clusters that go with what's left there
//     whole       unfinished                  from the beginning, but it deletes a broken one first
//     whole       new, perhaps hidden         deletes the source
//     unfinished  new                         deletes the source
void MoveFile(const std::u16string& source, const std::u16string& target) {
  // A file that can't be deleted is refused before anything has changed.
  const auto content = OpenToDelete(source);
  if (IsUnfinished(*content)) {
    // The target has the content, unless somebody has put this loader back there since. A loader
    // that has replaced itself is known by its size, which the source has kept.
    const auto has_its_size = [&] {
      return OpenLoaderEfiFile(target, kReadFile)->GetSize() == content->GetSize();
    };
    Require(FileExists(target) && (!IsOwnImage(target) || has_its_size()), kHere.At(),
            Common::kFileCorrupted);
    return Delete(*content, source);
  }
  std::unique_ptr<EfiFile> old;
  std::u16string path = target;
  if (FileExists(target)) {
    // In another spelling the name could need more room than a full folder has, and the firmware
    // loses a file that it can't rename.
    path = GetVolumePath(target);
    if (AreSame(path, GetVolumePath(source))) return;
    // These open the file for themselves: as long as one is open that couldn't be read, the
    // firmware doesn't delete it.
    if (HaveSameContent(*OpenLoaderEfiFile(path, kReadFile), *content)) {
      ClearPreliminaryAttributes(path);
      return Discard(*content, source);
    }
    if (IsBroken(path))
      DeleteFile(path);  // before a new file gets clusters that go with it
    else
      old = OpenToDelete(path);
  }

  try {
    Replace(path, old.get(), *content);
  } catch (const Common::Error& error) {
    if (!FileExists(path))
      Create(path, 0, *content);  // some firmware can't rename
    else if (IsForWantOfRoom(error))
      Overwrite(std::move(old), path, *content);
    else
      throw;
  }
  Discard(*content, source);
}

}  // namespace EfiLoader
