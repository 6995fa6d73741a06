#include "core/file/filesys/ntfs/name_change.h"

#include <algorithm>

#include "core/file/filesys/ntfs/joint_change.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/name_change"};

// Finds a name of this file. Others that only differ in letter case may stand beside it.
ITreeT::Position FindEntry(ITreeT& directory, const NameValue& name, uint64_t reference) {
  ITreeT::Position position = directory.FindNode(name);
  Require(position && directory.Entry(position).file_reference == reference, kHere.At());
  return position;
}

// Drops a name. The others stay in the file's records where they are, except for the last one,
// which takes its place.
void Drop(std::vector<NameValue>& names, const NameValue& name) {
  std::ranges::find(names, name)->swap(names.back());
  names.pop_back();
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

void NameChange::Delete(ITreeT& directory, const NameValue& name, uint64_t reference) {
  steps_.push_back({directory, [&directory, name, reference] {
                      directory.Delete(FindEntry(directory, name, reference));
                    }});
}

void NameChange::Add(ITreeT& directory, NameValue name) {
  File& file = files_[0];
  NTFSFileObject(file.record).DescribeIn(NameOf(name));
  const LooseEntry entry = MakeNameEntry(file.record->GetFileReference(), name);
  steps_.push_back({directory, [&directory, entry] { directory.Insert(entry); }});
  file.names.push_back(std::move(name));
}

// Gives the file a name that stays where it is in the directory.
void NameChange::Replace(ITreeT& directory, NameValue name, uint64_t old_reference) {
  File& file = files_[0];
  NTFSFileObject(file.record).DescribeIn(NameOf(name));
  const LooseEntry entry = MakeNameEntry(file.record->GetFileReference(), name);
  steps_.push_back({directory, [&directory, name, old_reference, entry] {
                      directory.Replace(FindEntry(directory, name, old_reference), entry);
                    }});
  file.names.push_back(std::move(name));
}

void NameChange::TakeOver(ITreeT& directory, NameValue name, const FileRecordRef& owner,
                          const std::vector<NameValue>& link) {
  const uint64_t reference = owner->GetFileReference();
  if (owner != files_[0].record) files_.push_back({owner, owner->FileNames()});
  bool stays = false;
  for (const NameValue& lost : link) {
    Drop(files_.back().names, lost);
    if (LettersOf(NameOf(lost)) == LettersOf(NameOf(name))) {
      Replace(directory, name, reference);
      stays = true;
    } else {
      Delete(directory, lost, reference);
    }
  }
  if (!stays) Add(directory, std::move(name));
}

void NameChange::Remove(ITreeT& directory, const NameValue& name) {
  Delete(directory, name, files_[0].record->GetFileReference());
  Drop(files_[0].names, name);
}

void NameChange::SetNameSpace(ITreeT& directory, NameValue name, NameSpace name_space) {
  Drop(files_[0].names, name);
  NameOf(name).name_space = name_space;
  Replace(directory, std::move(name), files_[0].record->GetFileReference());
}

void NameChange::Store() {
  const BaseFileRecord& first = *files_[0].record;
  first.Driver().MakeChange(first, [&](Placement& placement) {
    JointChange change(placement, first.Driver());
    for (const Step& step : steps_) {
      change.Begin(step.directory);
      step.change();
    }
    for (const File& file : files_) {
      if (file.names.empty()) {
        file.record->PrepareToEnd();
      } else {
        change.LayoutOf(*file.record).SetFileNames(file.names);
      }
    }
    change.Store();
  });
  for (const File& file : files_) file.record->SetEnds(file.names.empty());
}

}  // namespace ntfs
