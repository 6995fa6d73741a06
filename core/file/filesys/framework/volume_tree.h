#pragma once

#include "core/file/filesys/framework/driver_objects.h"

// What directory handles change in the tree of any volume, once the write gate lets them. Paths are
// absolute, such as u"/boot/efi"; the handle knows the way to their directories.
namespace VolumeTree {

using DirectoryObject = FileSystemDriver::DirectoryObject;
using DirectoryFinder = std::function<DirectoryObject*(const std::u16string& path)>;

// Gives an entry another name, in its directory or another one. A file takes the place of one that
// has the name already.
void Rename(FileSystemDriver& driver, const DirectoryFinder& find, const std::u16string& from,
            const std::u16string& to);
void RenameFile(FileSystemDriver& driver, DirectoryObject& from, const std::u16string& name,
                DirectoryObject& to, const std::u16string& new_name);
void RemoveDir(FileSystemDriver& driver, const DirectoryFinder& find,
               const std::u16string& path);  // an empty one
// Removes what a cursor over the directory stands on: a file, or an empty directory.
void RemoveEntry(FileSystemDriver& driver, DirectoryObject& directory,
                 FileSystemDriver::IteratorObject& entry);
void CreateHardLink(const DirectoryFinder& find, const std::u16string& link,
                    const std::u16string& existing);
void CreateSymLink(const DirectoryFinder& find, const std::u16string& link,
                   const std::u16string& target);

}  // namespace VolumeTree
