/*
 * Finds directory entries by name or identifier, and makes cursors, files, subdirectory ids and
 * backups from them. EntryScan walks the blocks record by record and checks them on the way;
 * iteration, name lookup and the table of names all rest on it. A lookup first gets candidate
 * blocks, from the index on the disk if the directory has one, else from a table of name hashes in
 * memory that is filled block by block. ScanBlock then compares the stored names in those blocks.
 * What is found is a copy, so a cursor's entry is looked up afresh before it's opened or backed
 * up.
 */
#include "core/file/filesys/extfs/directory.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/extfs/backup.h"
#include "core/file/filesys/extfs/directory_block.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/extfs/file.h"
#include "core/file/filesys/extfs/hashed_index.h"
#include "core/file/filesys/extfs/iterator.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/directory"};

// Indices count from 0, while the numbers in entries count from 1, so the root's number 2 is index
// 1 here.
constexpr uint32_t kRootIndex = 1;

// Walks are many and long, so a cached block notes the directory whose entries were checked there.
// No directory has the index 0.
little_uint32_t& CheckedDirectory(const FileSystemBufferHolder::BufferRef& block) {
  return reinterpret_cast<little_uint32_t&>(block.Notes()[4]);
}

}  // namespace

// The offset starts at a block's end, which makes the first NextRecord read a block. `end` is cut
// to the directory's size, so a range beyond it is simply empty.
EntryScan::EntryScan(ExtfsDriver& driver, const InodeRef& directory, uint64_t first, uint64_t end)
    : driver_(driver),
      directory_(directory),
      end_(std::min(end, directory->GetSize() / driver.BytesPerBlock())),
      next_block_(first),
      next_offset_(driver.BytesPerBlock()) {}

bool EntryScan::NextRecord() {
  if (next_offset_ == driver_.BytesPerBlock()) {
    if (next_block_ >= end_) return false;
    ReadBlock();
  }
  offset_ = next_offset_;
  header_ = &block_.At<EntryHeader>(offset_);
  // This is checked each time: on a damaged volume something else may have written to the block
  // meanwhile.
  const uint32_t length = header_->Length();
  // A record must hold its header and name and stay within its block: at offset 4084 of 4096 it
  // can have 12 bytes at most. As the length can't be 0, the walk always advances.
  Require(length % 4 == 0 && length >= sizeof(*header_) + header_->name_length &&
              length <= driver_.BytesPerBlock() - offset_,
          kHere.At());
  if (!is_checked_) CheckEntry();
  next_offset_ += length;
  // The note is made only when the block's last record has passed, so a walk that stops midway
  // leaves none. The offset has to be advanced first, since IsLastInBlock goes by it.
  if (!is_checked_ && IsLastInBlock()) CheckedDirectory(block_) = directory_->Index();
  return true;
}

bool EntryScan::Next(bool skip_dots) {
  while (NextRecord()) {
    // A free record has inode number 0, and so has the checksum tail, which is therefore passed
    // over as well.
    if (Header().inode == 0 || driver_.IsInodeExcluded(Header().inode - 1)) continue;
    if (!skip_dots || (Name() != "." && Name() != "..")) return true;
  }
  return false;
}

// The blocks of an index have checksums of another kind, which their own readers verify. So nothing
// of an indexed directory is verified here, nor marked as if it were.
void EntryScan::ReadBlock() {
  auto block = directory_->GetBlock(next_block_);
  if (!directory_->IsIndexed()) VerifyDirectoryBlock(driver_, *directory_, block);
  block_ = std::move(block);
  // A note with another directory's index doesn't count, so the entries are then checked again for
  // this one.
  is_checked_ = CheckedDirectory(block_) == directory_->Index();
  ++next_block_;
  next_offset_ = 0;
}

DirectoryEntry EntryScan::Entry() const {
  const EntryHeader& header = Header();
  // Without this feature the byte isn't a type, and callers have to ask the inode.
  const bool has_type = driver_.Super().incompatible & kFileTypes;
  return {.inode_index = header.inode - 1,
          .type = has_type ? ConvertDirEntryType(header.type) : kUnknownType,
          .block = uint32_t(next_block_ - 1),
          .offset = offset_,
          .name = std::string(Name())};
}

void EntryScan::CheckEntry() const {
  const EntryHeader& header = Header();
  // The number counts from 1, so it may equal the count of inodes.
  Require(header.inode <= driver_.Super().inodes_count, kHere.At());
  if (header.inode == 0) return;

  const std::string_view name = Name();
  Require(!name.empty() && name.find('/') == name.npos && name.find('\0') == name.npos, kHere.At());
  if (name != "." && name != "..") return;
  const uint32_t index = header.inode - 1;
  // "." must lead back to this directory. For ".." the parent isn't known here, so it need only be
  // a directory by its type, if it has one, and not a hidden inode.
  Require(name == ".." || index == directory_->Index(), kHere.At());
  Require((header.type == 0 || ConvertDirEntryType(header.type) == kDirectory) &&
              !driver_.IsInodeExcluded(index),
          kHere.At());
}

// Id 0 stands for the root; any other id is the inode's index.
ExtfsDirectory::ExtfsDirectory(ExtfsDriver& driver, uint64_t id)
    : DirectoryObject(driver, id), driver_(driver), inode_(driver.OpenInode(id ? id : kRootIndex)) {
  const uint64_t size = inode_->GetSize();
  Require(inode_->GetFileType() == kDirectory, kHere.At());
  Require(size != 0 && size % driver.BytesPerBlock() == 0, kHere.At());
}

std::optional<DirectoryEntry> ExtfsDirectory::ScanBlock(std::string_view name, uint64_t block) {
  EntryScan scan(driver_, inode_, block, block + 1);
  // Dots are included, so lookups can find "." and "..".
  while (scan.Next(false)) {
    if (scan.Name() == name) return scan.Entry();
  }
  return {};
}

bool ExtfsDirectory::LearnNames() {
  // There is one element in `room_` for each block learned, so its size is the next block to
  // learn.
  const uint64_t block = room_.size();
  if (block >= inode_->GetSize() / driver_.BytesPerBlock()) return false;
  EntryScan scan(driver_, inode_, block, block + 1);
  while (scan.Next(false)) names_.Add(HashOf(scan.Name()), scan.Place().Position());
  // Added only after the whole block was read, so one that raises an error doesn't count as
  // learned. A full block is more than any record can spare, which makes it a valid first bound.
  room_.push_back(driver_.BytesPerBlock());
  return true;
}

std::optional<DirectoryEntry> ExtfsDirectory::FindEntry(std::string_view name) {
  std::optional<DirectoryEntry> entry;
  const auto is_in = [&](uint64_t block) { return (entry = ScanBlock(name, block)).has_value(); };
  if (inode_->IsIndexed()) {
    // Stops at the first candidate block that holds the name; `is_in` leaves the entry in `entry`.
    std::ranges::any_of(LookupInDXTree(driver_, *inode_, name), is_in);
  } else {
    // The table knows only hashes, and names can share one, so `is_in` compares the names
    // themselves. A place becomes a block by division: byte 9000 lies in block 2 of 4096 bytes.
    names_.Find(
        HashOf(name), [&](uint64_t place) { return is_in(place / driver_.BytesPerBlock()); },
        [&] { return LearnNames(); });
  }
  return entry;
}

// Reads what ExtfsBaseIterator::GetIdentifier writes. The stored name can say more than the UTF-16
// one; identifiers that weren't made here have only the latter.
std::optional<DirectoryEntry> ExtfsDirectory::FindEntry(const file_identifier& id) {
  const auto* data = static_cast<const char*>(id.Data());
  little_uint32_t block;
  // A longer identifier has the stored name after 4 bytes of block number, ending at the first
  // zero byte or at the identifier's end. Anything shorter falls back to the UTF-16 name.
  if (id.Size() > sizeof(block)) {
    memcpy(&block, data, sizeof(block));
    const std::string_view name(data + sizeof(block), id.Size() - sizeof(block));
    return FindEntry(name.substr(0, name.find('\0')));
  }
  std::string name;
  Common::Utf16ToUtf8(name, id.Name());
  return FindEntry(name);
}

DirectoryEntry ExtfsDirectory::GetEntry(const std::u16string& name) {
  std::string stored;
  Common::Utf16ToUtf8(stored, name.c_str());
  const auto entry = FindEntry(stored);
  if (!entry) throw Common::Error(kHere.At(), Common::kFileNotFound);
  return *entry;
}

std::unique_ptr<FileSystemDriver::IteratorObject> ExtfsDirectory::GetIterator() {
  EntryScan scan(driver_, inode_);
  // The scan is handed over while it stands on the first entry. A directory with nothing but dots
  // gives no iterator.
  if (!scan.Next(true)) return nullptr;
  return std::make_unique<ExtfsIterator>(driver_, Id(), std::move(scan));
}

std::unique_ptr<FileSystemDriver::IteratorObject> ExtfsDirectory::GetIterator(
    const std::u16string& name) {
  return std::make_unique<ExtfsBaseIterator>(driver_, Id(), GetEntry(name));
}

std::unique_ptr<FileSystemDriver::IteratorObject> ExtfsDirectory::GetIterator(
    const file_identifier& id) {
  const auto entry = FindEntry(id);
  if (!entry) throw Common::Error(kHere.At(), Common::kFileNotFound);
  return std::make_unique<ExtfsBaseIterator>(driver_, Id(), *entry);
}

uint64_t ExtfsDirectory::FindSubdir(const std::u16string& name) {
  return SubdirectoryId(GetEntry(name));
}

// Looks for the stored bytes, which needn't be UTF-8.
uint64_t ExtfsDirectory::FindSubdir(FileSystemDriver::IteratorObject& entry) {
  const auto found = FindEntry(*entry.GetIdentifier());
  if (!found) throw Common::Error(kHere.At(), Common::kFileNotFound);
  return SubdirectoryId(*found);
}

uint64_t ExtfsDirectory::SubdirectoryId(const DirectoryEntry& entry) {
  // Id 0 means the root, but inode 1 isn't a directory at all.
  Require(entry.inode_index != 0, kHere.At());
  // The inode is opened only when the entry doesn't tell the type.
  const FileTypeCode type =
      entry.type == kUnknownType ? driver_.OpenInode(entry.inode_index)->GetFileType() : entry.type;
  if (type != kDirectory) throw Common::Error(kHere.At(), Common::kOpenFailed);
  // An entry can lead to the root, as ".." does in a directory right below it. It gets id 0, so
  // that the root has one id however it is reached.
  return entry.inode_index == kRootIndex ? 0 : entry.inode_index;
}

FilePtr ExtfsDirectory::Open(const std::u16string& name) {
  return OpenEntry(GetEntry(name));
}

FilePtr ExtfsDirectory::Open(FileSystemDriver::IteratorObject* entry) {
  return OpenEntry(GetEntry(entry));
}

FilePtr ExtfsDirectory::Open(const file_identifier& id) {
  const auto entry = FindEntry(id);
  if (!entry) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return OpenEntry(*entry);
}

DirectoryEntry ExtfsDirectory::GetEntry(FileSystemDriver::IteratorObject* entry) {
  auto* own = static_cast<ExtfsBaseIterator*>(entry);
  // A cursor over another directory is refused, as its name could also exist here and mean another
  // file.
  if (own->DirectoryId() != Id()) throw Common::Error(kHere.At(), Common::kOpenFailed);
  // Searches again by name, so an entry removed since the cursor reached it raises an error
  // instead of giving an old inode index.
  const auto found = FindEntry(*own->GetIdentifier());
  if (!found) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return *found;
}

std::unique_ptr<FileSystemDriver::BackupObject> ExtfsDirectory::Backup(
    FileSystemDriver::IteratorObject* entry, uint32_t options) {
  // Without an entry, the directory itself is saved.
  const InodeRef inode = entry ? driver_.OpenInode(GetEntry(entry).inode_index) : inode_;
  return std::make_unique<ExtfsBackupObject>(driver_, inode, options);
}

FilePtr ExtfsDirectory::OpenEntry(const DirectoryEntry& entry) {
  // Refuses other known types before any inode is read; an unknown type is settled by the inode
  // below.
  if (entry.type != kPlainFile && entry.type != kUnknownType) {
    throw Common::Error(kHere.At(), Common::kOpenFailed);
  }
  const InodeRef inode = driver_.OpenInode(entry.inode_index);
  if (inode->GetFileType() != kPlainFile) {
    // If the entry promised a plain file, entry and inode contradict each other, which means
    // damage. If its type was unknown, this is merely something that can't be opened.
    throw Common::Error(kHere.At(),
                        entry.type == kPlainFile ? Common::kFileCorrupted : Common::kOpenFailed);
  }
  return driver_.GetFileObject(inode);
}

}  // namespace extfs
