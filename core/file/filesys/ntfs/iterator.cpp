/*
 * Steps through the entries of a directory's index tree and answers questions about the current
 * one. Each step copies the entry out of the tree, along with the tree's generation. While the
 * generation matches, the position holds; once it differs, FindAgain looks the name up anew. Name,
 * sizes, times and attributes come from the copy, while security, links, short name and first
 * sector go through OpenRecord to the file's own record. The strings handed out live in members
 * that Next clears, so their pointers are good for one step at most.
 */
#include "core/file/filesys/ntfs/iterator.h"

#include <algorithm>

#include "core/file/filesys/ntfs/reparse.h"
#include "core/file/filesys/ntfs/reparse_format.h"
#include "core/file/filesys/ntfs/times.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/iterator"};

constexpr uint32_t kListedDirectory = 0x10;  // as DOS attributes have it

}  // namespace

bool NTFSIterator::IsHiddenEntry(NTFSDriver& driver, const IndexEntry& entry) {
  return driver.IsExcluded(entry.file_reference) || BelongsToSystem(entry) ||
         NameOf(KeyOf(entry)).name_space == kShortName;
}

// Needs a position that isn't at the end. The entry is copied in its full length, so that it can
// still be read after the tree has changed.
void NTFSIterator::KeepEntry() {
  ITreeT& tree = directory_->Tree();
  generation_ = tree.Generation();
  const IndexEntry& entry = tree.Entry(position_);
  const auto* start = reinterpret_cast<const uint8_t*>(&entry);
  entry_.assign(start, start + entry.length);
}

// Finds the cursor's place again after a change of the directory. Returns whether the entry is
// still there; else the position is on what comes behind it.
bool NTFSIterator::FindAgain() {
  ITreeT& tree = directory_->Tree();
  if (generation_ == tree.Generation()) return true;
  const LooseEntry old = entry_;
  const Bytes key = KeyOf(EntryOf(old));
  // LowerBound gives the first entry that isn't before the old name, so if that one is gone, this
  // is already its successor. In that case generation_ and entry_ stay as they were, and the next
  // call searches again.
  position_ = tree.LowerBound(key);
  if (!position_ || LettersOf(NameOf(tree.Key(position_))) != LettersOf(NameOf(key))) return false;
  KeepEntry();
  return true;
}

const IndexEntry& NTFSIterator::Entry() {
  // The result doesn't matter here: if the entry is gone, the old copy is returned.
  if (generation_ != directory_->Tree().Generation()) FindAgain();
  return EntryOf(entry_);
}

bool NTFSIterator::Next() {
  name_.clear();
  short_name_.clear();
  target_.clear();
  ITreeT& tree = directory_->Tree();
  // If the entry is gone, FindAgain already stands on the one behind it, and another step would
  // leave out a file.
  if (FindAgain()) tree.Next(position_);
  while (position_ && IsHiddenEntry(directory_->Record().Driver(), tree.Entry(position_))) {
    tree.Next(position_);
  }
  if (position_) KeepEntry();
  return bool(position_);
}

std::unique_ptr<file_identifier> NTFSIterator::GetIdentifier() {
  return std::make_unique<the_identifier>(FileName(), nullptr, 0);
}

const char16_t* NTFSIterator::FileName() {
  if (name_.empty()) name_ = LettersOf(Name());
  return name_.c_str();
}

// Of a file with extended attributes, Linux leaves their size in the tag's place. A damaged file
// counts as one that stands for nothing else, so that the rest of its directory can be listed.
uint32_t NTFSIterator::GetReparseTag() {
  const uint32_t tag = Name().reparse_tag;
  if (tag & kWindowsTag) return tag;
  try {
    NTFSDriver& driver = directory_->Record().Driver();
    return NTFSFileObject(driver.OpenFileRecord(Entry().file_reference)).GetReparseTag();
  } catch (const Common::Error& error) {
    // Only damage is swallowed; other errors go on to the caller.
    if (error.Code() != Common::kFileCorrupted.code) throw;
    return 0;
  }
}

uint32_t NTFSIterator::FileType() {
  constexpr uint32_t kCloud = 0x9000001A;
  constexpr uint32_t kCloudVariants = 0xF000;
  const ntfs::FileName& name = Name();
  const bool directory = name.attributes & kDirectoryAttribute;
  // The tag is asked for only if the attribute is set, since that may open the file's record.
  const uint32_t tag = name.attributes & kReparseAttribute ? GetReparseTag() : 0;
  switch (tag) {
    case kHsmLink:
    case kSymlink:
    case kFilterManagerLink:
      return directory ? kDirectoryLink : kSymbolicLink;
    case 0x80000009:
      return kReparseDirectory;
    case 0x80000013:
      return kReparseFile;
  }
  if (!directory) return kPlainFile;
  if (tag & kLeadsElsewhere) return kMountPoint;
  // The mask drops bits 12 to 15, so that 0x9000301A, for example, counts as 0x9000001A.
  return (tag & ~kCloudVariants) == kCloud ? kReparseDirectory2 : kDirectory;
}

int64_t NTFSIterator::ModificationTime() {
  return ToMilliseconds(Name().modification);
}
int64_t NTFSIterator::StatusChangeTime() {
  return ToMilliseconds(Name().change);
}
int64_t NTFSIterator::CreationTime() {
  return ToMilliseconds(Name().creation);
}
int64_t NTFSIterator::AccessTime() {
  return ToMilliseconds(Name().access);
}

FileRecordRef NTFSIterator::OpenRecord() {
  // An entry that is gone must not lead to its old file reference.
  if (!FindAgain()) throw Common::Error(kHere.At(), Common::kFileNotFound);
  return directory_->Record().Driver().OpenFileRecord(Entry().file_reference);
}

uint64_t NTFSIterator::StartSector() {
  const AttributeRef data = OpenRecord()->GetAttribute(kData);
  return data ? data->GetFirstSector() : 0;
}

const char16_t* NTFSIterator::ShortName() {
  const ntfs::FileName& own = Name();
  if (own.name_space != kLongName) return nullptr;
  for (const NameValue& value : OpenRecord()->FileNames()) {
    const ntfs::FileName& name = NameOf(value);
    // A file can have names in several directories, so the short one has to share the parent of
    // this entry.
    if (name.name_space != kShortName || name.parent != own.parent) continue;
    short_name_ = LettersOf(name);
    return short_name_.c_str();
  }
  return nullptr;
}

uint32_t NTFSIterator::DOSAttributes() {
  const uint32_t attributes = Name().attributes;
  return attributes & kDirectoryAttribute ? attributes - kDirectoryAttribute + kListedDirectory
                                          : attributes;
}

uint32_t NTFSIterator::GetRawSecurity(std::unique_ptr<uint8_t[]>& data) {
  // Cleared first, so that the caller gets null along with 0 when reading fails.
  data.reset();
  try {
    const std::vector<uint8_t> descriptor = NTFSFileObject(OpenRecord()).SecurityDescriptor();
    data = std::make_unique<uint8_t[]>(descriptor.size());
    std::ranges::copy(descriptor, data.get());
    return uint32_t(descriptor.size());
  } catch (const Common::Error&) {
    return 0;
  }
}

// A long name and its short one are one link.
uint32_t NTFSIterator::HardLinkCount() {
  uint32_t links = 0;
  bool has_long_name = false;
  for (const NameValue& name : OpenRecord()->FileNames()) {
    // Two POSIX names beside a long and a short one give 2 + 1 = 3.
    NameOf(name).name_space == kPosixName ? void(++links) : void(has_long_name = true);
  }
  return links + has_long_name;
}

const char16_t* NTFSIterator::SymbolicLinkTarget() {
  if (target_.empty()) {
    const AttributeRef data = OpenRecord()->GetAttribute(kReparsePoint);
    if (!data || data->Size() > kMaxReparseSize) return nullptr;
    target_ = GetLinkTarget(data->ReadAll(kMaxReparseSize));
  }
  return target_.empty() ? nullptr : target_.c_str();
}

}  // namespace ntfs
