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
  void Add(ITreeT& directory, const NameValue& name) { Add(directory, name, false); }
  void Remove(ITreeT& directory, NameValue name);
  void SetNameSpace(ITreeT& directory, const NameValue& name, NameSpace name_space);
  void Store();

 private:
  struct Step {
    ITreeT& directory;
    LooseEntry entry;
    bool added;
  };

  void Add(ITreeT& directory, NameValue name, bool exact);
  LooseEntry Delete(ITreeT& directory, Bytes name);

  const FileRecordRef file_;
  std::vector<NameValue> names_;
  std::vector<Step> steps_;
};

// The directory entry of a file with this name.
LooseEntry MakeNameEntry(uint64_t reference, const NameValue& name);

}  // namespace ntfs
