#include "core/file/filesys/fat/directory.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/file/filesys/fat/allocation_table.h"
#include "core/file/filesys/fat/file.h"
#include "core/file/filesys/fat/iterator.h"
#include "core/file/filesys/fat/names.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/directory"};

bool IsDirectory(const fat::ShortEntry& entry) {
  return (entry.attributes & (fat::kDirectoryAttribute | fat::kLabelAttribute)) ==
         fat::kDirectoryAttribute;
}

// Whether the cluster begins with the entries for itself and its parent that every subdirectory
// has.
bool IsSubdirectory(FATDriver& driver, uint32_t first_cluster) {
  const FileSystemBufferHolder::BufferRef start = driver.GetCluster(first_cluster);
  const auto& self = start.At<fat::ShortEntry>(0);
  const auto& parent = start.At<fat::ShortEntry>(sizeof(self));
  return self.name == fat::kSelfName && IsDirectory(self) &&
         driver.Layout().FirstCluster(self) == first_cluster && parent.name == fat::kParentName &&
         IsDirectory(parent);
}

}  // namespace

FATDriver::FATDirectory::FATDirectory(FATDriver& driver, uint32_t first_cluster)
    : DirectoryObject(driver, first_cluster),
      driver_(driver),
      chain_(driver.Table(), first_cluster ? first_cluster : driver.Layout().root_cluster) {
  const fat::VolumeLayout& layout = driver.Layout();
  if (first_cluster == 0 && layout.root_cluster == 0) {
    buffers_.push_back(
        driver.GetBuffer(layout.first_data_sector - layout.root_sectors, layout.root_sectors));
  } else if ((first_cluster && !IsSubdirectory(driver, first_cluster)) || !ReadNextCluster()) {
    throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  per_buffer_ = buffers_[0].Size() / sizeof(fat::ShortEntry);
}

// A damaged directory may go on in a large file, and all that is read stays in memory.
bool FATDriver::FATDirectory::ReadNextCluster() const {
  if (buffers_.size() * per_buffer_ >= kMostEntries) return false;
  if (next_cluster_ == chain_.Run().end) {
    if (!chain_.Next()) return false;
    next_cluster_ = chain_.Run().start;
  }
  buffers_.push_back(driver_.GetCluster(next_cluster_));
  ++next_cluster_;
  return true;
}

uint64_t FATDriver::FATDirectory::BytePosition(size_t place) const {
  return buffers_[place / per_buffer_].FirstBlock() * driver_.BlockSize() +
         place % per_buffer_ * sizeof(fat::ShortEntry);
}

bool FATDriver::FATDirectory::HasEntry(size_t place) const {
  while (place / per_buffer_ >= buffers_.size()) {
    if (!ReadNextCluster()) return false;
  }
  return EntryAt(place).name[0] != fat::ShortEntry::kEnd;
}

// Callers see neither deleted entries and labels nor the two that every subdirectory begins with.
bool FATDriver::FATDirectory::IsVisibleEntry(const fat::ShortEntry& entry) const {
  return entry.name[0] != '.' && entry.name[0] != fat::ShortEntry::kDeleted &&
         !(entry.attributes & fat::kLabelAttribute) && driver_.PassesFilter(entry);
}

size_t FATDriver::FATDirectory::FindVisible(size_t place) const {
  for (; HasEntry(place); ++place) {
    if (IsVisibleEntry(EntryAt(place))) return place;
  }
  return kNone;
}

const fat::ShortEntry* FATDriver::FATDirectory::FindLabel() const {
  for (size_t place = 0; HasEntry(place); ++place) {
    const fat::ShortEntry& entry = EntryAt(place);
    if (entry.name[0] != fat::ShortEntry::kDeleted && entry.attributes & fat::kLabelAttribute &&
        entry.attributes != fat::kLongNameAttributes) {
      return &entry;
    }
  }
  return nullptr;
}

uint32_t FATDriver::FATDirectory::ReadLongName(size_t place, std::u16string& name) const {
  const uint8_t checksum = fat::Checksum(EntryAt(place).name);
  name.clear();
  for (uint32_t part = 1; part <= fat::LongNameEntry::kMostParts && part <= place; ++part) {
    const auto& entry = EntryAt<fat::LongNameEntry>(place - part);
    if (entry.attributes != fat::kLongNameAttributes || entry.cluster != 0 ||
        entry.checksum != checksum || (entry.part & ~entry.kLastPart) != part) {
      return 0;
    }
    name.append(std::begin(entry.units1), std::end(entry.units1));
    name.append(std::begin(entry.units2), std::end(entry.units2));
    name.append(std::begin(entry.units3), std::end(entry.units3));
    if (entry.part & entry.kLastPart) {
      name.resize(std::min(name.find(u'\0'), name.size()));
      return part;
    }
  }
  return 0;
}

uint32_t FATDriver::FATDirectory::ReadName(size_t place, std::u16string& name) const {
  const uint32_t parts = ReadLongName(place, name);
  if (!parts) name = fat::ShortNameToString(EntryAt(place));
  return parts;
}

// Returns the first entry that `matches` and has a name with this hash, or kNone.
template <class Matches>
size_t FATDriver::FATDirectory::FindName(size_t hash, const Matches& matches) const {
  const auto is_wanted = [&](uint64_t place) {
    return IsVisibleEntry(EntryAt(place)) && matches(place);
  };
  return known_names_.Find(hash, is_wanted, [&] { return LearnNames(); }).value_or(kNone);
}

bool FATDriver::FATDirectory::LearnNames() const {
  if (!HasEntry(known_end_)) return false;
  std::u16string name;
  do {
    if (!IsVisibleEntry(EntryAt(known_end_))) continue;
    known_names_.Add(HashOf(EntryAt(known_end_).name), known_end_);
    ReadName(known_end_, name);
    known_names_.Add(HashOf(name), known_end_);
  } while (++known_end_ % per_buffer_ && HasEntry(known_end_));
  return true;
}

size_t FATDriver::FATDirectory::FindShortName(const fat::ShortName& name) const {
  return FindName(HashOf(name), [&](size_t place) { return EntryAt(place).name == name; });
}

// Returns the entry that is shown with this name, or kNone.
size_t FATDriver::FATDirectory::FindExactName(const std::u16string& name) const {
  std::u16string found;
  return FindName(HashOf(name), [&](size_t place) {
    ReadName(place, found);
    return found == name;
  });
}

// Returns the entry that is shown with this name in any letter case, or kNone. The exact spelling
// comes first, since other systems can store two names that differ only in that.
size_t FATDriver::FATDirectory::FindShownName(const std::u16string& name) const {
  const size_t exact = FindExactName(name);
  if (exact != kNone) return exact;
  std::u16string normal_name = name;
  driver_.NormalizeName(normal_name);
  std::u16string found;
  return FindName(HashOf(name), [&](size_t place) {
    ReadName(place, found);
    driver_.NormalizeName(found);
    return found == normal_name;
  });
}

// Returns the entry with this name, or kNone. A short name is found before a long one, wherever
// they stand. One with dots at its end is never short; it's found before the same without them, as
// which it may have been stored.
size_t FATDriver::FATDirectory::FindEntryOrNone(const std::u16string& name) const {
  if (name.empty()) return kNone;  // any entry is shown so whose name can't be converted
  // A short name in another code page is shown with other letters. In upper case, these may lead to
  // another file or to none.
  const bool is_ascii = std::ranges::all_of(name, [](char16_t unit) { return unit < 0x80; });
  size_t place = is_ascii ? kNone : FindExactName(name);
  const std::u16string without_dots = fat::WithoutDotsAtEnd(name);
  if (place == kNone && without_dots == name) {
    const std::optional<fat::ShortName> short_name = fat::ParseShortName(name);
    if (short_name) place = FindShortName(*short_name);
  }
  if (place == kNone) place = FindShownName(name);
  return place == kNone && without_dots != name ? FindEntryOrNone(without_dots) : place;
}

size_t FATDriver::FATDirectory::FindEntry(const std::u16string& name) const {
  const size_t place = FindEntryOrNone(name);
  if (place == kNone) throw fat::FileNotFound(kHere.At());
  return place;
}

size_t FATDriver::FATDirectory::FindEntry(const file_identifier& id) const {
  fat::ShortName name;
  if (id.Size() != name.size()) return FindEntry(id.Name());  // it's another driver's
  memcpy(name.data(), id.Data(), name.size());
  const size_t place = FindShortName(name);
  if (place == kNone) throw fat::FileNotFound(kHere.At());
  return place;
}

uint64_t FATDriver::FATDirectory::FindSubdir(const std::u16string& name) {
  return SubdirAt(FindEntry(name));
}

uint64_t FATDriver::FATDirectory::FindSubdir(IteratorObject& entry) {
  const auto& cursor = static_cast<FATIterator&>(entry);
  if (&cursor.Directory() != this) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return SubdirAt(cursor.Place());
}

uint64_t FATDriver::FATDirectory::SubdirAt(size_t place) const {
  const fat::ShortEntry& entry = EntryAt(place);
  if (entry.name[0] == entry.kDeleted) throw fat::FileNotFound(kHere.At());
  if (!IsDirectory(entry)) throw Common::Error(kHere.At(), Common::kOpenFailed);
  // Only the entry for the parent leads to the root. Another one would make an endless tree.
  const uint32_t cluster = driver_.Layout().FirstCluster(entry);
  if (cluster == 0 || cluster == driver_.Layout().root_cluster) {
    throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  return cluster;
}

std::unique_ptr<FileSystemDriver::IteratorObject> FATDriver::FATDirectory::GetIterator() {
  const size_t first = FindVisible(0);
  if (first == kNone) return nullptr;
  return std::make_unique<FATIterator>(*this, first);
}

std::unique_ptr<FileSystemDriver::IteratorObject> FATDriver::FATDirectory::GetIterator(
    const std::u16string& name) {
  return std::make_unique<FATIterator>(*this, FindEntry(name));
}

std::unique_ptr<FileSystemDriver::IteratorObject> FATDriver::FATDirectory::GetIterator(
    const file_identifier& id) {
  return std::make_unique<FATIterator>(*this, FindEntry(id));
}

FilePtr FATDriver::FATDirectory::Open(const std::u16string& name) {
  return OpenFileAt(FindEntry(name));
}

FilePtr FATDriver::FATDirectory::Open(IteratorObject* entry) {
  const auto& cursor = static_cast<FATIterator&>(*entry);
  if (&cursor.Directory() != this) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return OpenFileAt(cursor.Place());
}

FilePtr FATDriver::FATDirectory::Open(const file_identifier& id) {
  return OpenFileAt(FindEntry(id));
}

FilePtr FATDriver::FATDirectory::OpenFileAt(size_t place) {
  const auto known = open_files_.find(place);
  if (known != open_files_.end()) return known->second;
  FilePtr file(new FATFile(*this, place));
  open_files_.emplace(place, static_cast<FATFile*>(file.get()));
  return file;
}

void FATDriver::FATDirectory::Forget(const FATFile& file) {
  open_files_.erase(file.Place());
}
