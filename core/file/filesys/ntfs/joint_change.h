#pragma once

#include <map>
#include <vector>

#include "core/file/filesys/ntfs/file_layout.h"

namespace ntfs {

class ITreeT;

// A change of indexes and files that is stored as a whole. First all of it is prepared, with the
// room that it takes. Until Store nothing has changed, and then only a failing disk can come
// between.
class JointChange {
 public:
  JointChange(Placement& placement, NTFSDriver& driver) : placement_(placement), driver_(driver) {}
  ~JointChange();
  JointChange(const JointChange&) = delete;

  // The next change of the index belongs to this one. All those of an index follow each other.
  void Begin(ITreeT& index);
  // Returns the layout in which the attributes of a file change. An index brings its own ones there
  // at the end.
  FileLayout& LayoutOf(BaseFileRecord& file);
  void Store();

 private:
  void PrepareFirst();
  void Prepare();

  Placement& placement_;
  NTFSDriver& driver_;
  std::vector<ITreeT*> indexes_;
  std::map<BaseFileRecord*, FileLayout> layouts_;
  std::vector<JointWrite> writes_;  // with a flush between them
};

}  // namespace ntfs
