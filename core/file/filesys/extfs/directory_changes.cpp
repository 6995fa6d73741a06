/*
 * Adds, removes, renames and replaces names in a directory, and sets the permissions, owner and
 * times of the files behind them. An operation on names looks up its entries, opens and checks the
 * inodes, then gets the place of a record, a new one from InsertEntry or an existing one from
 * PlaceOf. Before names change it may tell the driver in which order blocks must reach the disk.
 * The last step is a callback, run by the driver's Complete or the inode's Remove, which fills or
 * clears records and adjusts link counts. room_ and names_ describe the same blocks, so they must
 * follow each change of a record.
 */
#include <algorithm>
#include <cstring>
#include <optional>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/extfs/directory.h"
#include "core/file/filesys/extfs/directory_block.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/extfs/file.h"
#include "core/file/filesys/extfs/hashed_index.h"
#include "core/file/filesys/extfs/write_order.h"

// What changes a directory. Each operation first does all that can fail, and names or forgets a
// file at the end, in blocks that it holds already.

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/directory_changes"};

std::string ToStoredName(const std::u16string& name) {
  std::string stored;
  Common::Utf16ToUtf8(stored, name.c_str());
  return stored;
}

bool IsDots(std::string_view name) {
  return name == "." || name == "..";
}

// Leaves the record's length alone: the caller sets it, and it must be at least RecordSize of the
// name's length.
void WriteEntry(const ExtfsDriver& driver, EntryHeader& entry, std::string_view name,
                const ExtfsInode& inode) {
  // The disk counts inodes from 1 and the driver from 0, so index 11 is stored as 12. A stored 0
  // marks a free record.
  entry.inode = inode.Index() + 1;
  entry.name_length = uint8_t(name.size());
  entry.type =
      driver.Super().incompatible & kFileTypes ? ConvertToDirEntryType(inode.GetFileType()) : 0;
  memcpy(&entry + 1, name.data(), name.size());
}

// Counts the bytes for a new record, in the place of a free entry or behind one in use.
uint32_t RoomIn(const EntryHeader& header) {
  // The checksum at a block's end looks like a free record too, except for its type. Counted as
  // room, it would be overwritten by a name.
  if (header.inode == 0) return header.type == kEntryTail ? 0 : header.Length();
  // A record of 40 bytes with a name of 5 needs 8 + 8 = 16, which leaves 24. The min gives 0 for a
  // record too short for its name, where a plain subtraction would wrap round.
  return header.Length() - std::min(header.Length(), RecordSize(header.name_length));
}

// The number of a new inode. It becomes free again unless Keep is called.
class AllocatedInode {
 public:
  explicit AllocatedInode(ExtfsDriver& driver)
      : driver_(driver), index_(driver.GetInodeAllocator().Allocate()) {}
  AllocatedInode(const AllocatedInode&) = delete;
  ~AllocatedInode() {
    if (kept_) return;
    // An exception that left the destructor would end the program, so the driver keeps the failure
    // instead.
    try {
      driver_.Free(kFreedInodes, index_, 1);
    } catch (...) {
      driver_.KeepFailure(CaughtVolumeError());
    }
  }

  uint32_t Index() const { return index_; }
  void Keep() { kept_ = true; }

 private:
  ExtfsDriver& driver_;
  const uint32_t index_;
  bool kept_ = false;
};

}  // namespace

// Finds a place for a name that the directory doesn't have yet; FillEntry writes it there later.
// `renamed` is the record that a rename within this directory gives up, or null.
EntryPlace ExtfsDirectory::InsertEntry(const std::string& name, const EntryPlace* renamed) {
  if (name.empty() || name.size() > kLongestName || IsDots(name) || name.find('/') != name.npos) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
  if (FindEntry(name)) throw Common::Error(kHere.At(), Common::kAlreadyExists);
  // This comes before lengths are measured, since AddDirentTail may shorten the very record that
  // `renamed` points to. FindRoom also takes each block for a plain one.
  if (inode_->IsIndexed()) DropIndex();
  const uint32_t length = RecordSize(uint32_t(name.size()));
  const bool fits = renamed && renamed->Header().Length() >= length;
  const EntryPlace place = fits ? *renamed : FindRoom(length);
  driver_.FlushLostName(Id(), HashOf(name), place.block);
  return place;
}

// Takes the first gap that is long enough. room_ has a figure for each block that its longest gap
// shouldn't exceed, so blocks with too small a one are skipped unread. A scan in vain replaces the
// figure with the real one.
EntryPlace ExtfsDirectory::FindRoom(uint32_t length) {
  while (LearnNames()) continue;
  for (uint32_t block = 0; block < room_.size(); ++block) {
    if (room_[block] < length) continue;
    uint32_t most = 0;
    EntryScan scan(driver_, inode_, block, block + 1);
    while (most < length && scan.NextRecord()) most = std::max(most, RoomIn(scan.Header()));
    // The scan stopped at the record that brought `most` up to the length, so its place is the one
    // to use.
    if (most >= length) return SplitRecord(scan.Place());
    room_[block] = most;
  }
  EntryPlace place{AppendBlock(driver_, *inode_), uint32_t(room_.size()), 0};
  // The disk gets the block before the inode that leads there, and the names in it after those that
  // they lead to.
  driver_.WriteNewBuffer(place.block);
  return place;
}

// What a live record doesn't need becomes a free one.
EntryPlace ExtfsDirectory::SplitRecord(EntryPlace place) {
  // A free record is handed out whole. What its name leaves over counts as room again in RoomIn.
  if (place.Header().inode == 0) return place;
  const uint32_t length = RoomIn(place.Header());
  EntryHeader& old = place.Change();
  const uint32_t used = old.Length() - length;
  old.SetLength(used);
  // With 40 bytes and a name of 5, the old record keeps 16 and the new one starts 16 bytes further
  // on with 24. The lengths still add up to 40, so a scan finds the next record where it was.
  place.offset += used;
  EntryHeader& rest = place.Change();
  // Inode 0 makes this a valid free record, so the block can be committed now even if the
  // operation fails before a name is written.
  memset(&rest, 0, sizeof(rest));
  rest.SetLength(length);
  CommitBuffer(driver_, *inode_, place.block);
  return place;
}

void ExtfsDirectory::FillEntry(EntryPlace& place, const std::string& name,
                               const ExtfsInode& inode) {
  // On a damaged volume something else may have written to the block since the entry was checked.
  place.block.CheckRange(place.offset, RecordSize(uint32_t(name.size())));
  WriteEntry(driver_, place.Change(), name, inode);
  CommitBuffer(driver_, *inode_, place.block);
  names_.Add(HashOf(name), place.Position());
  inode_->MarkModified();
}

// Wipes only the inode number. The record keeps its length, so scans still step over it and a
// rename can put the new name in the same place.
void ExtfsDirectory::ClearEntry(EntryPlace& place) {
  place.block.CheckRange(place.offset, RecordSize(place.Header().name_length));
  // The hash comes from the name still in the record, and must be the one that FillEntry added, or
  // names_ would keep a stale place.
  const size_t name = HashOf(NameOf(place.Header()));
  driver_.RememberLostName(Id(), name, place.block);
  names_.Remove(name, place.Position());
  // No gap is longer than a block, so this figure makes FindRoom scan the block again.
  if (place.index < room_.size()) room_[place.index] = driver_.BytesPerBlock();
  place.Change().inode = 0;
  CommitBuffer(driver_, *inode_, place.block);
  inode_->MarkModified();
}

// A new checksum mustn't cover old damage, which an index lets through.
EntryPlace ExtfsDirectory::PlaceOf(const DirectoryEntry& entry) {
  auto block = inode_->GetBlock(entry.block);
  VerifyDirectoryBlock(driver_, *inode_, block);
  return {block, entry.block, entry.offset};
}

// Names can't be added to a hash tree here, so the directory goes on without one. All its blocks,
// those of the tree too, count as plain ones then, and need the checksum of such.
void ExtfsDirectory::DropIndex() {
  std::vector<EntryPlace> without_tail;  // the last record of each block
  // Without metadata checksums there is nothing to verify or to add, so both loops stay idle and
  // only the flag is cleared.
  const uint64_t blocks =
      driver_.HasMetadataChecksums() ? inode_->GetSize() / driver_.BytesPerBlock() : 0;
  for (uint64_t i = 0; i < blocks; ++i) {
    const auto block = inode_->GetBlock(i);
    if (i == 0 || IsIndexNode(driver_, block)) {
      VerifyDXBlock(driver_, *inode_, block, i == 0);
    } else {
      VerifyDirectoryBlock(driver_, *inode_, block);
    }
    if (FindDirentTail(block)) continue;
    EntryScan scan(driver_, inode_, i, i + 1);
    while (scan.NextRecord()) {
      if (scan.IsLastInBlock()) without_tail.push_back(scan.Place());
    }
  }
  // Changes start only after the loop has verified each block, so damage found in a later one
  // leaves the directory as it was.
  for (EntryPlace& last : without_tail) AddDirentTail(driver_, *inode_, last.block, last.offset);
  inode_->Change().flags &= ~kIndexedDirectory;
}

// Until Complete no name leads to the new inode. An exception before that gives its number back
// through AllocatedInode, and the record from InsertEntry stays free.
InodeRef ExtfsDirectory::CreateInode(const std::string& name, const NewInode& what,
                                     const std::string& target) {
  const bool directory = what.type == kDirectory;
  // The ".." of a subdirectory is a link to this directory, so the count must have room for one
  // more.
  if (directory) inode_->CheckLinkCount();
  what.Check();
  EntryPlace place = InsertEntry(name);
  if (directory) driver_.WriteBeforeLosers(place.block);  // files may move there
  AllocatedInode number(driver_);
  driver_.GetInodeAllocator().UseTable(number.Index());
  const InodeRef inode = driver_.Inodes().Create(number.Index(), *inode_, what);
  if (what.type == kSymbolicLink) inode->SetSymbolicLinkTarget(target);
  if (directory) {
    auto block = AppendBlock(driver_, *inode);
    auto& dot = block.Change<EntryHeader>(0);
    // Read before SetLength changes it. If the free entry has 4096 bytes, "." takes 12 and ".."
    // the other 4084, so that the two fill it exactly.
    const uint32_t length = dot.Length();
    WriteEntry(driver_, dot, ".", *inode);
    dot.SetLength(RecordSize(1));
    auto& dot_dot = block.Change<EntryHeader>(RecordSize(1));
    WriteEntry(driver_, dot_dot, "..", *inode_);
    dot_dot.SetLength(length - RecordSize(1));
    CommitBuffer(driver_, *inode, block);
  }
  driver_.Complete([&] {
    if (directory) {
      inode_->IncLinkCount();
      driver_.GetInodeAllocator().CountDirectory(number.Index(), 1);
    }
    inode->IncLinkCount();
    number.Keep();
    FillEntry(place, name, *inode);
  });
  return inode;
}

// Opens an existing plain file without emptying it, but refuses one that is open already.
FilePtr ExtfsDirectory::Create(const std::u16string& name) {
  const std::string stored = ToStoredName(name);
  const auto entry = FindEntry(stored);
  if (!entry) return driver_.GetFileObject(CreateInode(stored, {.type = kPlainFile}));
  const InodeRef inode = driver_.OpenInode(entry->inode_index);
  if (inode->GetFileType() != kPlainFile || driver_.FindFileObject(inode->Index())) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
  return driver_.GetFileObject(inode);
}

void ExtfsDirectory::CreateDir(const std::u16string& name) {
  CreateInode(ToStoredName(name), {.type = kDirectory});
}

void ExtfsDirectory::CreateDeviceNode(const std::u16string& name, uint32_t type, uint32_t mode,
                                      uint32_t major, uint32_t minor) {
  CreateInode(ToStoredName(name),
              {.type = type, .permissions = mode, .major = major, .minor = minor});
}

void ExtfsDirectory::CreateSymLink(const std::u16string& name, const std::u16string& target) {
  const std::string stored = ToStoredName(name);
  const std::string stored_target = ToStoredName(target);
  const auto entry = FindEntry(stored);
  // Dots go to CreateInode although the directory has them, so that InsertEntry refuses them as
  // bad names and no target is set.
  if (!entry || IsDots(stored)) {
    CreateInode(stored, {.type = kSymbolicLink}, stored_target);
    return;
  }
  const InodeRef inode = driver_.OpenInode(entry->inode_index);
  if (inode->GetFileType() != kSymbolicLink) {
    throw Common::Error(kHere.At(), Common::kAlreadyExists);
  }
  inode->SetSymbolicLinkTarget(stored_target);
}

// Whoever counts the space of a project wants no file of another one below its directories.
void ExtfsDirectory::CheckProject(const ExtfsInode& inode, const Common::Failure& failure) const {
  if (inode_->Record().flags & kInheritsProject && inode.GetProjectId() != inode_->GetProjectId()) {
    throw Common::Error(kHere.At(), failure);
  }
}

void ExtfsDirectory::CreateHardLink(const std::u16string& new_name, DirectoryObject* directory,
                                    const std::u16string& existing) {
  const InodeRef inode =
      driver_.OpenInode(static_cast<ExtfsDirectory*>(directory)->GetEntry(existing).inode_index);
  // A second name for a directory could close a loop in the tree, and its ".." can name only one
  // parent.
  if (inode->GetFileType() == kDirectory) throw Common::Error(kHere.At(), Common::kCreateFailed);
  CheckProject(*inode, Common::kCreateFailed);
  inode->CheckLinkCount();
  const std::string stored = ToStoredName(new_name);
  EntryPlace place = InsertEntry(stored);
  driver_.WriteBeforeLosers(place.block);  // the old name may go
  driver_.Complete([&] {
    inode->IncLinkCount();
    FillEntry(place, stored, *inode);
  });
}

InodeRef ExtfsDirectory::OpenToRemove(const DirectoryEntry& entry, bool directory) {
  const auto refuse = [](const Common::Failure& failure) {
    throw Common::Error(kHere.At("RemoveEntry"), failure);
  };
  if (IsDots(entry.name)) refuse(Common::kDeleteFailed);
  // Reserved inodes are the volume's own.
  Require(entry.inode_index >= driver_.ReservedInodes(), kHere.At());
  const InodeRef inode = driver_.OpenInode(entry.inode_index);
  if ((inode->GetFileType() == kDirectory) != directory) refuse(Common::kDeleteFailed);
  // The reference taken above must be the only one; another means that the inode is still in use
  // elsewhere.
  if (inode->References() != 1) refuse(Common::kAccessDenied);
  return inode;
}

void ExtfsDirectory::RemoveEntry(const DirectoryEntry& entry, bool directory) {
  const InodeRef inode = OpenToRemove(entry, directory);
  EntryPlace place = PlaceOf(entry);
  // Files may have left the directory, and a file may have another name since a moment ago.
  if (directory ? driver_.Inodes().HaveOldNames() : inode->Record().links > 1) {
    driver_.WriteAfterTakers(place.block);
  }
  inode->Remove([&] {
    ClearEntry(place);
    // The ".." of the removed directory was a link to this one.
    if (directory) inode_->DecLinkCount();
  });
}

void ExtfsDirectory::Rename(const std::u16string& name, DirectoryObject* target,
                            const std::u16string& new_name) {
  auto& to = *static_cast<ExtfsDirectory*>(target);
  const DirectoryEntry entry = GetEntry(name);
  if (IsDots(entry.name)) throw Common::Error(kHere.At(), Common::kCreateFailed);
  const InodeRef inode = driver_.OpenInode(entry.inode_index);
  to.CheckProject(*inode, Common::kRenameFailed);

  // A directory says where it lies, and each of those below it is a link to it.
  std::optional<EntryPlace> parent;
  // For a file, or a move within one directory, `parent` stays empty, and ".." and the
  // directories' link counts stay as they are.
  if (inode->GetFileType() == kDirectory && to.inode_ != inode_) {
    to.inode_->CheckLinkCount();
    // In an indexed directory "." and ".." lie in the root of the tree, whose checksum is of
    // another kind than that of plain blocks.
    if (inode->IsIndexed()) VerifyDXBlock(driver_, *inode, inode->GetBlock(0), true);
    EntryScan scan(driver_, inode, 0, 1);
    while (!parent && scan.Next(false)) {
      if (scan.Name() == "..") parent = scan.Place();
    }
    Require(parent && parent->Header().inode == inode_->Index() + 1, kHere.At());
  }
  EntryPlace place = PlaceOf(entry);
  const std::string stored = ToStoredName(new_name);
  EntryPlace new_place = to.InsertEntry(stored, &to == this ? &place : nullptr);
  // The new name must reach the disk before the old one goes, so that a power cut between them
  // leaves two names rather than none.
  driver_.WriteBefore(new_place.block, place.block);

  driver_.Complete([&] {
    // Both places may be the same record. Clearing it after filling would wipe the new name's
    // inode number and drop the wrong hash from names_.
    ClearEntry(place);
    to.FillEntry(new_place, stored, *inode);
    if (place != new_place) inode->LoseName();
    if (!parent) return;
    to.inode_->IncLinkCount();
    // The record lies in the moved directory's own block, so the checksum below is made with its
    // inode and not with a parent's.
    parent->Change().inode = to.inode_->Index() + 1;
    if (inode->IsIndexed()) {
      CommitIndexRoot(driver_, *inode, parent->block);
    } else {
      CommitBuffer(driver_, *inode, parent->block);
    }
    inode_->DecLinkCount();
  });
}

void ExtfsDirectory::Replace(const std::u16string& name, DirectoryObject* target,
                             const std::u16string& new_name) {
  auto& to = *static_cast<ExtfsDirectory*>(target);
  const DirectoryEntry entry = GetEntry(name);
  const DirectoryEntry replaced = to.GetEntry(new_name);
  // Both names lead to the same inode already, so only the old name has to go.
  if (entry.inode_index == replaced.inode_index) return RemoveEntry(entry, false);
  const InodeRef inode = driver_.OpenInode(entry.inode_index);
  to.CheckProject(*inode, Common::kRenameFailed);
  const InodeRef old_inode = to.OpenToRemove(replaced, false);
  if (old_inode->Record().links > 1) driver_.FlushBuffers();  // its other name may be new
  EntryPlace place = PlaceOf(entry);
  EntryPlace new_place = to.PlaceOf(replaced);
  driver_.WriteBefore(new_place.block, place.block);
  old_inode->Remove([&] {
    ClearEntry(place);
    // The record holds this very name already, so it fits without a search for room.
    to.FillEntry(new_place, replaced.name, *inode);
    inode->LoseName();
  });
}

// The mode belongs to the inode, so it changes for the file's other hard links too.
void ExtfsDirectory::SetUnixPermissions(const std::u16string& name, uint32_t mode) {
  driver_.OpenInode(GetEntry(name).inode_index)->SetPermissions(mode);
}

void ExtfsDirectory::SetUnixOwner(const std::u16string& name, uint32_t user, uint32_t group) {
  driver_.OpenInode(GetEntry(name).inode_index)->SetOwner(user, group);
}

void ExtfsDirectory::SetTime(const std::u16string& name, int64_t modification, int64_t creation,
                             int64_t access) {
  const InodeRef inode = driver_.OpenInode(GetEntry(name).inode_index);
  if (ExtfsFile* file = driver_.FindFileObject(inode->Index())) {
    return file->SetTime(modification, creation, access);
  }
  inode->SetTimes(modification, creation, access);
}

void ExtfsDirectory::SetDOSAttributes(const std::u16string&, uint32_t) {
  throw Common::Error(kHere.At(), Common::kNotSupported);
}

}  // namespace extfs
