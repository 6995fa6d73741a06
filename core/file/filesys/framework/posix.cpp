/*
 * Directory handles for volumes with POSIX names work on absolute path text. Paths from callers go
 * through ResolvePosixPath first, which settles "." and ".." without asking the volume; Locate
 * then splits the result into a directory and a name for the shared DirectoryHandle code. The
 * driver's own methods make the first handle, and OpenDir derives further ones from a handle's
 * path_, which never changes.
 */
#include "core/file/filesys/framework/posix.h"

#include <string_view>

#include "core/common/text.h"
#include "core/file/filesys/framework/directory_handle.h"

namespace {

constexpr Common::SourceFile kHere{0xDC2C0D5E5779C05D, "core/file/filesys/filesys_posix"};

// Designated initializers have to follow the order in which DirectoryHandleLines declares its
// fields, so a new entry can't go just anywhere.
constexpr DirectoryHandleLines kLines{.open = 149,
                                      .open_cursor = 182,
                                      .open_cursor_object = 189,
                                      .open_identifier = 210,
                                      .open_dir_cursor = 62,
                                      .iterator_name = 333,
                                      .iterator_identifier = 355,
                                      .label = 596,
                                      .create = 236,
                                      .create_missing = 264,
                                      .open_no_cache = 275,
                                      .open_no_cache_missing = 298,
                                      .remove = 441,
                                      .rename = 470,
                                      .hard_link = 491,
                                      .sym_link = 514,
                                      .create_dir = 533,
                                      .create_dir_missing = 0,
                                      .remove_dir = 561,
                                      .security = 783,
                                      .restore = 749};

// Reads `path` against the absolute path `base`. The result holds no "." or ".." and never leaves
// the root.
std::u16string ResolvePosixPath(std::u16string base, std::u16string_view path) {
  // From "/a/b", the path "../c//./d" first cuts the base to "/a", then appends "c", skips the
  // empty name and ".", and ends as "/a/c/d". An absolute path drops the base.
  if (path.starts_with(u'/')) base = u"/";
  while (!path.empty()) {
    const size_t end = std::min(path.find(u'/'), path.size());
    const std::u16string_view name = path.substr(0, end);
    path.remove_prefix(std::min(end + 1, path.size()));
    if (name == u"..") {
      // The minimum of 1 keeps the leading "/": both "/a" and "/" become "/", so ".." at the root
      // stays there.
      base.resize(std::max<size_t>(base.rfind(u'/'), 1));
    } else if (!name.empty() && name != u".") {
      // The root already ends with its separator; adding another would give "//name".
      if (base.size() > 1) base += u'/';
      base += name;
    }
  }
  return base;
}

}  // namespace

// The path is absolute and ends with "/" only for the root.
class FileSystemDriverPosix::DirReference : public DirectoryHandle<rio_dir> {
 public:
  DirReference(FileSystemDriver& driver, std::u16string path)
      : DirectoryHandle(driver, kHere, kLines), path_(std::move(path)) {}

  using DirectoryHandle::OpenDir;
  rio_dir* OpenDir(const char16_t* path) override {
    if (!path || !*path) {
      lastError = Common::Error(kHere.Stored(49), Common::kOpenFailed);
      return nullptr;
    }
    // Opening starts with a clean state, so an error left from an earlier call doesn't survive a
    // successful one.
    lastError = Common::NoError;
    return Inherit(new DirReference(*driver_, ResolvePosixPath(path_, path)));
  }
  rio_dir* OpenDir(const file_identifier* id) override {
    if (id) return OpenDir(id->Name());
    lastError = Common::Error(kHere.Stored(72), Common::kOpenFailed);
    return nullptr;
  }
  rio_dir* OpenParentDir(const char16_t** path) override {
    // For "a/b/c.txt" this opens "a/b/" and moves *path on to "c.txt". The separator is kept in
    // the part that is opened, so "/x" opens "/" and not an empty path, which OpenDir refuses.
    // When opening fails, *path stays as it was.
    const std::u16string_view text = *path;
    const size_t separator = text.rfind(u'/');
    if (separator == text.npos) return OpenDir(u".");
    rio_dir* parent = OpenDir(std::u16string(text.substr(0, separator + 1)).c_str());
    if (parent) *path += separator + 1;
    return parent;
  }

  const char16_t* GetPath() override {
    if (IsRoot()) return u"/";
    // Built on first use and kept in the handle, so the returned pointer stays valid as long as
    // the handle does.
    if (path_with_separator_.empty()) path_with_separator_ = path_ + u'/';
    return path_with_separator_.c_str();
  }
  int GetRelation(i_dir* other) override {
    const auto* directory = dynamic_cast<DirReference*>(other);
    // The result is 0 for the same directory, 1 when `other` lies anywhere below this one, and 2
    // for everything else, including null, another kind of handle or another volume.
    if (!directory || directory->driver_ != driver_) return 2;
    if (directory->path_ == path_) return 0;
    const std::u16string_view below = directory->path_;
    // The added "/" keeps "/ab" from passing as a child of "/a". The root is asked separately,
    // since its path would turn into "//".
    return IsRoot() || below.starts_with(path_ + u'/') ? 1 : 2;
  }
  bool IsSeparator(char16_t c) override { return c == u'/'; }
  char16_t Separator() override { return u'/'; }

  void SetUnixPermissions(const char16_t* path, uint32_t mode) override {
    Change(path, Common::kOpenFailed, 628, "SetUnixPermissions",
           [&](auto& directory, const std::u16string& name) {
             directory.SetUnixPermissions(name, mode);
           });
  }
  void SetUnixOwner(const char16_t* path, uint32_t user, uint32_t group) override {
    Change(path, Common::kOpenFailed, 657, "SetUnixOwner",
           [&](auto& directory, const std::u16string& name) {
             directory.SetUnixOwner(name, user, group);
           });
  }
  void CreateDeviceNode(const char16_t* path, uint32_t type, uint32_t mode, uint32_t major,
                        uint32_t minor) override {
    Change(path, Common::kOpenFailed, 688, "CreateDeviceNode",
           [&](auto& directory, const std::u16string& name) {
             directory.CreateDeviceNode(name, type, mode, major, minor);
           });
  }

 private:
  void Request(ioctl_request& request) override {
    // Only "STME" is handled here; other requests go on to the base class.
    if (request.code != RequestCode("STME")) return DirectoryHandle::Request(request);
    const auto& times = static_cast<SetEntryTimesRequest&>(request);
    ChangeEntry(GetPlace(times.path, Common::kOpenFailed, kLines.security, "GetDirectoryObject"),
                [&](auto& directory, const std::u16string& name) {
                  directory.SetTime(name, times.modification, times.creation, times.access);
                });
  }
  std::optional<Place> Locate(const char16_t* path) const override {
    if (!path || !*path) return {};
    const std::u16string full = ResolvePosixPath(path_, path);
    const size_t separator = full.rfind(u'/');
    // With path_ "/a/b", "../c" gives the directory "/a" and the name "c". For "/c" the separator
    // is at 0, and the minimum of 1 makes the directory "/" instead of an empty string. A path
    // that resolves to the root itself gives "/" with an empty name.
    return Place{full.substr(0, std::max<size_t>(separator, 1)), full.substr(separator + 1)};
  }
  std::u16string OwnDriverPath() const override { return path_; }
  DirReference* NewHandle(const std::u16string& path) const override {
    return new DirReference(*driver_, path);
  }
  bool IsValidName(const char16_t* name) const override {
    const std::u16string_view text = name ? name : u"";
    // "." and ".." are refused because ResolvePosixPath would consume them as steps, and a "/"
    // would split the name in two.
    return !text.empty() && text != u"." && text != u".." && text.find(u'/') == text.npos;
  }
  bool IsRoot() const override { return path_.size() <= 1; }
  const char16_t* RootName() const override { return u"/"; }

  const std::u16string path_;
  std::u16string path_with_separator_;
};

std::unique_ptr<rio_dir> FileSystemDriverPosix::OpenRootDirectory() {
  return OpenDirectory(u"/");
}

std::unique_ptr<rio_dir> FileSystemDriverPosix::OpenDirectory(const char16_t* path) {
  return std::make_unique<DirReference>(*this, path);
}

int FileSystemDriverPosix::CompareNames(const file_identifier& a, const file_identifier& b) {
  // Units are compared by value, so case matters and "B" sorts before "a".
  return std::u16string_view(a.Name()).compare(b.Name());
}

void FileSystemDriverPosix::CopyLabel(char16_t* buffer, uint32_t units, const char* field,
                                      uint32_t size) {
  if (units == 0) return;
  std::u16string label;
  Common::Utf8ToUtf16(label, field, size);
  // copy() returns how many units it wrote, which is where the terminator goes. With 4 units,
  // "DISKS" becomes "DIS" and a 0; a buffer of 0 units has no room even for that and was left
  // alone above.
  buffer[label.copy(buffer, units - 1)] = 0;
}
