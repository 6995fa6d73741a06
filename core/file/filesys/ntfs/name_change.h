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
  // Takes the only name of another file, which ends.
  void TakeOver(ITreeT& directory, NameValue name, FileRecordRef owner);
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
  LooseEntry Delete(ITreeT& directory, Bytes name);

  const FileRecordRef file_;
  std::vector<NameValue> names_;
  FileRecordRef replaced_;
  std::vector<Step> steps_;
};

// The directory entry of a file with this name.
LooseEntry MakeNameEntry(uint64_t reference, const NameValue& name);

}  // namespace ntfs
