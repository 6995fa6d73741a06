/*
 * Changes names in a volume's tree for the directory handles. Each path is split into its last
 * name and the directory that holds it, the caller's finder opens that directory, and the
 * directory object makes the change. Files and directories part ways in Rename: a file goes to
 * RenameFile, which can replace an older one, while a directory is first kept from moving below
 * itself. What the driver remembers about a directory is dropped around its renaming or removal.
 */
#include "core/file/filesys/framework/volume_tree.h"

#include <optional>

#include "core/file/filesys/framework/errors.h"

namespace VolumeTree {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/framework/volume_tree"};

using DirectoryRef = boost::intrusive_ptr<DirectoryObject>;

// The last name of an absolute path, and the directory that holds it.
struct SplitPath {
  // "/boot/efi" gives "/boot" and "efi". For "/boot" the slash is at 0, and the maximum of 1 keeps
  // it as the directory "/". The path must be absolute.
  explicit SplitPath(const std::u16string& path)
      : directory(path.substr(0, std::max<size_t>(path.rfind(u'/'), 1))),
        name(path.substr(path.rfind(u'/') + 1)) {}

  std::u16string directory;
  std::u16string name;
};

bool Is(const Common::Error& error, const Common::Failure& failure) {
  return error.Code() == failure.code;
}

// The id of a subdirectory, or nothing when the name is a file.
std::optional<uint64_t> FindDirectoryId(DirectoryObject& directory, const std::u16string& name) {
  try {
    return directory.FindSubdir(name);
  } catch (const Common::Error& error) {
    // Only this code is taken for a file. Other errors go on to the caller, so that a failed read
    // doesn't pass for one.
    if (Is(error, Common::kOpenFailed)) return {};
    throw;
  }
}

// Brings into the cache what the file keeps to itself if somebody has it open.
void FlushFile(DirectoryObject& directory, const std::u16string& name) {
  const std::unique_ptr<FileSystemDriver::IteratorObject> entry = directory.GetIterator(name);
  if (entry->FileType() == kPlainFile) directory.Open(entry.get())->Flush();
}

}  // namespace

void Rename(FileSystemDriver& driver, const DirectoryFinder& find, const std::u16string& from,
            const std::u16string& to) {
  if (from.size() < 2 || to.size() < 2) {
    throw Common::Error(kFileSystemSource.Stored(687), Common::kRenameFailed);
  }
  const SplitPath source(from);
  const SplitPath target(to);
  const DirectoryRef old_directory(find(source.directory));
  // Equal paths share one object, and both references are held through the lookups that follow.
  const DirectoryRef new_directory(target.directory == source.directory ? old_directory.get()
                                                                        : find(target.directory));
  const std::optional<uint64_t> id = FindDirectoryId(*old_directory, source.name);
  if (!id) return RenameFile(driver, *old_directory, source.name, *new_directory, target.name);

  // A directory can't go below itself.
  if (new_directory != old_directory) {
    // Compares the id of each directory on the way to the target, the last one included, but not
    // the root. Moving "/a" to "/a/b/c" looks at "/a", finds the id of the source and stops.
    // Within one directory this can't happen.
    for (size_t end = 0; end != to.npos;) {
      end = target.directory.find(u'/', end + 1);
      const std::u16string above = target.directory.substr(0, end);
      if (above.size() > 1 && find(above)->Id() == *id) {
        throw Common::Error(kFileSystemSource.Stored(787), Common::kRenameFailed);
      }
    }
  }
  old_directory->Rename(source.name, new_directory.get(), target.name);
  // Remembered paths that led through the old name no longer hold.
  driver.ForgetPaths();
}

void RenameFile(FileSystemDriver& driver, DirectoryObject& from, const std::u16string& name,
                DirectoryObject& to, const std::u16string& new_name) {
  try {
    return from.Rename(name, &to, new_name);
  } catch (const Common::Error& error) {
    // A taken name is the one failure that goes on to the replacement below.
    if (!Is(error, Common::kAlreadyExists)) throw;
  }
  std::u16string normal_name = name;
  std::u16string normal_new_name = new_name;
  driver.NormalizeName(normal_name);
  driver.NormalizeName(normal_new_name);
  // An entry can't take its own place: Replace would have the same file as old and new. Names are
  // compared as the driver normalizes them, so another spelling of the same name is caught too.
  if (&from == &to && normal_name == normal_new_name) {
    throw Common::Error(kFileSystemSource.Stored(756, "Rename"), Common::kRenameFailed);
  }
  // A directory that has the name is not replaced by a file.
  if (FindDirectoryId(to, new_name)) {
    throw Common::Error(kHere.At(), Common::kDeleteFailed);
  }
  FlushFile(from, name);  // all of it must be there before the old file loses its name
  from.Replace(name, &to, new_name);
}

void RemoveDir(FileSystemDriver& driver, const DirectoryFinder& find, const std::u16string& path) {
  if (path.size() < 2) throw Common::Error(kFileSystemSource.Stored(838), Common::kDeleteFailed);
  // Comes before the removal, so an error here leaves the entry in place.
  driver.ForgetEmptyDirectory(*find(path));
  const SplitPath place(path);
  find(place.directory)->RemoveDir(place.name);
}

void RemoveEntry(FileSystemDriver& driver, DirectoryObject& directory,
                 FileSystemDriver::IteratorObject& entry) {
  // The same order as in RemoveDir, with the directory found through the cursor's entry instead of
  // a path. Other entries go straight to the removal.
  if (entry.FileType() >= kDirectory) {
    driver.ForgetEmptyDirectory(*driver.OpenCachedDirectory(directory.FindSubdir(entry)));
  }
  directory.RemoveEntry(entry);
}

void CreateHardLink(const DirectoryFinder& find, const std::u16string& link,
                    const std::u16string& existing) {
  const SplitPath new_place(link);
  const SplitPath old_place(existing);
  const DirectoryRef new_directory(find(new_place.directory));
  const DirectoryRef old_directory(find(old_place.directory));
  new_directory->CreateHardLink(new_place.name, old_directory.get(), old_place.name);
}

void CreateSymLink(const DirectoryFinder& find, const std::u16string& link,
                   const std::u16string& target) {
  const SplitPath place(link);
  // The target is handed on as it is and not looked up, so here it may name something that doesn't
  // exist.
  DirectoryRef(find(place.directory))->CreateSymLink(place.name, target);
}

}  // namespace VolumeTree
