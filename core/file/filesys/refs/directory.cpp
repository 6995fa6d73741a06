/*
 * Presents the records of one directory table as a walkable and searchable list of entries. A
 * directory resolves its table and that table's root once and hands both to each iterator it
 * makes, which then moves a cursor of its own. Whatever the cursor lands on is decoded into stored
 * details and a name, and the simple getters answer from those. Opening data or reading a link
 * target goes back to the record itself, so the iterator must still stand on that entry.
 */
#include "core/file/filesys/refs/directory.h"

#include "core/file/filesys/refs/file.h"
#include "core/file/filesys/refs/link.h"

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/directory"};

}  // namespace

ReFSDirectory::ReFSDirectory(ReFSVolume& volume, uint64_t id)
    : DirectoryObject(volume, id),
      volume_(volume),
      table_(DirectoryTable(id)),
      root_(volume.FindTreeRoot(table_)) {}

// Gives null when the table has no named entry. Otherwise the iterator already stands on the first
// one, so a caller reads it before calling `Next`.
std::unique_ptr<FileSystemDriver::IteratorObject> ReFSDirectory::GetIterator() {
  auto entry = std::make_unique<ReFSIterator>(volume_, table_, root_);
  if (!entry->Next()) return nullptr;
  return entry;
}

std::unique_ptr<FileSystemDriver::IteratorObject> ReFSDirectory::GetIterator(
    const std::u16string& name) {
  auto entry = std::make_unique<ReFSIterator>(volume_, table_, root_);
  entry->FindName(name);
  return entry;
}

uint64_t ReFSDirectory::FindSubdir(const std::u16string& name) {
  return FindSubdir(*GetIterator(name));
}

uint64_t ReFSDirectory::FindSubdir(FileSystemDriver::IteratorObject& entry) {
  return static_cast<ReFSIterator&>(entry).DirectoryID();
}

FilePtr ReFSDirectory::Open(FileSystemDriver::IteratorObject* entry) {
  return static_cast<ReFSIterator*>(entry)->OpenFile();
}

ReFSIterator::ReFSIterator(ReFSVolume& volume, uint64_t table, const TreeNode& root)
    : volume_(volume), table_(table), cursor_(volume, root, table) {}

// Without an entry this puts back the defaults. Clearing the target makes `SymbolicLinkTarget`
// read it anew for the next entry.
void ReFSIterator::Describe(const std::optional<Record>& entry) {
  entry_ = entry;
  details_ = entry ? volume_.Describe(table_, *entry) : EntryDetails();
  name_ = entry ? ReadText(entry->key.subspan(sizeof(DirectoryKey))) : std::u16string();
  target_.clear();
}

void ReFSIterator::FindName(const std::u16string& name) {
  // The old record is dropped before the cursor moves, since its bytes end with the next search.
  Describe({});
  // An empty name is never searched for and ends in the same error as a missing one.
  if (!name.empty()) Describe(cursor_.Find(FileNameComparison(name, volume_.Upcase())));
  if (!entry_) throw Common::Error(kHere.At(), Common::kFileNotFound);
}

// Entries share the table with records that have no name.
bool ReFSIterator::Next() {
  Describe({});
  while (const auto record = cursor_.Next()) {
    // The key has to hold its header and at least one character, which also keeps the cast below
    // within bounds.
    if (record->key.size() < sizeof(DirectoryKey) + sizeof(char16_t)) continue;
    if (At<DirectoryKey>(record->key).type != kNameKey) continue;
    Describe(record);
    return true;
  }
  return false;
}

std::unique_ptr<file_identifier> ReFSIterator::GetIdentifier() {
  if (name_.empty()) return nullptr;
  return std::make_unique<the_identifier>(name_.c_str(), nullptr, 0);
}

uint64_t ReFSIterator::DirectoryID() const {
  if (!details_.is_directory) throw Common::Error(kHere.At(), Common::kFileNotFound);
  // The root's table number is given back as 0, the id under which `ReFSDirectory` takes the root.
  return details_.directory == kRootDirectory ? 0 : details_.directory;
}

FilePtr ReFSIterator::OpenFile() const {
  std::optional<TreeCursor> tree;
  if (entry_) tree = volume_.GetFileBTree(cursor_, *entry_);
  const FilePtr file = tree ? volume_.OpenData(*tree) : nullptr;
  if (!file) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return file;
}

uint32_t ReFSIterator::FileType() {
  const bool is_reparse_point = details_.attributes & kReparsePoint;
  const uint32_t tag = details_.reparse_tag;
  if (!details_.is_directory) {
    return is_reparse_point && tag == kSymbolicLinkTag ? kSymbolicLink : kPlainFile;
  }
  if (!is_reparse_point) return kDirectory;
  if (tag == kSymbolicLinkTag) return kDirectoryLink;
  if (tag == kPlaceholderTag) return kReparseDirectory;
  return tag & kNamesAnother ? kMountPoint : kDirectory;
}

uint64_t ReFSIterator::StartSector() {
  // Where missing starts are refused, a directory goes on to `OpenFile` and raises there.
  if (FileType() != kPlainFile && !volume_.RefusesMissingStarts()) return 0;
  return static_cast<ReFSFile&>(*OpenFile()).GetStartSector();
}

// A directory keeps its attributes in its own table.
std::optional<TreeCursor> ReFSIterator::OpenAttributes() const {
  if (!details_.is_directory) return volume_.GetFileBTree(cursor_, *entry_);
  TreeCursor directory = volume_.OpenTable(details_.directory);
  const auto self = directory.Find(DirectorySelfComparison());
  Require(self.has_value(), kHere.At());
  return directory.Inside(self->value);
}

const char16_t* ReFSIterator::SymbolicLinkTarget() {
  const uint32_t tag = details_.reparse_tag;
  if (target_.empty() && details_.attributes & kReparsePoint &&
      (tag == kSymbolicLinkTag || tag == kMountPointTag)) {
    std::optional<TreeCursor> attributes = OpenAttributes();
    // An attribute that yields no target is passed over and the next is tried. The result is kept
    // until the entry changes.
    while (attributes && target_.empty()) {
      const auto attribute = attributes->Next();
      if (!attribute) break;
      if (volume_.IsLinkAttribute(attribute->key)) {
        target_ = ReadLinkTarget(attribute->value, tag);
      }
    }
  }
  return target_.empty() ? nullptr : target_.c_str();
}

}  // namespace refs
