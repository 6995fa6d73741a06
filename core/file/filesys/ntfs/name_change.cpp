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
        Delete(step.directory, step.entry);
      } else {
        step.directory.Insert(step.entry, true);
      }
    }
  } catch (const Common::Error& error) {
    file_->Driver().KeepFailure(error);
  }
}

// Names that only differ in letter case may stand side by side: it must be the same file's.
void NameChange::Delete(ITreeT& directory, const LooseEntry& entry) {
  const auto position = directory.FindNode(KeyOf(EntryOf(entry)));
  Require(position && directory.Entry(position).file_reference == EntryOf(entry).file_reference,
          kHere.At());
  directory.Delete(position);
}

void NameChange::Add(ITreeT& directory, const NameValue& name, bool exact) {
  LooseEntry entry = MakeNameEntry(file_->GetFileReference(), name);
  directory.Insert(entry, exact);
  steps_.push_back({directory, std::move(entry), true});
  names_.push_back(name);
}

void NameChange::Remove(ITreeT& directory, NameValue name) {
  LooseEntry entry = MakeNameEntry(file_->GetFileReference(), name);
  Delete(directory, entry);
  steps_.push_back({directory, std::move(entry), false});
  std::erase(names_, name);
}

void NameChange::Replace(ITreeT& directory, const NameValue& old, const NameValue& name) {
  Remove(directory, old);
  Add(directory, name, true);
}

void NameChange::Store() {
  file_->SetFileNames(names_);
  steps_.clear();
}

}  // namespace ntfs
