/*
 * Keeps files and directories in one map from path to entry and offers them through the directory,
 * file and iterator interfaces. A MemoryDirectory holds just a reference to the tree and its own
 * path, so directories on the same tree see each other's changes at once. Creating, removing and
 * renaming pass through Change, which records the step, and then Try, where a refusal planned in
 * the tree wins over what would be possible; the outcome lands in lastError. The tree must outlive
 * the directories, files and iterators made from it.
 */
#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "core/common/file_errors.h"
#include "core/file/identifier.h"
#include "core/file/windows_dir.h"

// A small file system in memory, for code that works on directories.
namespace Simulated {

inline constexpr Common::SourceFile kMemoryTree{0x2000, "tests/simulated/memory_directory"};

// Entries by their path from the root, such as u"boot/efi". The root itself is u"".
struct MemoryTree {
  // A type below 128 makes a file, all others a directory. The default is therefore a directory,
  // which the root and CreateDir rely on.
  struct Entry {
    uint32_t type = 128;
    std::string contents = {};
    uint32_t flags = 0;
  };
  std::map<std::u16string, Entry> entries{{u"", {}}};
  // Every change that was tried, as in u"Remove boot/efi", and the steps that fail: changes,
  // u"OpenDir boot" and u"List boot", which breaks a listing off at that entry.
  std::vector<std::u16string> changes;
  std::map<std::u16string, Common::Failure> refused;

  bool Has(const std::u16string& path) const { return entries.count(path) != 0; }
};

class MemoryDirectoryFile : public rio_file {
 public:
  // The file works on the entry in the tree itself, not on a copy. Adding or removing other
  // entries leaves the reference valid, since map nodes don't move, but the file must not be used
  // once its own entry is erased.
  explicit MemoryDirectoryFile(MemoryTree::Entry& entry) : entry_(entry) {}

  using i_file::Read;
  using o_file::Write;
  void Read(void* to, uint32_t count, uint32_t* got) override {
    *got =
        HasError() ? 0 : uint32_t(entry_.contents.copy(static_cast<char*>(to), count, position_));
    position_ += *got;
  }
  void Write(const void* from, uint32_t count, uint32_t* written) override {
    *written = HasError() ? 0 : count;
    // Overwrites what is there and grows the contents past their end: 4 bytes written at position
    // 8 of 10 replace the last 2 and leave 12.
    entry_.contents.replace(position_, *written, static_cast<const char*>(from), *written);
    position_ += *written;
  }
  void Truncate(uint64_t size) override { entry_.contents.resize(size); }
  uint64_t Seek(uint64_t position) override {
    // Stopping at the end means that a seek followed by a write can't leave a gap.
    return position_ = std::min<uint64_t>(position, entry_.contents.size());
  }
  uint64_t SeekCur(int64_t delta) override { return Seek(position_ + delta); }
  uint64_t SeekEnd(int64_t delta) override { return Seek(entry_.contents.size() + delta); }
  void IOCTL(ioctl_request* request) override {
    struct FlagsRequest : ioctl_request {
      uint32_t value;
    };
    auto& flags = static_cast<FlagsRequest*>(request)->value;
    if (request->code == RequestCode("GUFL")) {
      flags = entry_.flags;
    } else if (request->code == RequestCode("SUFL")) {
      entry_.flags = flags;
    } else {
      rio_file::IOCTL(request);
    }
  }

 private:
  MemoryTree::Entry& entry_;
  size_t position_ = 0;
};

class MemoryDirectory : public windows_dir {
 public:
  explicit MemoryDirectory(MemoryTree& tree, std::u16string path = u"") : tree_(tree) {
    path_ = std::move(path);
  }

  using windows_dir::Open;
  using windows_dir::OpenDir;
  ri_file* Open(const char16_t* path, bool) override { return OpenFile(path); }
  ri_file* Open(iterator* entry, bool) override { return OpenFile(entry->FileName()); }
  ri_file* Open(const file_identifier* id, bool) override { return OpenFile(id->Name()); }
  ro_file* Open(writing, const char16_t* path, bool) override { return OpenFile(path); }
  ro_file* Open(writing, iterator* entry, bool) override { return OpenFile(entry->FileName()); }
  ro_file* Open(writing, const file_identifier* id, bool) override { return OpenFile(id->Name()); }
  rio_file* Open(updating, const char16_t* path, bool) override { return OpenFile(path); }
  rio_file* Open(updating, iterator* entry, bool) override { return OpenFile(entry->FileName()); }
  rio_file* Open(updating, const file_identifier* id, bool) override {
    return OpenFile(id->Name());
  }
  rio_file* Create(const char16_t* path, bool) override {
    // A name that exists already is an error here, not a reason to empty the file. The {0} sets
    // the type to 0, which makes the new entry a file.
    return Change(u"Create", path, Common::kCreateFailed, !tree_.Has(Resolve(path)))
               ? new MemoryDirectoryFile(tree_.entries[Resolve(path)] = {0})
               : nullptr;
  }

  // Opening doesn't look whether the directory exists, as with the real ones.
  rio_dir* OpenDir(const char16_t* path) override {
    // Goes to Try directly, so the step can be refused but doesn't appear among the changes.
    if (!Try(u"OpenDir " + Resolve(path), Common::kOpenFailed, true)) return nullptr;
    return new MemoryDirectory(tree_, Resolve(path));
  }
  rio_dir* OpenDir(iterator* entry) override { return OpenDir(entry->FileName()); }

  iterator* GetIterator() override { return Iterate(path_.empty() ? u"" : path_ + u"/", u""); }
  iterator* GetIterator(const char16_t* name) override {
    return Finish(Common::kFileNotFound, tree_.Has(Resolve(name))) ? Iterate(u"", Resolve(name))
                                                                   : nullptr;
  }
  iterator* GetIterator(const file_identifier* id) override { return GetIterator(id->Name()); }
  iterator* GetSelfIterator() override { return GetIterator(u"."); }

  int GetRelation(i_dir* other) override {
    const std::u16string path = other->GetPath();
    // 0 is the same directory, 1 means that the other lies somewhere below this one, and 2 is all
    // else, also when this one lies below the other. The slash keeps u"boot2" from counting as
    // below u"boot".
    return path == path_ ? 0 : path_.empty() || path.starts_with(path_ + u"/") ? 1 : 2;
  }
  int CompareNames(const file_identifier& a, const file_identifier& b) override {
    return std::u16string(a.Name()).compare(b.Name());
  }

  void Remove(const char16_t* path) override {
    const auto entry = tree_.entries.find(Resolve(path));
    const bool removable = entry != tree_.entries.end() && entry->second.type < 128;
    if (Change(u"Remove", path, Common::kDeleteFailed, removable)) tree_.entries.erase(entry);
  }
  void RemoveDir(const char16_t* path) override {
    const std::u16string full = Resolve(path);
    // Whatever lies below u"boot" starts with u"boot/", so the first path not less than that tells
    // whether the directory is empty. The entry right after u"boot" wouldn't do: u"boot-x" sorts
    // between the two.
    const auto next = tree_.entries.lower_bound(full + u"/");
    const bool empty = next == tree_.entries.end() || !next->first.starts_with(full + u"/");
    if (Change(u"RemoveDir", path, Common::kDeleteFailed, tree_.Has(full) && empty)) {
      tree_.entries.erase(full);
    }
  }
  void RemoveEntry(iterator* entry) override {
    entry->FileType() < 128 ? Remove(entry->FileName()) : RemoveDir(entry->FileName());
  }
  void CreateDir(const char16_t* path) override {
    const std::u16string full = Resolve(path);
    if (tree_.Has(full)) {
      // Passing false still records the attempt and lets a planned refusal replace the error.
      Change(u"CreateDir", path, Common::kAlreadyExists, false);
    } else if (Change(u"CreateDir", path, Common::kCreateFailed, tree_.Has(Parent(full)))) {
      tree_.entries[full] = {};
    }
  }
  void Rename(const char16_t* from, const char16_t* to) override {
    if (!Change(u"Rename", from, Common::kRenameFailed, tree_.Has(Resolve(from)))) return;
    // Taking the node out and giving it a new key avoids copying the entry, and a file open on it
    // stays attached when the new name is free.
    auto node = tree_.entries.extract(Resolve(from));
    node.key() = Resolve(to);
    tree_.entries.insert(std::move(node));
  }

 private:
  // Walks a list of paths fixed when the iterator was made, so entries may come and go meanwhile
  // without upsetting the walk. Size and type are looked up in the tree at each call.
  class Cursor : public iterator {
   public:
    Cursor(MemoryTree& tree, std::vector<std::u16string> paths)
        : tree_(tree), paths_(std::move(paths)) {
      Check();
    }
    void Next() override {
      ++at_;
      Check();
    }
    file_identifier* GetIdentifier() override { return new the_identifier(FileName(), nullptr, 0); }
    const char16_t* FileName() override {
      const std::u16string& path = paths_.at(at_);
      // Without a slash rfind gives npos, and adding 1 wraps to 0, so the whole path is the name.
      // For u"boot/efi" it is 4 + 1, which leaves u"efi".
      return path.c_str() + (path.rfind(u'/') + 1);
    }
    uint64_t Size() override { return tree_.entries[paths_.at(at_)].contents.size(); }
    uint32_t FileType() override { return tree_.entries[paths_.at(at_)].type; }

   private:
    void Check() {
      // The end is told as an error. As the constructor checks too, an empty listing has it from
      // the start.
      if (at_ == paths_.size()) {
        lastError = Common::Error(kMemoryTree.At(), Common::kEndOfFile);
      } else if (const auto failure = tree_.refused.find(u"List " + paths_[at_]);
                 failure != tree_.refused.end()) {
        lastError = Common::Error(kMemoryTree.At(), failure->second);
      }
    }

    MemoryTree& tree_;
    std::vector<std::u16string> paths_;
    size_t at_ = 0;
  };

  static std::u16string Parent(const std::u16string& path) {
    const size_t separator = path.rfind(u'/');
    return separator == path.npos ? u"" : path.substr(0, separator);
  }
  std::u16string Resolve(std::u16string name) const {
    // Drops one separator at the end, so u"efi/" and u"efi" are the same entry. The name must not
    // be empty.
    if (name.find_last_of(u":/\\") == name.size() - 1) name.pop_back();
    if (name == u".") return path_;
    // The root is its own parent, as Parent gives u"" for u"".
    if (name == u"..") return Parent(path_);
    return path_.empty() ? name : path_ + u"/" + name;
  }

  // The entries right below a folder, or one entry.
  iterator* Iterate(const std::u16string& folder, const std::u16string& single) {
    std::vector<std::u16string> paths;
    for (const auto& [path, entry] : tree_.entries) {
      // With the folder u"boot/", u"boot/efi" counts but u"boot/efi/a" doesn't, because of its
      // further slash. The root's path is empty and would otherwise be listed within itself.
      const bool below =
          !path.empty() && path.starts_with(folder) && path.find(u'/', folder.size()) == path.npos;
      if (single.empty() ? below : path == single) paths.push_back(path);
    }
    return new Cursor(tree_, paths);
  }

  // A directory clears or replaces its pending error with each operation.
  bool Finish(const Common::Failure& failure, bool success) {
    lastError = success ? Common::NoError : Common::Error(kMemoryTree.At(), failure);
    return success;
  }
  bool Change(const std::u16string& name, const char16_t* path, const Common::Failure& failure,
              bool possible) {
    const std::u16string change = name + u" " + Resolve(path);
    // Recorded before the outcome is known, so refused and impossible changes are listed as well.
    tree_.changes.push_back(change);
    return Try(change, failure, possible);
  }
  bool Try(const std::u16string& step, const Common::Failure& failure, bool possible) {
    const auto refused = tree_.refused.find(step);
    // A planned refusal comes first and brings its own failure, even where the step couldn't have
    // succeeded anyway.
    return refused == tree_.refused.end() ? Finish(failure, possible)
                                          : Finish(refused->second, false);
  }
  rio_file* OpenFile(const char16_t* path) {
    const auto entry = tree_.entries.find(Resolve(path));
    // A directory fails to open just like a missing name, and opening for writing doesn't create a
    // file.
    return Finish(Common::kOpenFailed, entry != tree_.entries.end() && entry->second.type < 128)
               ? new MemoryDirectoryFile(entry->second)
               : nullptr;
  }

  MemoryTree& tree_;
};

}  // namespace Simulated
