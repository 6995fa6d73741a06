#pragma once

#include "core/file/filesys/ntfs/directory.h"

namespace ntfs {

// A change of a file's names. Each stands in a directory and in the file's record: either all of
// them change in both, or none.
class NameChange {
 public:
  explicit NameChange(FileRecordRef file) : file_(std::move(file)), names_(file_->FileNames()) {}
  ~NameChange();  // takes everything back unless it was stored
  NameChange(const NameChange&) = delete;

  const std::vector<NameValue>& Names() const { return names_; }

  // Raises "The file (folder) already exists.".
  void Add(ITreeT& directory, NameValue name);
  // Takes a name from a file, perhaps this one itself. The link is what that file loses: the name,
  // and its partner if it has one. It ends with its last name.
  void TakeOver(ITreeT& directory, NameValue name, const FileRecordRef& owner,
                const std::vector<NameValue>& link);
  void Remove(ITreeT& directory, NameValue name);
  void SetNameSpace(ITreeT& directory, NameValue name, NameSpace name_space);
  void Store();

 private:
  enum Kind { kAdded, kRemoved, kReplaced };
  struct Step {
    ITreeT& directory;
    LooseEntry entry;
    Kind kind;
  };

  void Replace(ITreeT& directory, NameValue name, uint64_t old_reference);
  LooseEntry Delete(ITreeT& directory, Bytes name, uint64_t reference);

  const FileRecordRef file_;
  std::vector<NameValue> names_;
  FileRecordRef owner_;  // another file that loses a name
  std::vector<NameValue> owner_names_;
  std::vector<Step> steps_;
};

// The directory entry of a file with this name.
LooseEntry MakeNameEntry(uint64_t reference, const NameValue& name);

}  // namespace ntfs
