#include "core/file/filesys/ntfs/name_change.h"

#include <algorithm>

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/name_change"};

// Names that only differ in letter case may stand side by side: it must be this file's.
LooseEntry CopyEntry(ITreeT& directory, const ITreeT::Position& position, uint64_t reference) {
  Require(position && directory.Entry(position).file_reference == reference, kHere.At());
  const Bytes key = directory.Key(position);
  return MakeNameEntry(reference, {key.begin(), key.end()});
}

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
  if (replaced_ && !steps_.empty()) replaced_->SetEnds(false);
  try {
    for (; !steps_.empty(); steps_.pop_back()) {
      const Step& step = steps_.back();
      const Bytes key = KeyOf(EntryOf(step.entry));
      if (step.kind == kAdded) {
        Delete(step.directory, key);
      } else if (step.kind == kRemoved) {
        step.directory.Insert(step.entry, true);
      } else {
        step.directory.Replace(step.directory.FindNode(key), step.entry);
      }
    }
  } catch (const Common::Error& error) {
    file_->Driver().KeepFailure(error);
  }
}

// Returns the entry as it was.
LooseEntry NameChange::Delete(ITreeT& directory, Bytes name) {
  const auto position = directory.FindNode(name);
  LooseEntry entry = CopyEntry(directory, position, file_->GetFileReference());
  directory.Delete(position);
  return entry;
}

void NameChange::Add(ITreeT& directory, NameValue name) {
  NTFSFileObject(file_).DescribeIn(NameOf(name));
  LooseEntry entry = MakeNameEntry(file_->GetFileReference(), name);
  directory.Insert(entry);
  steps_.push_back({directory, std::move(entry), kAdded});
  names_.push_back(std::move(name));
}

// The name stays where it is, also when a power cut comes between this step and the next.
void NameChange::Replace(ITreeT& directory, NameValue name, uint64_t old_reference) {
  NTFSFileObject(file_).DescribeIn(NameOf(name));
  const auto position = directory.FindNode(name);
  LooseEntry old = CopyEntry(directory, position, old_reference);
  directory.Replace(position, MakeNameEntry(file_->GetFileReference(), name));
  steps_.push_back({directory, std::move(old), kReplaced});
  names_.push_back(std::move(name));
}

void NameChange::TakeOver(ITreeT& directory, NameValue name, FileRecordRef owner) {
  Replace(directory, std::move(name), owner->GetFileReference());
  replaced_ = std::move(owner);
}

void NameChange::Remove(ITreeT& directory, NameValue name) {
  steps_.push_back({directory, Delete(directory, name), kRemoved});
  std::erase(names_, name);
}

void NameChange::SetNameSpace(ITreeT& directory, NameValue name, NameSpace name_space) {
  std::erase(names_, name);
  NameOf(name).name_space = name_space;
  Replace(directory, std::move(name), file_->GetFileReference());
}

void NameChange::Store() {
  if (replaced_) replaced_->SetFileNames({});
  file_->SetFileNames(names_);
  steps_.clear();
}

}  // namespace ntfs
