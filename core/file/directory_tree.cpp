#include "core/file/directory_tree.h"

#include <memory>
#include <string>
#include <vector>

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/directory_tree"};

bool IsDirectoryLink(uint32_t type) {
  return type == kMountPoint || type == kDirectoryLink;
}

// Depth first, with a list of its own in place of recursion: a tree may be deeper than the stack.
class TreeRemoval {
 public:
  Common::Error Run(rio_dir* root, bool root_is_link, bool keep_root) {
    pending_.push_back({root, nullptr, root_is_link});
    for (;;) {
      if (!pending_.back().emptied) {
        pending_.back().emptied = true;
        Empty(pending_.back().directory);
        continue;
      }
      const Pending last = std::move(pending_.back());
      pending_.pop_back();
      if (!pending_.empty() || !keep_root) {
        last.directory->RemoveDir(u".");
        Keep(last.directory->TakeError());
      }
      if (pending_.empty()) return first_error_;
    }
  }

 private:
  struct Pending {
    rio_dir* directory;
    std::unique_ptr<rio_dir> owner;  // none for the caller's directory
    bool emptied;                    // from the start for a link, which must not be entered
  };

  // Plain entries go at once; directories and links to them go on the list.
  void Empty(rio_dir* directory) {
    std::unique_ptr<i_dir::iterator> entry(directory->GetIterator());
    if (!entry) return Keep(directory->TakeError());
    std::vector<std::u16string> names;
    while (!entry->HasError()) {
      const uint32_t type = entry->FileType();
      const char16_t* name = entry->FileName();
      if (entry->HasError()) break;  // the answers mean nothing then
      if (type == kDirectory || IsDirectoryLink(type)) {
        std::unique_ptr<rio_dir> child(directory->OpenDir(entry.get()));
        if (child) {
          pending_.push_back({child.get(), std::move(child), IsDirectoryLink(type)});
        } else {
          Keep(directory->TakeError());
        }
      } else if (type < kDirectory) {
        names.push_back(name);
      }
      entry->Next();
    }
    const Common::Error end = entry->TakeError();
    if (end.Code() != Common::kEndOfFile.code) Keep(end);
    entry.reset();  // no directory is changed while something reads it
    for (const std::u16string& name : names) {
      directory->Remove(name.c_str());
      Keep(directory->TakeError());
    }
  }

  void Keep(const Common::Error& error) {
    if (first_error_.Code() == 0) first_error_ = error;
  }

  std::vector<Pending> pending_;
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
  return TreeRemoval().Run(directory, link, keep_root);
}

Common::Error CreateDirectoryWithParents(rio_dir* directory) {
  if (const std::unique_ptr<i_dir::iterator> self(directory->GetSelfIterator()); self) {
    const uint32_t type = self->FileType();
    if (!self->HasError()) {
      return type >= kDirectory ? Common::NoError
                                : Common::Error(kHere.At(), Common::kAlreadyExists);
    }
  }

  // Up to the first ancestor that is there or can be made, then down again.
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
