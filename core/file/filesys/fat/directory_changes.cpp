#include <cstdlib>

#include "core/common/clock.h"
#include "core/common/text.h"
#include "core/file/filesys/fat/directory.h"
#include "core/file/filesys/fat/file.h"
#include "core/file/filesys/fat/names.h"
#include "core/file/filesys/fat/times.h"

// What changes a directory.

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/directory_changes"};

constexpr size_t kLongestName = 255;
constexpr size_t kMostEntries = 65536;  // other systems stop there

// Writes the name's units into the parts that stand before the short entry.
void FillPart(fat::LongNameEntry& part, std::u16string_view units) {
  const auto take = [&](auto& to) {
    for (auto& unit : to) {
      unit = units.front();
      units.remove_prefix(1);
    }
  };
  take(part.units1);
  take(part.units2);
  take(part.units3);
}

bool HasLowerCase(std::u16string text) {
  const std::u16string before = text;
  Common::ToUpper(text);
  return text != before;
}

}  // namespace

void FATDriver::FATDirectory::SetFirstCluster(size_t place, uint32_t cluster) {
  fat::ShortEntry& entry = ChangeEntry(place);
  entry.cluster = uint16_t(cluster);
  entry.cluster_high = uint16_t(cluster >> 16);
}

size_t FATDriver::FATDirectory::FindEntryOrNone(const std::u16string& name) const {
  try {
    return FindEntry(name);
  } catch (const FileNotFound&) {
    return kNone;
  }
}

// ---- Short names

// The lowest digit with which no other entry has the name, at the position given.
bool FATDriver::FATDirectory::ChooseTailDigit(fat::ShortName& name, uint32_t position,
                                              size_t skipped) const {
  bool taken[10] = {};
  for (size_t place = FindVisible(0); place != kNone; place = FindVisible(place + 1)) {
    const fat::ShortName& other = EntryAt(place).name;
    const char digit = other[position];
    if (place == skipped || digit < '1' || digit > '9') continue;
    name[position] = digit;
    if (name == other) taken[digit - '0'] = true;
  }
  for (char digit = '1'; digit <= '9'; ++digit) {
    name[position] = digit;
    if (!taken[digit - '0']) return true;
  }
  return false;
}

fat::ShortNameCandidate FATDriver::FATDirectory::GenerateShortName(const std::u16string& name,
                                                                   size_t skipped) const {
  fat::ShortNameCandidate candidate = fat::GetShortNameForCreate(name);
  if (candidate.lossless) return candidate;
  const auto put_mark = [&](uint32_t position) {
    std::fill(candidate.name.begin() + position, candidate.name.begin() + 8, ' ');
    candidate.name[position] = '~';
    return position + 1;
  };
  if (candidate.digit_tail > candidate.hex_tail &&
      ChooseTailDigit(candidate.name, put_mark(candidate.digit_tail), skipped)) {
    return candidate;
  }
  const uint32_t digits = put_mark(candidate.hex_tail);
  for (uint32_t tries = 0; tries < 0x10000; ++tries) {
    const auto number = uint32_t(rand());
    for (uint32_t i = 0; i < 4; ++i) {
      candidate.name[digits + i] = "0123456789ABCDEF"[number >> 4 * i & 15];
    }
    if (ChooseTailDigit(candidate.name, digits + 4, skipped)) return candidate;
  }
  throw Common::Error(kHere.At(), Common::kCreateFailed);
}

// ---- Entries

size_t FATDriver::FATDirectory::CreateEntry(const std::u16string& name, size_t skipped) {
  if (name.size() > kLongestName) throw Common::Error(kHere.At(), Common::kCreateFailed);
  const fat::ShortNameCandidate candidate = GenerateShortName(name, skipped);
  std::vector<fat::ShortEntry> entries;
  if (candidate.needs_long_name) {
    constexpr size_t kUnits = 13;
    std::u16string units = name;
    if (units.size() % kUnits) {
      units += u'\0';
      units.resize((units.size() + kUnits - 1) / kUnits * kUnits, 0xFFFF);
    }
    const auto parts = uint8_t(units.size() / kUnits);
    for (uint8_t number = parts; number != 0; --number) {
      fat::LongNameEntry part{};
      part.part = uint8_t(number | (number == parts ? part.kLastPart : 0));
      part.attributes = fat::kLongNameAttributes;
      part.checksum = fat::Checksum(candidate.name);
      FillPart(part, std::u16string_view(units).substr((number - 1) * kUnits, kUnits));
      entries.emplace_back();
      memcpy(&entries.back(), &part, sizeof(part));
    }
  }
  entries.emplace_back().name = candidate.name;
  const fat::Time now = fat::ToFATDateTime(GetCurrentTimeMs());
  fat::ShortEntry& entry = entries.back();
  entry.creation_date = entry.access_date = entry.write_date = now.date;
  entry.creation_time = entry.write_time = now.time;
  entry.creation_10ms = now.count_10ms;
  return CreateEntries(entries);
}

// Puts them where as many deleted ones stand, or at the list's end. Returns the last one's place.
size_t FATDriver::FATDirectory::CreateEntries(const std::vector<fat::ShortEntry>& entries) {
  size_t place = 0;
  size_t deleted = 0;
  while (deleted < entries.size() && HasEntry(place)) {
    deleted = EntryAt(place++).name[0] == fat::ShortEntry::kDeleted ? deleted + 1 : 0;
  }
  const bool at_end = deleted < entries.size();
  const size_t start = place - deleted;
  const size_t end = start + entries.size();
  while (end > buffers_.size() * per_buffer_) {
    if (!ReadNextCluster()) Grow();
  }
  for (size_t i = 0; i < entries.size(); ++i) ChangeEntry(start + i) = entries[i];
  // What lies behind the list's end may be anything.
  if (at_end && (end < buffers_.size() * per_buffer_ || ReadNextCluster())) {
    ChangeEntry(end).name[0] = fat::ShortEntry::kEnd;
  }
  return end - 1;
}

// By one cluster, which is on the disk before the chain leads to it.
void FATDriver::FATDirectory::Grow() {
  const fat::VolumeLayout& layout = driver_.Layout();
  if ((Id() == 0 && layout.root_cluster == 0) || buffers_.size() * per_buffer_ >= kMostEntries) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
  const uint32_t last = layout.ClusterAt(buffers_.back().FirstBlock());
  const uint32_t cluster = driver_.AllocateCluster();
  try {
    driver_.WriteZeros(layout.FirstSector(cluster), layout.sectors_per_cluster);
    driver_.FlushDisk();
    buffers_.push_back(driver_.GetCluster(cluster));
    driver_.Table().SetEntry(last, cluster);
  } catch (...) {
    driver_.FreeClusterChain(cluster);
    throw;
  }
}

void FATDriver::FATDirectory::DeleteEntry(size_t place) {
  std::u16string name;
  for (size_t i = place - ReadLongName(place, name); i <= place; ++i) {
    ChangeEntry(i).name[0] = fat::ShortEntry::kDeleted;
  }
}

void FATDriver::FATDirectory::ReplaceShortName(size_t place, const fat::ShortName& name) {
  std::u16string long_name;
  for (size_t i = place - ReadLongName(place, long_name); i < place; ++i) {
    ChangeEntry<fat::LongNameEntry>(i).checksum = fat::Checksum(name);
  }
  ChangeEntry(place).name = name;
}

void FATDriver::FATDirectory::RekeyOpenFile(size_t old_place, size_t new_place) {
  auto file = open_files_.extract(old_place);
  if (!file) return;
  file.mapped()->SetPlace(new_place);
  file.key() = new_place;
  open_files_.insert(std::move(file));
}

// ---- The directory's operations

FilePtr FATDriver::FATDirectory::Create(const std::u16string& name) {
  const size_t place = FindEntryOrNone(name);
  return OpenFileAt(place == kNone ? CreateEntry(name) : place);
}

void FATDriver::FATDirectory::Remove(const std::u16string& name) {
  const size_t place = FindEntry(name);
  const fat::ShortEntry& entry = EntryAt(place);
  // An open file would go on to write into what isn't its own any more.
  if (entry.attributes & fat::kDirectoryAttribute || open_files_.contains(place)) {
    throw Common::Error(kHere.At(), Common::kDeleteFailed);
  }
  const uint32_t first_cluster = driver_.Layout().FirstCluster(entry);
  DeleteEntry(place);
  driver_.FreeClusterChain(first_cluster);
}

void FATDriver::FATDirectory::RemoveDir(const std::u16string& name) {
  const size_t place = FindEntry(name);
  const uint32_t first_cluster = driver_.Layout().FirstCluster(EntryAt(place));
  DeleteEntry(place);
  driver_.FreeDirectory(first_cluster);
}

void FATDriver::FATDirectory::CreateDir(const std::u16string& name) {
  if (FindEntryOrNone(name) != kNone) throw Common::Error(kHere.At(), Common::kAlreadyExists);
  const fat::VolumeLayout& layout = driver_.Layout();
  const uint32_t cluster = driver_.AllocateCluster();
  try {
    // It's complete on the disk before anything names it.
    const BufferPtr contents = NewBuffer(driver_.ClusterSize(), driver_.BlockSize());
    memset(contents->data, 0, driver_.ClusterSize());
    auto* const entries = reinterpret_cast<fat::ShortEntry*>(contents->data);
    const fat::Time now = fat::ToFATDateTime(GetCurrentTimeMs());
    const auto name_directory = [&](fat::ShortEntry& entry, const fat::ShortName& own_name,
                                    uint32_t first_cluster) {
      entry.name = own_name;
      entry.attributes = fat::kDirectoryAttribute;
      entry.creation_date = entry.access_date = entry.write_date = now.date;
      entry.creation_time = entry.write_time = now.time;
      entry.cluster = uint16_t(first_cluster);
      entry.cluster_high = uint16_t(first_cluster >> 16);
    };
    name_directory(entries[0], fat::kSelfName, cluster);
    name_directory(entries[1], fat::kParentName, uint32_t(Id()));
    driver_.WriteNoCache(contents->data, layout.FirstSector(cluster), layout.sectors_per_cluster);
    driver_.FlushDisk();

    const size_t place = CreateEntry(name);
    ChangeEntry(place).attributes = fat::kDirectoryAttribute;
    SetFirstCluster(place, cluster);
  } catch (...) {
    driver_.FreeClusterChain(cluster);
    throw;
  }
}

void FATDriver::FATDirectory::Rename(const std::u16string& name, DirectoryObject* target,
                                     const std::u16string& new_name) {
  auto& destination = static_cast<FATDirectory&>(*target);
  const bool is_move = &destination != this;
  const size_t place = FindEntry(name);
  if (is_move && open_files_.contains(place)) {
    throw Common::Error(kHere.At(), Common::kRenameFailed);
  }
  // The new name may be the entry's own in another letter case.
  const size_t existing = destination.FindEntryOrNone(new_name);
  if (existing != kNone && (is_move || existing != place)) {
    throw Common::Error(kHere.At(), Common::kAlreadyExists);
  }
  const fat::ShortEntry old = EntryAt(place);
  boost::intrusive_ptr<DirectoryObject> moved;
  if (is_move && old.attributes & fat::kDirectoryAttribute) {
    moved = driver_.OpenCachedDirectory(driver_.Layout().FirstCluster(old));
  }

  const size_t new_place = destination.CreateEntry(new_name, is_move ? kNone : place);
  fat::ShortEntry& entry = destination.ChangeEntry(new_place);
  const fat::ShortName short_name = entry.name;
  entry = old;
  entry.name = short_name;
  entry.shown_in_lower_case = 0;
  // Names that aren't written together: the disk has the new one before it loses the old one. With
  // both, a check keeps one of them.
  const bool apart = destination.BufferOf(new_place).FirstBlock() != BufferOf(place).FirstBlock();
  if (apart) {
    try {
      driver_.FlushBuffers();
      driver_.FlushDisk();
    } catch (...) {
      destination.DeleteEntry(new_place);
      throw;
    }
  }
  DeleteEntry(place);
  if (!is_move) RekeyOpenFile(place, new_place);
  if (moved) {
    constexpr size_t kParentPlace = 1;
    static_cast<FATDirectory&>(*moved).SetFirstCluster(kParentPlace, uint32_t(destination.Id()));
  }
  if (apart) {
    try {
      driver_.FlushBuffers();
    } catch (const Common::Error&) {
      // What couldn't be written waits for the next flush, which tells.
    }
  }
}

void FATDriver::FATDirectory::CreateHardLink(const std::u16string&, DirectoryObject*,
                                             const std::u16string&) {
  throw Common::Error(kHere.At(), Common::kNotSupported);
}

void FATDriver::FATDirectory::CreateSymLink(const std::u16string&, const std::u16string&) {
  throw Common::Error(kHere.At(), Common::kNotSupported);
}

void FATDriver::FATDirectory::SetDOSAttributes(const std::u16string& name, uint32_t attributes) {
  constexpr uint8_t kSettable = 0x27;  // read-only, hidden, system, archive
  const size_t place = FindEntry(name);
  const uint8_t old = EntryAt(place).attributes;
  const auto wanted = uint8_t((attributes & kSettable) | (old & ~kSettable));
  if (wanted != old) ChangeEntry(place).attributes = wanted;
}

void FATDriver::FATDirectory::SetShortName(const std::u16string& name, const char16_t* short_name) {
  const auto refuse = [](const Common::Failure& failure) {
    throw Common::Error(kHere.At("SetShortName"), failure);
  };
  const size_t place = FindEntry(name);
  // Both ways: the first alone lets characters pass that no short name may hold.
  const std::optional<fat::ShortName> wanted = fat::ParseShortName(short_name);
  if (!wanted || !fat::GetShortNameForCreate(short_name).lossless) refuse(Common::kRenameFailed);
  if (*wanted == EntryAt(place).name) return;
  std::u16string long_name;
  if (!ReadLongName(place, long_name) || fat::GetShortNameForCreate(long_name).lossless) {
    refuse(Common::kRenameFailed);
  }

  // An entry that has the wanted name gets another one, if it can do without.
  const size_t other = FindShortName(*wanted);
  if (other != kNone) {
    std::u16string other_name;
    if (!ReadLongName(other, other_name)) refuse(Common::kAlreadyExists);
    const fat::ShortNameCandidate replacement = GenerateShortName(other_name, place);
    if (replacement.lossless) refuse(Common::kAlreadyExists);
    ReplaceShortName(other, replacement.name);
  }
  ReplaceShortName(place, *wanted);
}

// ---- The order of the root's first files

// Takes an entry out of the list. Its short name keeps the letter case of the long one.
fat::ShortEntry FATDriver::FATDirectory::ExtractEntry(size_t place) {
  fat::ShortEntry entry = EntryAt(place);
  std::u16string name;
  if (ReadLongName(place, name)) {
    const size_t dot = name.find(u'.');
    entry.shown_in_lower_case = 0;
    if (HasLowerCase(name.substr(0, dot))) entry.shown_in_lower_case |= 0x08;
    if (dot != name.npos && HasLowerCase(name.substr(dot + 1))) entry.shown_in_lower_case |= 0x10;
  }
  DeleteEntry(place);
  return entry;
}

void FATDriver::FATDirectory::MoveToFront(const std::vector<fat::ShortName>& names) {
  std::vector<size_t> places;
  for (const fat::ShortName& name : names) {
    const size_t place = FindShortName(name);
    if (place == kNone) throw FileNotFound(kHere.At());
    places.push_back(place);
  }
  if (places.front() == 0 && places.back() < 2) return;

  // Their open files stay out of the register until they have their new places.
  std::vector<fat::ShortEntry> entries;
  std::vector<FATFile*> files;
  for (const size_t place : places) {
    auto file = open_files_.extract(place);
    files.push_back(file ? file.mapped() : nullptr);
    entries.push_back(ExtractEntry(place));
  }
  // The entries before the room that they leave move up behind them.
  size_t room = 0;
  for (size_t deleted = 0;; ++room) {
    if (EntryAt(room).name[0] == fat::ShortEntry::kDeleted && ++deleted == entries.size()) break;
  }
  for (size_t from = room, to = room; from-- > 0;) {
    if (EntryAt(from).name[0] == fat::ShortEntry::kDeleted) continue;
    ChangeEntry(to) = fat::ShortEntry(EntryAt(from));
    RekeyOpenFile(from, to--);
  }
  for (size_t i = 0; i < entries.size(); ++i) {
    ChangeEntry(i) = entries[i];
    if (!files[i]) continue;
    files[i]->SetPlace(i);
    open_files_.emplace(i, files[i]);
  }
}

void FATDriver::MakeFilesFirst(const char16_t* first, const char16_t* second) {
  std::vector<fat::ShortName> names;
  const auto add = [&](const char16_t* name) {
    const std::optional<fat::ShortName> short_name =
        name ? fat::ParseShortName(name) : std::nullopt;
    if (!short_name) throw FileNotFound(kHere.At("MakeFilesFirst"));
    if (names.empty() || names[0] != *short_name) names.push_back(*short_name);
  };
  add(first);
  if (second) add(second);
  static_cast<FATDirectory&>(*OpenCachedDirectory(0)).MoveToFront(names);
}
