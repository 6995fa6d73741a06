#include <algorithm>
#include <cstring>

#include "core/common/clock.h"
#include "core/file/filesys/ntfs/file.h"
#include "core/file/filesys/ntfs/name_change.h"
#include "core/file/filesys/ntfs/reparse.h"
#include "core/file/filesys/ntfs/reparse_format.h"
#include "core/file/filesys/ntfs/times.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/directory_changes"};

void CheckLength(const std::u16string& name) {
  if (name.empty() || name.size() > kMaxNameLength) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
}

// Counts a file's names without the short ones, which go with long ones.
size_t CountLinks(const std::vector<NameValue>& names) {
  return size_t(std::ranges::count_if(
      names, [](const NameValue& name) { return NameOf(name).name_space != kShortName; }));
}

// Finds the long name that belongs to a short one, or the reverse, in the same directory.
const NameValue* FindPartner(const std::vector<NameValue>& names, const NameValue& name) {
  const uint8_t own = NameOf(name).name_space;
  if (own != kLongName && own != kShortName) return nullptr;
  const uint8_t wanted = own == kLongName ? kShortName : kLongName;
  const auto found = std::ranges::find_if(names, [&](const NameValue& other) {
    return NameOf(other).name_space == wanted && NameOf(other).parent == NameOf(name).parent;
  });
  return found == names.end() ? nullptr : &*found;
}

// Finds the file's name that an entry shows.
auto FindName(const std::vector<NameValue>& names, Bytes key) {
  return std::ranges::find_if(names, [&](const NameValue& other) {
    return NameOf(other).parent == NameOf(key).parent &&
           LettersOf(NameOf(other)) == LettersOf(NameOf(key));
  });
}

// Finds what goes together when a directory loses an entry: the file's name that the entry shows,
// and its partner if it has one.
std::vector<NameValue> FindLink(const std::vector<NameValue>& names, Bytes key) {
  const auto own = FindName(names, key);
  Require(own != names.end(), kHere.At());
  std::vector<NameValue> link{*own};
  if (const NameValue* partner = FindPartner(names, *own)) link.push_back(*partner);
  return link;
}

}  // namespace

bool HasEntries(BaseFileRecord& directory) {
  const NameCollation collation(directory.Driver().Upcase());
  return bool(ITreeT(directory, u"$I30", collation).Begin());
}

// Refuses names that can't be, and all of them in a junction: that has an index of its own, but
// every path through it leads elsewhere.
void NTFSDirectory::CheckNewName(const std::u16string& name) const {
  CheckLength(name);
  if (GetReparseTag() & kLeadsElsewhere) throw Common::Error(kHere.At(), Common::kCreateFailed);
}

// After a power cut a directory may show a name that the file's record lacks. All are added that it
// shows of the file, since a short one goes with its long one. They come first, so that each finds
// its partner among them. The others stay: any of them may lead to the contents, too, which then
// don't go with these.
void NTFSDirectory::AddMissingNames(BaseFileRecord& file, Bytes key) {
  std::vector<NameValue> names = file.FileNames();
  if (FindName(names, key) != names.end()) return;
  for (ITreeT::Position next = Tree().Begin(); next; Tree().Next(next)) {
    const Bytes shown = Tree().Key(next);
    if (Tree().Entry(next).file_reference == file.GetFileReference() &&
        FindName(names, shown) == names.end()) {
      names.emplace(names.begin(), shown.begin(), shown.end());
    }
  }
  file.SetFileNames(names);
}

// Finds an entry that is about to change, and mends the names of its file. Files of the system
// count as not existing, as when they're opened, and its own never lose a name.
ITreeT::Position NTFSDirectory::FindForChange(const std::u16string& name) {
  ITreeT::Position position = FindFile(name);
  const IndexEntry& entry = Tree().Entry(position);
  if ((entry.file_reference & kRecordNumber) < kFirstUserRecord ||
      (BelongsToSystem(entry) && driver_.ProtectsSystemFiles())) {
    throw Common::Error(kHere.At(), Common::kFileNotFound);
  }
  if (!IsDirectory(entry)) {
    AddMissingNames(*driver_.OpenFileRecord(entry.file_reference), Tree().Key(position));
  }
  return position;
}

FileRecordRef NTFSDirectory::OpenRecord(const std::u16string& name) {
  return driver_.OpenFileRecord(Tree().Entry(FindForChange(name)).file_reference);
}

FileRecordRef NTFSDirectory::CreateObject(const std::u16string& name, bool is_directory) {
  CheckNewName(name);
  if (Tree().FindNode(MakeName({}, name))) {
    throw Common::Error(kHere.At(), Common::kAlreadyExists);
  }
  FileRecordRef record = driver_.CreateFileRecord();
  const uint64_t now = FromMilliseconds(GetCurrentTimeMs());
  StandardInformation information{};
  information.creation = information.modification = information.change = information.access = now;
  if (is_directory) information.attributes = kDirectoryAttribute;
  information.security_id = GetStandardInformation().security_id;
  const uint32_t size = driver_.Version() < kVersion3 ? kOldStandardSize : sizeof(information);
  record->CreateAttribute(kStandardInformation, {},
                          {reinterpret_cast<const uint8_t*>(&information), size});
  if (information.security_id == 0) NTFSFileObject(record).InheritSecurity(*this, is_directory);
  if (is_directory) {
    record->CreateAttribute(kIndexRoot, u"$I30",
                            ITreeT::MakeRoot(driver_, kFileName, kFileNameOrder));
    record->SetFlags(kRecordInUse | kDirectoryRecord);
  } else {
    record->CreateAttribute(kData, {});
  }

  ntfs::FileName header{};
  header.parent = GetFileReference();
  header.attributes = information.attributes;
  NameValue value = MakeName(header, name);
  NTFSFileObject(record).DescribeIn(NameOf(value));
  // The name comes first, since on a full disk the directory may reach the disk before the rest.
  record->SetFileNames({value});
  try {
    Tree().Insert(MakeNameEntry(record->GetFileReference(), value));
  } catch (...) {
    record->SetEnds(true);
    throw;
  }
  if (is_directory) driver_.WriteBehindFiles(Record());
  return record;
}

FilePtr NTFSDirectory::Create(const std::u16string& name) {
  try {
    return Open(name);
  } catch (const Common::Error& error) {
    if (error.Code() != Common::kFileNotFound.code) throw;
  }
  return new NTFSFile(CreateObject(name, false));
}

void NTFSDirectory::CreateDir(const std::u16string& name) {
  CreateObject(name, true);
}

void NTFSDirectory::Remove(const std::u16string& name) {
  const ITreeT::Position position = FindForChange(name);
  if (IsDirectory(Tree().Entry(position))) throw Common::Error(kHere.At(), Common::kDeleteFailed);
  RemoveLink(position);
}

void NTFSDirectory::RemoveDir(const std::u16string& name) {
  const ITreeT::Position position = FindForChange(name);
  const IndexEntry& entry = Tree().Entry(position);
  if (!IsDirectory(entry)) throw Common::Error(kHere.At(), Common::kDeleteFailed);
  const FileRecordRef record = driver_.OpenFileRecord(entry.file_reference);
  if (CountLinks(record->FileNames()) <= 1 && HasEntries(*record)) {
    throw Common::Error(kHere.At(), Common::kDeleteFailed);
  }
  if (!driver_.IsMovedFrom(*record)) return RemoveLink(position);
  driver_.FlushBuffers();
  RemoveLink(FindForChange(name));
}

void NTFSDirectory::RemoveLink(const ITreeT::Position& position) {
  NameChange change(driver_.OpenFileRecord(Tree().Entry(position).file_reference));
  const std::vector<NameValue> link = FindLink(change.Names(), Tree().Key(position));
  const bool has_others = change.Names().size() > link.size();
  if (has_others) driver_.BeginMove(Record());
  for (const NameValue& name : link) change.Remove(Tree(), name);
  change.Store();
  if (has_others) driver_.EndMove(Record());
}

void NTFSDirectory::Rename(const std::u16string& name, FileSystemDriver::DirectoryObject* target,
                           const std::u16string& new_name) {
  Move(name, static_cast<NTFSDirectory&>(*target), new_name, false);
}

// Flushes first, so that the disk has the new file, and the other names of the old one, before the
// name changes hands.
void NTFSDirectory::Replace(const std::u16string& name, FileSystemDriver::DirectoryObject* target,
                            const std::u16string& new_name) {
  driver_.FlushBuffers();
  Move(name, static_cast<NTFSDirectory&>(*target), new_name, true);
}

void NTFSDirectory::Move(const std::u16string& name, NTFSDirectory& target,
                         const std::u16string& new_name, bool replaces) {
  target.CheckNewName(new_name);
  const ITreeT::Position position = FindForChange(name);
  const ITreeT::Position taken = replaces ? target.FindForChange(new_name) : ITreeT::Position();
  const bool leaves = &target != this;
  if (leaves) driver_.BeginMove(Record());
  const Bytes key = Tree().Key(position);
  NameChange change(driver_.OpenFileRecord(Tree().Entry(position).file_reference));
  const std::vector<NameValue> old = FindLink(change.Names(), key);
  ntfs::FileName header = NameOf(key);
  header.parent = target.GetFileReference();
  header.name_space = kPosixName;
  if (replaces) {
    const FileRecordRef owner = driver_.OpenFileRecord(target.Tree().Entry(taken).file_reference);
    change.TakeOver(target.Tree(), MakeName(header, new_name), owner,
                    FindLink(owner->FileNames(), target.Tree().Key(taken)));
  } else {
    change.Add(target.Tree(), MakeName(header, new_name));
  }
  for (const NameValue& old_name : old) {
    if (std::ranges::count(change.Names(), old_name)) change.Remove(Tree(), old_name);
  }
  change.Store();
  if (!leaves) return;
  driver_.WriteBehindFiles(target.Record());
  driver_.EndMove(Record());
}

void NTFSDirectory::CreateHardLink(const std::u16string& new_name,
                                   FileSystemDriver::DirectoryObject* directory,
                                   const std::u16string& existing) {
  CheckNewName(new_name);
  auto& source = static_cast<NTFSDirectory&>(*directory);
  const IndexEntry& entry = source.Tree().Entry(source.FindForChange(existing));
  if (IsDirectory(entry)) throw Common::Error(kHere.At(), Common::kCreateFailed);
  ntfs::FileName header = NameOf(KeyOf(entry));
  header.parent = GetFileReference();
  header.name_space = kPosixName;
  NameChange change(driver_.OpenFileRecord(entry.file_reference));
  change.Add(Tree(), MakeName(header, new_name));
  change.Store();
  driver_.WriteBehindFiles(Record());
}

void NTFSDirectory::CreateSymLink(const std::u16string& name, const std::u16string& target) {
  const std::vector<uint8_t> data = MakeJunction(target);
  if (data.size() > kMaxReparseSize || !driver_.ReparsePoints()) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
  const FileRecordRef record = CreateObject(name, true);
  try {
    NTFSFileObject(record).SetReparsePoint(data);
  } catch (...) {
    RemoveLink(FindFile(name));
    throw;
  }
}

void NTFSDirectory::SetDOSAttributes(const std::u16string& name, uint32_t attributes) {
  NTFSFileObject(OpenRecord(name)).SetDOSAttributes(attributes);
}

void NTFSDirectory::SetRawSecurity(const std::u16string& name, const void* data, uint32_t size) {
  NTFSFileObject(OpenRecord(name)).SetSecurityDescriptor({static_cast<const uint8_t*>(data), size});
}

void NTFSDirectory::SetTime(const std::u16string& name, int64_t modification, int64_t creation,
                            int64_t access) {
  NTFSFileObject(OpenRecord(name))
      .SetTime(FromMilliseconds(modification), FromMilliseconds(creation),
               FromMilliseconds(access));
}

void NTFSDirectory::SetShortName(const std::u16string& name, const char16_t* short_name) {
  const std::u16string letters = short_name;
  CheckLength(letters);
  if (Tree().FindNode(MakeName({}, letters))) {
    throw Common::Error(kHere.At(), Common::kRenameFailed);
  }
  const ITreeT::Position position = FindForChange(name);
  const Bytes key = Tree().Key(position);
  const ntfs::FileName old = NameOf(key);
  const std::u16string old_letters(LettersOf(NameOf(key)));
  NameChange change(driver_.OpenFileRecord(Tree().Entry(position).file_reference));
  std::vector<NameValue> here = change.Names();
  std::erase_if(here, [&](const NameValue& other) { return NameOf(other).parent != old.parent; });
  const bool has_long = std::ranges::any_of(
      here, [](const NameValue& other) { return NameOf(other).name_space & kLongName; });
  if (old.name_space == kPosixName && has_long) {
    throw Common::Error(kHere.At(), Common::kRenameFailed);
  }

  for (const NameValue& other : here) {
    const uint8_t name_space = NameOf(other).name_space;
    if (name_space == kShortName) {
      change.Remove(Tree(), other);
    } else if (name_space != kLongName && LettersOf(NameOf(other)) == old_letters) {
      change.SetNameSpace(Tree(), other, kLongName);
    }
  }
  ntfs::FileName header = old;
  header.name_space = old.name_space == kShortName && !has_long ? kLongAndShortName : kShortName;
  change.Add(Tree(), MakeName(header, letters));
  change.Store();
}

// Changes nothing when the entry is that of another file, whose name differs in letter case only.
void NTFSDirectory::UpdateIndexEntry(const NTFSFileObject& file, const NameValue& name) {
  const ITreeT::Position position = Tree().FindNode(name);
  if (!position || Tree().Entry(position).file_reference != file.GetFileReference()) return;
  const Bytes key = Tree().Key(position);
  NameValue updated(key.begin(), key.end());
  file.DescribeIn(NameOf(updated));
  if (!std::ranges::equal(key, updated)) {
    Tree().Replace(position, MakeNameEntry(file.GetFileReference(), updated));
  }
}

}  // namespace ntfs
