#include "core/file/directory_tree.h"

#include <memory>
#include <vector>

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/directory_tree"};

bool IsDirectoryLink(uint32_t type) {
  return type == kMountPoint || type == kDirectoryLink;
}

// Removes a tree depth first, with a list of its own in place of recursion: a tree may be deeper
// than the stack. An entry goes while a cursor stands on it, since not every name can be spelled in
// a path.
class TreeRemoval {
 public:
  void Empty(rio_dir* root) {
    Enter(root, nullptr);
    while (!levels_.empty()) {
      const Level& level = levels_.back();
      const uint32_t type = level.entry->HasError() ? 0 : level.entry->FileType();
      if (level.entry->HasError()) {
        Leave();
      } else if (type < kDirectory || IsDirectoryLink(type)) {
        RemoveEntry();
      } else if (type != kDirectory || !EnterEntry()) {
        level.entry->Next();
      }
    }
  }
  void Keep(const Common::Error& error) {
    if (first_error_.Code() == 0) first_error_ = error;
  }
  const Common::Error& FirstError() const { return first_error_; }

 private:
  struct Level {
    rio_dir* directory;
    std::unique_ptr<rio_dir> owner;  // none for the caller's directory
    std::unique_ptr<i_dir::iterator> entry;
  };

  // Answers false when the directory can't be listed.
  bool Enter(rio_dir* directory, std::unique_ptr<rio_dir> owner) {
    std::unique_ptr<i_dir::iterator> entry(directory->GetIterator());
    if (!entry) {
      Keep(directory->TakeError());
      return false;
    }
    levels_.push_back({directory, std::move(owner), std::move(entry)});
    return true;
  }
  bool EnterEntry() {
    const Level& level = levels_.back();
    std::unique_ptr<rio_dir> child(level.directory->OpenDir(level.entry.get()));
    if (!child) {
      Keep(level.directory->TakeError());
      return false;
    }
    rio_dir* const directory = child.get();
    return Enter(directory, std::move(child));
  }
  // Ends a listing, also where it broke off. Nobody holds the directory when it goes itself.
  void Leave() {
    const Common::Error end = levels_.back().entry->TakeError();
    if (end.Code() != Common::kEndOfFile.code) Keep(end);
    levels_.pop_back();
    if (!levels_.empty()) RemoveEntry();
  }
  void RemoveEntry() {
    const Level& level = levels_.back();
    level.directory->RemoveEntry(level.entry.get());
    Keep(level.directory->TakeError());
    level.entry->Next();
  }

  std::vector<Level> levels_;
  Common::Error first_error_;
};

// Answers the error of a creation, success also for a directory that exists.
Common::Error Create(rio_dir* directory) {
  directory->CreateDir(u".");
  const Common::Error error = directory->TakeError();
  for (Common::Error cause = error; cause.Code() != 0; cause = cause.Inner()) {
    if (cause.Code() == Common::kAlreadyExists.code) return Common::NoError;
  }
  return error;
}

}  // namespace

Common::Error RemoveDirectoryTree(rio_dir* directory, bool keep_root) {
  bool link = false;
  if (!keep_root) {
    const std::unique_ptr<i_dir::iterator> self(directory->GetSelfIterator());
    if (!self) return directory->TakeError();
    link = IsDirectoryLink(self->FileType());
    if (self->HasError()) return self->TakeError();
  }
  TreeRemoval removal;
  if (!link) removal.Empty(directory);
  if (!keep_root) {
    directory->RemoveDir(u".");
    removal.Keep(directory->TakeError());
  }
  return removal.FirstError();
}

Common::Error CreateDirectoryWithParents(rio_dir* directory) {
  if (const std::unique_ptr<i_dir::iterator> self(directory->GetSelfIterator()); self) {
    const uint32_t type = self->FileType();
    if (!self->HasError()) {
      return type >= kDirectory ? Common::NoError
                                : Common::Error(kHere.At(), Common::kAlreadyExists);
    }
  }

  // The way leads up to the first ancestor that is there or can be made, then down again.
  std::vector<std::unique_ptr<rio_dir>> parents;
  Common::Error error = Create(directory);
  while (error.Code() != 0) {
    rio_dir* child = parents.empty() ? directory : parents.back().get();
    std::unique_ptr<rio_dir> parent(child->OpenDir(u".."));
    const bool above = parent && parent->GetRelation(child) == 1;  // a root is its own parent
    if (!above || !parent->GetPath() || !*parent->GetPath()) return error;
    error = Create(parent.get());
    parents.push_back(std::move(parent));
  }
  while (!parents.empty() && error.Code() == 0) {
    parents.pop_back();
    error = Create(parents.empty() ? directory : parents.back().get());
  }
  return error;
}
