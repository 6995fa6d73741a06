#include "core/file/filesys/ntfs/name_change.h"

#include <algorithm>

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/name_change"};

}  // namespace

LooseEntry MakeNameEntry(uint64_t reference, const NameValue& name) {
  LooseEntry entry((sizeof(IndexEntry) + name.size() + 7) / 8 * 8);
  auto& header = *reinterpret_cast<IndexEntry*>(entry.data());
  header.file_reference = reference;
  header.length = uint16_t(entry.size());
  header.key_length = uint16_t(name.size());
  std::ranges::copy(name, entry.begin() + sizeof(header));
  return entry;
}

NameChange::~NameChange() {
  try {
    for (; !steps_.empty(); steps_.pop_back()) {
      const Step& step = steps_.back();
      if (step.added) {
        Delete(step.directory, KeyOf(EntryOf(step.entry)));
      } else {
        step.directory.Insert(step.entry, true);
      }
    }
  } catch (const Common::Error& error) {
    file_->Driver().KeepFailure(error);
  }
}

// Returns the entry as it was. Names that only differ in letter case may stand side by side: it
// must be the same file's.
LooseEntry NameChange::Delete(ITreeT& directory, Bytes name) {
  const auto position = directory.FindNode(name);
  const uint64_t reference = file_->GetFileReference();
  Require(position && directory.Entry(position).file_reference == reference, kHere.At());
  const Bytes key = directory.Key(position);
  LooseEntry entry = MakeNameEntry(reference, {key.begin(), key.end()});
  directory.Delete(position);
  return entry;
}

void NameChange::Add(ITreeT& directory, NameValue name, bool exact) {
  NTFSFileObject(file_).DescribeIn(NameOf(name));
  LooseEntry entry = MakeNameEntry(file_->GetFileReference(), name);
  directory.Insert(entry, exact);
  steps_.push_back({directory, std::move(entry), true});
  names_.push_back(std::move(name));
}

void NameChange::Remove(ITreeT& directory, NameValue name) {
  steps_.push_back({directory, Delete(directory, name), false});
  std::erase(names_, name);
}

void NameChange::SetNameSpace(ITreeT& directory, const NameValue& name, NameSpace name_space) {
  Remove(directory, name);
  const Bytes key = KeyOf(EntryOf(steps_.back().entry));
  NameValue changed(key.begin(), key.end());
  NameOf(changed).name_space = name_space;
  Add(directory, std::move(changed), true);
}

void NameChange::Store() {
  file_->SetFileNames(names_);
  steps_.clear();
}

}  // namespace ntfs
