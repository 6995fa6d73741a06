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
  try {
    for (; !steps_.empty(); steps_.pop_back()) {
      const Step& step = steps_.back();
      const Bytes key = KeyOf(EntryOf(step.entry));
      if (step.kind == kAdded) {
        Delete(step.directory, key, EntryOf(step.entry).file_reference);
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
LooseEntry NameChange::Delete(ITreeT& directory, Bytes name, uint64_t reference) {
  const auto position = directory.FindNode(name);
  LooseEntry entry = CopyEntry(directory, position, reference);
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

void NameChange::TakeOver(ITreeT& directory, NameValue name, const FileRecordRef& owner,
                          const std::vector<NameValue>& link) {
  const uint64_t reference = owner->GetFileReference();
  if (owner != file_) {
    owner_ = owner;
    owner_names_ = owner->FileNames();
  }
  std::vector<NameValue>& left = owner_ ? owner_names_ : names_;
  bool stays = false;
  for (const NameValue& lost : link) {
    std::erase(left, lost);
    if (LettersOf(NameOf(lost)) == LettersOf(NameOf(name))) {
      Replace(directory, name, reference);
      stays = true;
    } else {
      steps_.push_back({directory, Delete(directory, lost, reference), kRemoved});
    }
  }
  if (!stays) Add(directory, std::move(name));
}

void NameChange::Remove(ITreeT& directory, NameValue name) {
  steps_.push_back({directory, Delete(directory, name, file_->GetFileReference()), kRemoved});
  std::erase(names_, name);
}

void NameChange::SetNameSpace(ITreeT& directory, NameValue name, NameSpace name_space) {
  std::erase(names_, name);
  NameOf(name).name_space = name_space;
  Replace(directory, std::move(name), file_->GetFileReference());
}

void NameChange::Store() {
  const std::vector<NameValue> old = file_->FileNames();
  file_->SetFileNames(names_);
  try {
    if (owner_) owner_->SetFileNames(owner_names_);
  } catch (...) {
    file_->SetFileNames(old);
    throw;
  }
  steps_.clear();
}

}  // namespace ntfs
