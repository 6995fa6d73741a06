#pragma once

#include <functional>

#include "core/file/filesys/ntfs/directory.h"

namespace ntfs {

// A change of a file's names. Each stands in a directory and in the file's record: Store changes
// all of them in both or, when it raises, none.
class NameChange {
 public:
  explicit NameChange(const FileRecordRef& file) : files_{{file, file->FileNames()}} {}

  const std::vector<NameValue>& Names() const { return files_[0].names; }

  void Add(ITreeT& directory, NameValue name);
  // Takes a name from a file, perhaps this one itself. The link is what that file loses: the name,
  // and its partner if it has one. It ends with its last name.
  void TakeOver(ITreeT& directory, NameValue name, const FileRecordRef& owner,
                const std::vector<NameValue>& link);
  void Remove(ITreeT& directory, const NameValue& name);
  void SetNameSpace(ITreeT& directory, NameValue name, NameSpace name_space);
  // Makes the change. Raises "The file (folder) already exists." when a new name is taken.
  void Store();

 private:
  struct File {
    FileRecordRef record;
    std::vector<NameValue> names;
  };
  struct Step {
    ITreeT& directory;
    std::function<void()> change;
  };

  void Replace(ITreeT& directory, NameValue name, uint64_t old_reference);
  void Delete(ITreeT& directory, const NameValue& name, uint64_t reference);

  std::vector<File> files_;  // this one, and perhaps another that loses a name
  std::vector<Step> steps_;
};

// Makes the directory entry of a file with this name.
LooseEntry MakeNameEntry(uint64_t reference, const NameValue& name);

}  // namespace ntfs
