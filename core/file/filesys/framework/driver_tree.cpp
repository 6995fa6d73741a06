/*
 * Carries out renaming, removing and linking where a path has to be split or two directories work
 * together. The caller's `find` turns a directory's path into its object, and the directory
 * objects then make the change. Renaming treats files and directories differently: a file may
 * replace another file, while a directory must not end up below itself. Directories are kept in a
 * cache, so one that goes away has to leave directories_ and known_paths_ before its blocks are
 * freed.
 */
#include <optional>

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/framework/errors.h"

// Changes of a volume's tree that need more than one directory.

namespace {

constexpr const Common::SourceFile& kHere = kFileSystemSource;

using DirectoryRef = boost::intrusive_ptr<FileSystemDriver::DirectoryObject>;

// The last name of an absolute path, and the directory that holds it.
struct SplitPath {
  // "/a/b" gives "/a" and "b". For "/a" the slash is at 0, and the maximum with 1 keeps it, which
  // gives "/" and "a".
  explicit SplitPath(const std::u16string& path)
      : directory(path.substr(0, std::max<size_t>(path.rfind(u'/'), 1))),
        name(path.substr(path.rfind(u'/') + 1)) {}

  std::u16string directory;
  std::u16string name;
};

bool Is(const Common::Error& error, const Common::Failure& failure) {
  return error.Code() == failure.code;
}

// Nothing for a file.
std::optional<uint64_t> FindDirectoryId(FileSystemDriver::DirectoryObject& directory,
                                        const std::u16string& name) {
  // An optional is needed because 0 is a valid id, the root's. Errors other than kOpenFailed, such
  // as for a missing name, go on to the caller.
  try {
    return directory.FindSubdir(name);
  } catch (const Common::Error& error) {
    if (Is(error, Common::kOpenFailed)) return {};
    throw;
  }
}

}  // namespace

void FileSystemDriver::Rename(const DirectoryFinder& find, const std::u16string& from,
                              const std::u16string& to) {
  // Refuses the root, "/", and an empty path, which have no last name to change.
  if (from.size() < 2 || to.size() < 2) {
    throw Common::Error(kHere.Stored(687), Common::kRenameFailed);
  }
  const SplitPath source(from);
  const SplitPath target(to);
  // The reference keeps the cache from dropping this directory while `find` opens others.
  const DirectoryRef old_directory(find(source.directory));
  const DirectoryRef new_directory(target.directory == source.directory ? old_directory.get()
                                                                        : find(target.directory));
  const std::optional<uint64_t> id = FindDirectoryId(*old_directory, source.name);
  if (!id) return RenameFile(*old_directory, source.name, *new_directory, target.name);

  // It can't go below itself.
  if (new_directory != old_directory) {
    // Looks at each directory on the way to the target: for "/a/b" first "/a", then "/a/b" itself
    // when `end` becomes npos. Ids are compared, not texts, so the spelling of the path doesn't
    // matter.
    for (size_t end = 0; end != to.npos;) {
      end = target.directory.find(u'/', end + 1);
      const std::u16string above = target.directory.substr(0, end);
      if (above.size() > 1 && find(above)->Id() == *id) {
        throw Common::Error(kHere.Stored(787), Common::kRenameFailed);
      }
    }
  }
  old_directory->Rename(source.name, new_directory.get(), target.name);
  // Known paths that lead through the old name are no longer right. Files don't need this, since
  // known_paths_ leads to directories.
  ForgetPaths();
}

// Tries a plain rename first and goes on to replacing only if the new name is taken.
void FileSystemDriver::RenameFile(DirectoryObject& from, const std::u16string& name,
                                  DirectoryObject& to, const std::u16string& new_name) {
  try {
    return from.Rename(name, &to, new_name);
  } catch (const Common::Error& error) {
    if (!Is(error, Common::kAlreadyExists)) throw;
  }
  std::u16string normal_name = name;
  std::u16string normal_new_name = new_name;
  NormalizeName(normal_name);
  NormalizeName(normal_new_name);
  // The name that is in the way is then the file's own, and replacing would set the file against
  // itself.
  if (&from == &to && normal_name == normal_new_name) {
    throw Common::Error(kHere.Stored(756, "Rename"), Common::kRenameFailed);
  }
  if (FindDirectoryId(to, new_name)) {
    throw Common::Error(kHere.At("Rename"), Common::kDeleteFailed);
  }
  // What open files keep to themselves must be there before the old file loses its name.
  for (FileObject& file : written_files_) file.Flush();
  // Comes last, so a failed check or Flush leaves both names as they were.
  from.Replace(name, &to, new_name);
}

FilePtr FileSystemDriver::FindFile(DirectoryObject& directory, const std::u16string& name) {
  try {
    return directory.Open(name);
  } catch (const Common::Error& error) {
    if (Is(error, Common::kFileNotFound)) return {};
    throw;
  }
}

FilePtr FileSystemDriver::CreateStandIn(DirectoryObject& directory, std::u16string& name) {
  constexpr char16_t kDigits[] = u"0123456789ABCDEF";
  name = u"NEW_0000.TMP";  // short enough for every file system
  for (uint32_t number = 0; number < 0x10000; ++number) {
    // Fills places 7 down to 4 with hexadecimal digits, the lowest first: number 0x1A gives
    // "NEW_001A.TMP". The name that was free stays in `name` for the caller.
    for (uint32_t i = 0; i < 4; ++i) name[7 - i] = kDigits[number >> 4 * i & 15];
    if (!FindFile(directory, name)) return directory.Create(name);
  }
  throw Common::Error(kHere.At(), Common::kCreateFailed);
}

void FileSystemDriver::RemoveDir(const DirectoryFinder& find, const std::u16string& path) {
  if (path.size() < 2) throw Common::Error(kHere.Stored(838), Common::kDeleteFailed);
  // Passed without a DirectoryRef on purpose: a reference held here would count as a user and have
  // the removal refused.
  ForgetEmptyDirectory(*find(path));
  const SplitPath place(path);
  find(place.directory)->RemoveDir(place.name);
}

void FileSystemDriver::RemoveEntry(DirectoryObject& directory, IteratorObject& entry) {
  if (entry.FileType() >= kDirectory) {
    ForgetEmptyDirectory(*OpenCachedDirectory(directory.FindSubdir(entry)));
  }
  directory.RemoveEntry(entry);
}

// Before it's removed: it holds blocks that the driver is about to free.
void FileSystemDriver::ForgetEmptyDirectory(DirectoryObject& directory) {
  const auto refuse = [](uint32_t line) {
    throw Common::Error(kHere.Stored(line, "RemoveDir"), Common::kDeleteFailed);
  };
  // Both tests come before anything is forgotten. Whoever still holds a reference would be left
  // with a destroyed object.
  if (directory.References()) refuse(845);
  if (directory.GetIterator()) refuse(849);
  // Copied, because erasing the entry from directories_ ends the directory object.
  const uint64_t id = directory.Id();
  std::erase_if(known_paths_, [&](const auto& known) { return known.second == id; });
  directories_.erase(id);
}

void FileSystemDriver::CreateHardLink(const DirectoryFinder& find, const std::u16string& link,
                                      const std::u16string& existing) {
  const SplitPath new_place(link);
  const SplitPath old_place(existing);
  // Both directories are held, so that finding the second can't cost the first its place in the
  // cache.
  const DirectoryRef new_directory(find(new_place.directory));
  const DirectoryRef old_directory(find(old_place.directory));
  new_directory->CreateHardLink(new_place.name, old_directory.get(), old_place.name);
}

void FileSystemDriver::CreateSymLink(const DirectoryFinder& find, const std::u16string& link,
                                     const std::u16string& target) {
  const SplitPath place(link);
  DirectoryRef(find(place.directory))->CreateSymLink(place.name, target);
}
