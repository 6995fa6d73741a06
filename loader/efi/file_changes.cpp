#include "loader/efi/file_changes.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/fdisk/efi_status.h"
#include "core/file/memory_file.h"
#include "core/file/stream_copy.h"
#include "loader/efi/firmware.h"
#include "loader/efi/loader_file.h"
#include "loader/efi/own_image.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/file_changes"};

constexpr uint32_t kCopyBuffer = 0x8000;

// These attributes tell a file under its preliminary name from somebody's own that is called so.
constexpr uint64_t kPreliminary = efi::kFileAttributeHidden | efi::kFileAttributeSystem;

// A file begins with this while it's overwritten or deleted. The firmware takes several steps for
// that. After a power cut between them, the next start knows by it that the rest of the file is
// worth nothing, and that some of its clusters may be free already.
constexpr std::string_view kUnfinished = "Vantrel was replacing or deleting this file.\n";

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

// Compares two files. One that can't be read has no content.
bool HaveSameContent(ri_file& file, ri_file& other) {
  file.Rewind();
  other.Rewind();
  if (file.GetSize() != other.GetSize()) return false;
  std::vector<char> bytes(kCopyBuffer), other_bytes(kCopyBuffer);
  for (;;) {
    uint32_t count = 0, other_count = 0;
    file.Read(bytes.data(), kCopyBuffer, &count);
    other.Read(other_bytes.data(), kCopyBuffer, &other_count);
    const bool failed = file.TakeError().Code() != 0 || other.TakeError().Code() != 0;
    if (failed || count != other_count) return false;
    if (count == 0) return true;
    if (memcmp(bytes.data(), other_bytes.data(), count) != 0) return false;
  }
}

bool HasPreliminaryAttributes(const std::u16string& path) {
  const uint64_t attributes = OpenLoaderEfiFile(path, kReadFile)->GetAttributes();
  return (attributes & kPreliminary) == kPreliminary;
}

// Finishes what a power cut has left of a file's renaming.
void ClearPreliminaryAttributes(const std::u16string& path) try {
  if (HasPreliminaryAttributes(path)) OpenLoaderEfiFile(path, kUpdateFile)->SetAttributes(0);
} catch (const Common::Error&) {  // the machine starts a hidden file, too
}

// Puts the content into a file under a preliminary name, a short one that needs one entry alone.
// After a power cut there may be such a file already. When it's whole it's taken as it is: the file
// that it replaces may be half deleted, and a new one could get clusters that go with that one.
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

// Puts the content into a new file at the path. If there is an old one, it goes when the new one is
// whole.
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

// Reads what the mark takes the place of. Zeros stand for what isn't there or can't be read.
std::string ReadBeginning(EfiFile& file) {
  std::string bytes(kUnfinished.size(), '\0');
  file.Rewind();
  file.Read(bytes.data(), uint32_t(bytes.size()));
  file.TakeError();
  return bytes;
}

bool IsUnfinished(EfiFile& file) {
  return ReadBeginning(file) == kUnfinished;
}

void WriteBeginning(EfiFile& file, std::string_view bytes) {
  file.Rewind();
  file.Write(bytes.data(), uint32_t(bytes.size()));
  file.Flush();
}

// A file that is too short for the mark needs none: it has one cluster, which can be read even when
// it's free already.
void MarkAsUnfinished(EfiFile& file) {
  if (file.GetSize() >= kUnfinished.size()) WriteBeginning(file, kUnfinished);
}

// Tells whether a power cut has left the file without some of its clusters while it was
// overwritten.
bool IsBroken(const std::u16string& path) {
  const auto open = [&] { return OpenLoaderEfiFile(path, kReadFile); };
  return IsUnfinished(*open()) && !HaveSameContent(*open(), *open());
}

// Marks a file that gets another content, and sets its size. When the firmware refuses either, the
// old content stays: it may be the loader that the machine starts.
void GiveUpContent(EfiFile& file, uint64_t size) {
  const std::string old_beginning = ReadBeginning(file);
  const uint64_t old_size = file.GetSize();
  if (size > old_size) file.Resize(size);
  try {
    MarkAsUnfinished(file);
    if (file.HasError()) throw file.TakeError();
    file.Resize(size);
  } catch (const Common::Error&) {
    const uint64_t left = file.GetSize();
    if (left < old_size) {       // some of the content has gone all the same
      if (left == size) return;  // and the new one fits
      throw;
    }
    WriteBeginning(file, old_beginning);
    file.TakeError();
    if (size > old_size) file.Resize(old_size);
    throw;
  }
}

// Writes the content over another one. The beginning comes last: the firmware might start an image
// that has a part of each.
void WriteInPlace(EfiFile& file, std::string_view content) {
  const std::string_view beginning = content.substr(0, kUnfinished.size());
  file.Seek(beginning.size());
  file.Write(content.data() + beginning.size(), uint32_t(content.size() - beginning.size()));
  file.Flush();
  WriteBeginning(file, beginning);
  if (file.HasError()) throw file.TakeError();
  file.Resize(content.size());
}

// Puts the content into a file that has another one. That isn't lost before the new one is in
// memory and sure of its room.
void Overwrite(std::unique_ptr<EfiFile> file, const std::u16string& path, ri_file& content) {
  content.Rewind();
  const uint64_t size = content.GetSize();
  const auto memory = AllocateBuffer(size, kHere.At(), Common::kReadFailed);
  content.Read(memory.get(), uint32_t(size));
  if (content.HasError()) throw content.TakeError();

  GiveUpContent(*file, std::max<uint64_t>(size, kUnfinished.size()));
  const std::string_view bytes(reinterpret_cast<const char*>(memory.get()), size_t(size));
  try {
    WriteInPlace(*file, bytes);
  } catch (const Common::Error&) {
    // There's no way back, and the next try may succeed. As long as the file is open, the firmware
    // keeps the error.
    file.reset();
    WriteInPlace(*OpenLoaderEfiFile(path, kUpdateFile), bytes);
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
