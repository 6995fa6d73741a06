/*
 * Serves the firmware's file protocol from a map of paths to contents in memory. The volume keeps
 * one table of file functions, and each opened file begins with a copy of it, whose lambdas cast
 * back to OpenFile. Opened files share the stored file with the map, so reads and writes through
 * several of them meet in the same bytes, while each has its own position. Directories aren't
 * stored: a path is one as long as some file's path goes through it.
 */
#include "tests/simulated/file_system.h"

#include <algorithm>
#include <cstring>

namespace Simulated {
namespace {

std::u16string LowerCase(std::u16string_view path) {
  std::u16string lower(path);
  for (char16_t& unit : lower) {
    // Only A to Z are folded; all other letters must match exactly.
    if (unit >= u'A' && unit <= u'Z') unit += u'a' - u'A';
  }
  return lower;
}

}  // namespace

// What the program holds after opening a path. It refers to the volume, which must therefore live
// until the last of these is closed.
class Volume::OpenFile : public efi::File {
 public:
  // A directory has no file.
  OpenFile(Volume& volume, std::u16string path, std::shared_ptr<StoredFile> file, bool writable)
      : efi::File(volume.file),
        volume_(volume),
        path_(std::move(path)),
        file_(std::move(file)),
        writable_(writable) {
    ++volume_.open_files;
  }
  ~OpenFile() { --volume_.open_files; }

  // A leading separator starts from the root, otherwise the name is taken from this file's path:
  // "BOOT" opened from "EFI" becomes "EFI\BOOT". "." and ".." get no special treatment.
  efi::Status Open(std::u16string_view name, uint64_t mode, uint64_t attributes,
                   efi::File** opened) {
    if (name.empty()) return efi::kInvalidParameter;
    std::u16string path(name);
    if (path[0] == u'\\')
      path.erase(0, 1);
    else if (!path_.empty())
      path = path_ + u'\\' + path;
    return volume_.Open(path, mode, attributes, opened);
  }

  efi::Status Delete() {
    // Erasing takes away the name only. Others who have the file open keep its contents through
    // their shared pointer.
    if (!file_ || !writable_ || !volume_.files_.erase(LowerCase(path_))) {
      return efi::kWarnDeleteFailure;
    }
    return efi::kSuccess;
  }

  efi::Status Read(efi::Uintn* size, void* buffer) {
    if (!file_) return efi::kUnsupported;
    const std::string& bytes = file_->contents;
    // Standing exactly at the end isn't an error: the read succeeds with 0 bytes. With 10 bytes
    // and position 6, a request for 8 gives 4.
    if (position_ > bytes.size()) return efi::kDeviceError;
    *size = efi::Uintn(std::min<uint64_t>(*size, bytes.size() - position_));
    std::memcpy(buffer, bytes.data() + position_, *size);
    position_ += *size;
    return efi::kSuccess;
  }

  efi::Status Write(efi::Uintn* size, const void* buffer) {
    if (!file_) return efi::kUnsupported;
    if (!writable_) return efi::kAccessDenied;
    std::string& bytes = file_->contents;
    // Grows the file before copying, so a full volume leaves contents and position as they were.
    // Writing 4 bytes at position 12 of a 10-byte file makes it 16 long, with zeros in the gap. A
    // write inside the file keeps its size.
    const efi::Status status =
        volume_.Resize(*file_, std::max<uint64_t>(bytes.size(), position_ + *size));
    if (efi::IsError(status)) return status;
    std::memcpy(bytes.data() + position_, buffer, *size);
    position_ += *size;
    return efi::kSuccess;
  }

  efi::Status GetPosition(uint64_t* position) const {
    if (!file_) return efi::kUnsupported;
    *position = position_;
    return efi::kSuccess;
  }

  efi::Status SetPosition(uint64_t position) {
    // A directory can only be sent back to its beginning.
    if (!file_ && position != 0) return efi::kUnsupported;
    position_ = position == efi::kEndOfFilePosition ? file_->contents.size() : position;
    return efi::kSuccess;
  }

  efi::Status Flush() const { return writable_ ? efi::kSuccess : efi::kAccessDenied; }

  efi::Status GetInfo(const efi::Guid& type, efi::Uintn* size, void* buffer) const {
    if (type != efi::kFileInfoGuid) return efi::kUnsupported;
    // Without a separator rfind gives npos, and adding 1 wraps to 0, so the whole path is the
    // name. The root's name is empty.
    const std::u16string name = path_.substr(path_.rfind(u'\\') + 1);
    const efi::Uintn room = *size;
    *size = efi::Uintn(sizeof(efi::FileInfo) + (name.size() + 1) * sizeof(char16_t));
    // The size needed is already stored for the caller, who can come back with a larger buffer.
    if (room < *size) return efi::kBufferTooSmall;
    auto* const info = static_cast<efi::FileInfo*>(buffer);
    *info = {};
    info->Size = *size;
    info->FileSize = info->PhysicalSize = file_ ? file_->contents.size() : 0;
    info->Attribute = file_ ? file_->attributes : efi::kFileAttributeDirectory;
    std::memcpy(info->FileName, name.c_str(), (name.size() + 1) * sizeof(char16_t));
    return efi::kSuccess;
  }

  efi::Status SetInfo(const efi::Guid& type, const void* buffer) {
    if (type != efi::kFileInfoGuid || !file_) return efi::kUnsupported;
    if (!writable_) return efi::kAccessDenied;
    const auto& info = *static_cast<const efi::FileInfo*>(buffer);
    // The new name replaces the last part of the path, so a file stays in its directory unless the
    // name itself has separators.
    const std::u16string path = path_.substr(0, path_.rfind(u'\\') + 1) + info.FileName;
    // A name that differs only in letter case has the same key, so there is nothing to move in the
    // map.
    if (LowerCase(path) != LowerCase(path_)) {
      if (volume_.Find(path)) return efi::kAccessDenied;
      // Moving the node keeps the stored file itself, so others who have it open still share it.
      // The old key must still be in the map.
      auto file = volume_.files_.extract(LowerCase(path_));
      file.key() = LowerCase(path);
      volume_.files_.insert(std::move(file));
      path_ = path;
    }
    file_->attributes = info.Attribute;
    // The size may shrink or grow the file; new bytes are zeros. The position isn't moved.
    return volume_.Resize(*file_, info.FileSize);
  }

 private:
  Volume& volume_;
  std::u16string path_;
  // Null for a directory, which is how the methods above tell the two apart.
  std::shared_ptr<StoredFile> file_;
  bool writable_;
  uint64_t position_ = 0;
};

Volume::Volume() : efi::SimpleFileSystem{} {
  OpenVolume = [](efi::SimpleFileSystem* self, efi::File** root) {
    auto& volume = *static_cast<Volume*>(self);
    *root = new OpenFile(volume, u"", nullptr, true);
    return efi::kSuccess;
  };
  file.Revision = efi::kFileRevision;
  file.Open = [](efi::File* self, efi::File** opened, const char16_t* name, uint64_t mode,
                 uint64_t attributes) {
    return static_cast<OpenFile*>(self)->Open(name, mode, attributes, opened);
  };
  file.Close = [](efi::File* self) {
    delete static_cast<OpenFile*>(self);
    return efi::kSuccess;
  };
  file.Delete = [](efi::File* self) {
    // The file is closed whether or not it could be deleted. The status is worked out before the
    // pointer destroys the object.
    const std::unique_ptr<OpenFile> closed(static_cast<OpenFile*>(self));
    return closed->Delete();
  };
  file.Read = [](efi::File* self, efi::Uintn* size, void* buffer) {
    return static_cast<OpenFile*>(self)->Read(size, buffer);
  };
  file.Write = [](efi::File* self, efi::Uintn* size, const void* buffer) {
    return static_cast<OpenFile*>(self)->Write(size, buffer);
  };
  file.GetPosition = [](efi::File* self, uint64_t* position) {
    return static_cast<OpenFile*>(self)->GetPosition(position);
  };
  file.SetPosition = [](efi::File* self, uint64_t position) {
    return static_cast<OpenFile*>(self)->SetPosition(position);
  };
  file.GetInfo = [](efi::File* self, const efi::Guid* type, efi::Uintn* size, void* buffer) {
    return static_cast<OpenFile*>(self)->GetInfo(*type, size, buffer);
  };
  file.SetInfo = [](efi::File* self, const efi::Guid* type, efi::Uintn, const void* buffer) {
    return static_cast<OpenFile*>(self)->SetInfo(*type, buffer);
  };
  file.Flush = [](efi::File* self) { return static_cast<OpenFile*>(self)->Flush(); };
}

void Volume::Add(std::u16string_view path, std::string_view contents) {
  // Puts a new stored file in place, so those who have an earlier one open keep the old contents.
  // Neither capacity nor read_only is asked.
  files_[LowerCase(path)] = std::make_shared<StoredFile>(StoredFile{std::string(contents)});
}

// The pointer leads into the volume and lasts only as long as the stored file does.
const std::string* Volume::Find(std::u16string_view path) const {
  const auto found = files_.find(LowerCase(path));
  return found == files_.end() ? nullptr : &found->second->contents;
}

// The path must be in lower case already, as the keys are.
bool Volume::IsDirectory(const std::u16string& path) const {
  if (path.empty()) return true;
  const std::u16string prefix = path + u'\\';
  // Keys are sorted, so the first one not below "efi\" begins with it if any key does. The
  // separator keeps "efi2\a" from making "efi" a directory.
  const auto inside = files_.lower_bound(prefix);
  return inside != files_.end() && inside->first.starts_with(prefix);
}

efi::Status Volume::Resize(StoredFile& file, uint64_t size) const {
  uint64_t others = 0;
  for (const auto& [path, other] : files_) {
    // The file is left out by its address and counted with its new size instead. This also works
    // for one that was deleted while open and is no longer in the map.
    if (other.get() != &file) others += other->contents.size();
  }
  if (others + size > capacity) return efi::kVolumeFull;
  file.contents.resize(size);
  return efi::kSuccess;
}

efi::Status Volume::Open(const std::u16string& path, uint64_t mode, uint64_t attributes,
                         efi::File** opened) {
  constexpr uint64_t kReadWrite = efi::kFileModeRead | efi::kFileModeWrite;
  // Leaves three modes: read, read and write, and these two with create. Create without write is
  // refused.
  if (mode != efi::kFileModeRead && (mode & ~efi::kFileModeCreate) != kReadWrite) {
    return efi::kInvalidParameter;
  }
  if (path.find_first_of(u"/:*?\"<>|") != path.npos) return efi::kInvalidParameter;
  const bool writable = mode != efi::kFileModeRead;
  if (writable && read_only) return efi::kWriteProtected;

  const std::u16string key = LowerCase(path);
  std::shared_ptr<StoredFile> stored;
  if (const auto found = files_.find(key); found != files_.end()) {
    stored = found->second;
  } else if (!IsDirectory(key)) {
    const size_t separator = key.rfind(u'\\');
    if (!(mode & efi::kFileModeCreate)) return efi::kNotFound;
    // A new file's parent must exist already, which here means that some file lies below it.
    if (separator != key.npos && !IsDirectory(key.substr(0, separator))) return efi::kNotFound;
    // The attributes count only for a file made here; one that exists keeps its own.
    stored = files_[key] = std::make_shared<StoredFile>(StoredFile{{}, attributes});
  }
  *opened = new OpenFile(*this, path, std::move(stored), writable);
  return efi::kSuccess;
}

}  // namespace Simulated
