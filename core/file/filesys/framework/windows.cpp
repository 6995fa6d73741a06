/*
 * Shows a volume as drive C: through handles that take Windows paths. A handle keeps its own
 * absolute path with a closing backslash, and ResolveWindowsPath joins what the caller passes to
 * it. ToDriverPath then turns the result into the slash form for drivers, and ToWindowsPath goes
 * the other way when DirectoryHandle asks for a new handle. The overrides supply paths, names and
 * the root to DirectoryHandle, and Request answers a few codes itself before it leaves the others
 * to that class.
 */
#include "core/file/filesys/framework/windows.h"

#include <algorithm>

#include "core/file/filesys/framework/directory_handle.h"
#include "core/file/windows_dir.h"
#include "core/file/windows_path.h"

namespace {

constexpr Common::SourceFile kHere{0x456DD2AF4012AF90, "core/file/filesys/filesys_win"};

constexpr DirectoryHandleLines kLines{.open = 143,
                                      .open_cursor = 171,
                                      .open_cursor_object = 178,
                                      .open_identifier = 199,
                                      .open_dir_cursor = 78,
                                      .iterator_name = 322,
                                      .iterator_identifier = 346,
                                      .label = 584,
                                      .create = 226,
                                      .create_missing = 249,
                                      .open_no_cache = 261,
                                      .open_no_cache_missing = 286,
                                      .remove = 436,
                                      .rename = 463,
                                      .hard_link = 485,
                                      .sym_link = 507,
                                      .create_dir = 526,
                                      .create_dir_missing = 539,
                                      .remove_dir = 550,
                                      .security = 713,
                                      .restore = 691};

constexpr char16_t kRoot[] = u"C:\\";

// A name may hold a backslash, as Linux makes them. In a path it then has this unit in its place.
constexpr char16_t kBackslashInName = 0xFFFF;

std::u16string Replaced(std::u16string text, char16_t from, char16_t to) {
  std::replace(text.begin(), text.end(), from, to);
  return text;
}

// "C:\boot\efi\" as drivers take it: "/boot/efi". The volume is drive C:, so it has no other paths.
std::u16string ToDriverPath(const std::u16string& path) {
  if (!path.starts_with(u'C')) {
    throw Common::Error(kHere.Stored(37, "GetDirectoryByPath"), Common::kOpenFailed);
  }
  // The root, "C:\" or shorter, has no name to cut out.
  if (path.size() <= 3) return u"/";
  // Cuts off "C:" and the closing backslash. Separators must be replaced first: if
  // kBackslashInName became a backslash before that, a backslash inside a name would turn into a
  // slash and split the name in two.
  return Replaced(Replaced(path.substr(2, path.size() - 3), u'\\', u'/'), kBackslashInName, u'\\');
}

std::u16string ToWindowsPath(const std::u16string& path) {
  // The reverse order of ToDriverPath for the same reason: backslashes in names are put aside
  // before the slashes become backslashes. "/boot/efi" gives "C:\boot\efi\".
  return u"C:" + Replaced(Replaced(path, u'\\', kBackslashInName), u'/', u'\\') + u'\\';
}

}  // namespace

class FileSystemDriverWindows::DirReference : public DirectoryHandle<windows_dir> {
 public:
  DirReference(FileSystemDriver& driver, std::u16string path)
      : DirectoryHandle(driver, kHere, kLines) {
    path_ = std::move(path);
  }

  using DirectoryHandle::OpenDir;
  rio_dir* OpenDir(const char16_t* path) override {
    std::u16string full;
    const bool valid = ResolveWindowsPath(path_, full, path ? path : u"");
    // An empty result lies above the drive, where C: is all there is, so it opens the root. This
    // also lets the next line read full[0] of a valid path.
    if (valid && full.empty()) full = kRoot;
    if (!valid || full[0] != u'C') {
      lastError = Common::Error(kHere.Stored(65), Common::kOpenFailed);
      return nullptr;
    }
    lastError = Common::NoError;
    return Inherit(new DirReference(*driver_, std::move(full)));
  }

  int GetRelation(i_dir* other) override {
    const auto* directory = dynamic_cast<DirReference*>(other);
    // Paths can be compared only on the same driver, since every volume calls itself C: here.
    if (!directory || directory->driver_ != driver_) return 2;
    std::u16string own = path_;
    std::u16string below = directory->path_;
    driver_->NormalizeName(own);
    driver_->NormalizeName(below);
    // The closing backslash makes the prefix end at a whole name: "C:\boot\" is no prefix of
    // "C:\bootx\". The result is 0 for the same directory, 1 when the other lies below this one,
    // and 2 otherwise, also when the other lies above.
    if (!below.starts_with(own)) return 2;
    return below.size() > own.size();
  }

  void SetDOSAttributes(const char16_t* path, uint32_t attributes) override {
    Change(path, Common::kOpenFailed, 617, "SetDOSAttributes",
           [&](auto& directory, const std::u16string& name) {
             directory.SetDOSAttributes(name, attributes);
           });
  }

 private:
  void Request(ioctl_request& request) override {
    switch (request.code) {
      case RequestCode("REPP"): {
        auto& point = static_cast<ReparsePointRequest&>(request);
        const Place place = GetPlace(point.path, Common::kOpenFailed, 726, "IOCTL");
        point.length = FindDirectory(place.directory)
                           ->GetReparsePoint(place.name.c_str(), point.buffer, point.size);
        break;
      }
      case RequestCode("SSFN"): {
        const auto& names = static_cast<SetShortNameRequest&>(request);
        // Both names are checked before the write gate, so a bad one is refused without
        // PrepareToWrite being called for it.
        if (!IsValidName(names.name) || !IsValidName(names.short_name)) {
          Raise(Common::kRenameFailed, 653, "IOCTL");
        }
        driver_->BeginChange();
        Self()->SetShortName(names.name, names.short_name);
        driver_->ForgetPaths();
        break;
      }
      case RequestCode("OREO"): {
        auto& target = static_cast<OpenRestoreRequest&>(request);
        if (!IsValidName(target.name)) Raise(Common::kFileNotFound, 702, "IOCTL");
        // Holds the directory until OpenRestoreTarget has returned.
        const boost::intrusive_ptr directory(Self());
        target.object = VolumeTree::OpenRestoreTarget(*driver_, *directory, target.name,
                                                      target.directory, target.options);
        break;
      }
      case RequestCode("MKFF"):
        // Goes on to DirectoryHandle only from the root, whose path has 3 units; kRoot's size also
        // counts the closing zero.
        if (path_.size() != std::size(kRoot) - 1) Raise(Common::kNotSupported, 737, "IOCTL");
        [[fallthrough]];
      default:
        DirectoryHandle::Request(request);
    }
  }
  std::optional<Place> Locate(const char16_t* path) const override {
    std::u16string full;
    if (!ResolveWindowsPath(path_, full, path ? path : u"") || full.empty()) return {};
    // Without its closing backslash, "C:\boot\efi" splits at 8 into "C:\boot\", which becomes
    // "/boot", and "efi". For "C:\" no backslash is left, so the directory part is empty and
    // ToDriverPath raises kOpenFailed.
    full.pop_back();
    const size_t name = full.rfind(u'\\') + 1;
    // The name leaves the path here, so it gets its real backslashes back.
    return Place{ToDriverPath(full.substr(0, name)),
                 Replaced(full.substr(name), kBackslashInName, u'\\')};
  }
  std::u16string OwnDriverPath() const override { return ToDriverPath(path_); }
  DirReference* NewHandle(const std::u16string& path) const override {
    return new DirReference(*driver_, ToWindowsPath(path));
  }
  bool IsValidName(const char16_t* name) const override {
    // A null name counts as invalid, so Request can pass on what a caller left out.
    return name && IsValidWindowsFileName(name, path_.empty());
  }
  bool IsRoot() const override { return path_.size() <= 3; }
  const char16_t* RootName() const override { return u"C:"; }
};

std::unique_ptr<rio_dir> FileSystemDriverWindows::OpenRootDirectory() {
  return std::make_unique<DirReference>(*this, kRoot);
}

std::unique_ptr<rio_dir> FileSystemDriverWindows::OpenDirectory(const char16_t* path) {
  std::u16string full;
  // Relative paths start at the root, as there is no current directory here. A path that can't be
  // resolved gives null instead of an exception.
  if (!ResolveWindowsPath(kRoot, full, path)) return nullptr;
  return std::make_unique<DirReference>(*this, std::move(full));
}
