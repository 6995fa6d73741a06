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

void StoreFirstCluster(fat::ShortEntry& entry, uint32_t cluster) {
  entry.cluster = uint16_t(cluster);
  entry.cluster_high = uint16_t(cluster >> 16);
}

fat::ShortEntry NewEntry(uint8_t attributes, uint32_t first_cluster) {
  const fat::Time now = fat::ToFATDateTime(GetCurrentTimeMs());
  fat::ShortEntry entry{};
  entry.attributes = attributes;
  entry.creation_date = entry.access_date = entry.write_date = now.date;
  entry.creation_time = entry.write_time = now.time;
  entry.creation_10ms = now.count_10ms;
  StoreFirstCluster(entry, first_cluster);
  return entry;
}

// The entry with the parts of its long name before it.
std::vector<fat::ShortEntry> MakeEntries(const std::u16string& name,
                                         const fat::ShortNameCandidate& short_name,
                                         fat::ShortEntry entry) {
  if (name.size() > kLongestName) throw Common::Error(kHere.At(), Common::kCreateFailed);
  std::vector<fat::ShortEntry> entries;
  if (short_name.needs_long_name) {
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
      part.checksum = fat::Checksum(short_name.name);
      FillPart(part, std::u16string_view(units).substr((number - 1) * kUnits, kUnits));
      entries.emplace_back();
      memcpy(&entries.back(), &part, sizeof(part));
    }
  }
  entry.name = short_name.name;
  entries.push_back(entry);
  return entries;
}

bool HasLowerCase(std::u16string text) {
  const std::u16string before = text;
  Common::ToUpper(text);
  return text != before;
}

}  // namespace

void FATDriver::FATDirectory::SetFirstCluster(size_t place, uint32_t cluster) {
  StoreFirstCluster(ChangeEntry(place), cluster);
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
  for (char digit = '1'; digit <= '9'; ++digit) {
    name[position] = digit;
    const size_t other = FindShortName(name);
    if (other == kNone || other == skipped) return true;
  }
  return false;
}

// One that no entry has but the skipped one. It gets a tail, such as ~1, where it must, or shall.
fat::ShortNameCandidate FATDriver::FATDirectory::GenerateShortName(const std::u16string& name,
                                                                   size_t skipped,
                                                                   bool with_tail) const {
  fat::ShortNameCandidate candidate = fat::GetShortNameForCreate(name);
  if (candidate.lossless && !with_tail) return candidate;
  candidate.needs_long_name = true;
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

// The first of as many deleted entries. All in one cluster if they fit, so that a power cut can't
// part them.
size_t FATDriver::FATDirectory::FindRoom(size_t count) {
  const uint32_t write_backs = driver_.WriteBacks();
  if (std::exchange(seen_write_backs_, write_backs) != write_backs) full_before_.fill(0);
  size_t place = full_before_[count];
  size_t deleted = 0;
  for (; HasEntry(place); ++place) {
    if (place % per_buffer_ == 0) deleted = 0;
    deleted = IsFree(place, deleted) ? deleted + 1 : 0;
    if (deleted == count) return full_before_[count] = place + 1 - count;
  }
  return full_before_[count] = AddRoom(place, place % per_buffer_ ? deleted : 0, count);
}

// Makes the list longer until it ends with as many deleted entries, and returns the first of them.
// It has some there already.
size_t FATDriver::FATDirectory::AddRoom(size_t list_end, size_t deleted, size_t count) {
  size_t start = list_end - deleted;
  const size_t left = per_buffer_ - start % per_buffer_;
  if (left < count && count <= per_buffer_) start += left;
  // The new end, too, unless the space ends there.
  const size_t end = start + count;
  while (end >= buffers_.size() * per_buffer_) {
    if (ReadNextCluster()) continue;
    if (end == buffers_.size() * per_buffer_) break;
    Grow();
  }
  const auto mark = [&](size_t marked, char as) {
    // The list ends on the disk before it comes to the clusters behind.
    const bool is_behind = marked / per_buffer_ > list_end / per_buffer_;
    const WriteOrder order = is_behind ? kWriteFirst : kWriteNormally;
    ChangeEntry<fat::ShortEntry>(marked, order).name[0] = as;
  };
  for (size_t i = list_end; i < end; ++i) mark(i, fat::ShortEntry::kDeleted);
  // What lies behind the list's end may be anything.
  if (end < buffers_.size() * per_buffer_ && EntryAt(end).name[0] != fat::ShortEntry::kEnd) {
    mark(end, fat::ShortEntry::kEnd);
  }
  return start;
}

// Behind a part of a long name that is left over, an entry could be taken for the name's own.
bool FATDriver::FATDirectory::IsFree(size_t place, size_t deleted_before) const {
  if (EntryAt(place).name[0] != fat::ShortEntry::kDeleted) return false;
  if (deleted_before || place == 0) return true;
  const fat::ShortEntry& before = EntryAt(place - 1);
  return before.attributes != fat::kLongNameAttributes ||
         before.name[0] == fat::ShortEntry::kDeleted;
}

// Room for the entries, where the disk may show their name. `takes`: something that lies elsewhere
// may move to that name, or below it.
size_t FATDriver::FATDirectory::FindPlace(const std::u16string& name,
                                          const std::vector<fat::ShortEntry>& entries, bool takes) {
  const size_t start = FindRoom(entries.size());
  const BufferRef& cluster = BufferOf(start + entries.size() - 1);
  // Until the list leads there, a check finds them behind its end, and may keep them alone.
  if (takes && start >= per_buffer_ && cluster.Awaits(kWriteFirst)) driver_.FlushBuffers();
  driver_.FlushLostName(Id(), HashOf(entries.back().name), cluster);
  driver_.FlushLostName(Id(), HashOf(name), cluster);
  return start;
}

// Writes them over deleted ones. Returns the place of the last.
size_t FATDriver::FATDirectory::WriteEntries(size_t start, const std::u16string& name,
                                             const std::vector<fat::ShortEntry>& entries) {
  const size_t last = start + entries.size() - 1;
  known_names_.Add(HashOf(entries.back().name), last);
  known_names_.Add(HashOf(name), last);
  for (size_t i = 0; i < entries.size(); ++i) ChangeEntry(start + i) = entries[i];
  return last;
}

size_t FATDriver::FATDirectory::CreateEntry(const std::u16string& name, uint8_t attributes,
                                            uint32_t first_cluster) {
  const auto entries =
      MakeEntries(name, GenerateShortName(name, kNone), NewEntry(attributes, first_cluster));
  const bool is_directory = attributes & fat::kDirectoryAttribute;
  const size_t start = FindPlace(name, entries, is_directory);
  if (is_directory) driver_.WriteBeforeLosers(BufferOf(start + entries.size() - 1));
  return WriteEntries(start, name, entries);
}

// Gives the directory one more cluster.
void FATDriver::FATDirectory::Grow() {
  const fat::VolumeLayout& layout = driver_.Layout();
  if ((Id() == 0 && layout.root_cluster == 0) || buffers_.size() * per_buffer_ >= kMostEntries) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
  const uint32_t last = layout.ClusterAt(buffers_.back().FirstBlock());
  const uint32_t cluster = driver_.AllocateCluster();
  try {
    buffers_.reserve(buffers_.size() + 1);
    BufferRef contents = driver_.GetEmptyCluster(cluster);
    driver_.Table().Link(last, cluster);
    buffers_.push_back(std::move(contents));
  } catch (...) {
    driver_.FreeClusters({{.start = cluster, .end = cluster + 1}});
    throw;
  }
}

void FATDriver::FATDirectory::DeleteEntry(size_t place) {
  std::u16string name;
  size_t first = place - ReadLongName(place, name);
  const size_t hashes[] = {HashOf(EntryAt(place).name), HashOf(name)};
  for (const size_t hash : hashes) {
    driver_.RememberLostName(Id(), hash, BufferOf(place));
    known_names_.Remove(hash, place);
  }
  // Without its beginning in an earlier cluster, the long name is lost while the entry is still on
  // the disk.
  for (; first / per_buffer_ < place / per_buffer_; first += per_buffer_ - first % per_buffer_) {
    driver_.FreeNameParts(BufferOf(first), first % per_buffer_, per_buffer_ - first % per_buffer_);
  }
  for (size_t i = first; i <= place; ++i) {
    ChangeEntry(i).name[0] = fat::ShortEntry::kDeleted;
  }
  for (size_t& full : full_before_) full = std::min(full, place / per_buffer_ * per_buffer_);
}

void FATDriver::FATDirectory::ReplaceShortName(size_t place, const fat::ShortName& name) {
  driver_.FlushLostName(Id(), HashOf(name), BufferOf(place));
  driver_.RememberLostName(Id(), HashOf(EntryAt(place).name), BufferOf(place));
  known_names_.Add(HashOf(name), place);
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
  return OpenFileAt(place == kNone ? CreateEntry(name, 0, 0) : place);
}

// All clusters of a file that is about to be lost.
std::vector<ClusterRun> FATDriver::FATDirectory::ReadLostFile(size_t place) const {
  const fat::ShortEntry& entry = EntryAt(place);
  // An open file would go on to write into what isn't its own any more.
  if (entry.attributes & fat::kDirectoryAttribute || open_files_.contains(place)) {
    throw Common::Error(kHere.At(), Common::kDeleteFailed);
  }
  return driver_.ReadChain(driver_.Layout().FirstCluster(entry));
}

void FATDriver::FATDirectory::Remove(const std::u16string& name) {
  const size_t place = FindEntry(name);
  const std::vector<ClusterRun> freed = ReadLostFile(place);
  driver_.Complete([&] {
    DeleteEntry(place);
    driver_.FreeClusters(freed);
  });
}

void FATDriver::FATDirectory::RemoveDir(const std::u16string& name) {
  const size_t place = FindEntry(name);
  const std::vector<ClusterRun> freed =
      driver_.ReadChain(driver_.Layout().FirstCluster(EntryAt(place)));
  // What has left the directory must be in its new place on the disk before.
  if (driver_.HasEntryLeft(freed)) driver_.FlushBuffers();
  driver_.Complete([&] {
    DeleteEntry(place);
    driver_.FreeClusters(freed);
  });
}

void FATDriver::FATDirectory::CreateDir(const std::u16string& name) {
  if (FindEntryOrNone(name) != kNone) throw Common::Error(kHere.At(), Common::kAlreadyExists);
  const uint32_t cluster = driver_.AllocateCluster();
  try {
    {
      BufferRef contents = driver_.GetEmptyCluster(cluster);
      const auto add = [&](uint32_t number, const fat::ShortName& own_name,
                           uint32_t first_cluster) {
        auto& entry = contents.Change<fat::ShortEntry>(number * sizeof(fat::ShortEntry));
        entry = NewEntry(fat::kDirectoryAttribute, first_cluster);
        entry.name = own_name;
      };
      add(0, fat::kSelfName, cluster);
      add(1, fat::kParentName, uint32_t(Id()));
    }
    CreateEntry(name, fat::kDirectoryAttribute, cluster);
  } catch (...) {
    driver_.FreeClusters({{.start = cluster, .end = cluster + 1}});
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
  boost::intrusive_ptr<DirectoryObject> moved;
  if (is_move && EntryAt(place).attributes & fat::kDirectoryAttribute) {
    moved = driver_.OpenCachedDirectory(driver_.Layout().FirstCluster(EntryAt(place)));
  }

  const size_t new_place = destination.TakeOver(*this, place, new_name);
  if (!is_move) RekeyOpenFile(place, new_place);
  if (moved) {
    constexpr size_t kParentPlace = 1;
    static_cast<FATDirectory&>(*moved).SetFirstCluster(kParentPlace, uint32_t(destination.Id()));
  }
}

// Gives a directory's entry, which may be this one's, a new name here. Returns the new place.
size_t FATDriver::FATDirectory::TakeOver(FATDirectory& from, size_t place,
                                         const std::u16string& name) {
  fat::ShortEntry entry = from.EntryAt(place);
  entry.shown_in_lower_case = 0;
  BufferRef old_cluster = from.BufferOf(place);
  const size_t own_place = &from == this ? place : kNone;
  auto entries = MakeEntries(name, GenerateShortName(name, own_place), entry);
  size_t start = FindPlace(name, entries, /*takes=*/true);
  const auto new_cluster = [&]() -> BufferRef& { return BufferOf(start + entries.size() - 1); };
  if (own_place != kNone && new_cluster().FirstBlock() != old_cluster.FirstBlock() &&
      entries.back().name == entry.name) {
    // The disk has both for a moment.
    entries = MakeEntries(name, GenerateShortName(name, kNone, /*with_tail=*/true), entry);
    start = FindPlace(name, entries, /*takes=*/true);
  }
  driver_.WriteBefore(new_cluster(), old_cluster);
  driver_.Complete([&] {
    WriteEntries(start, name, entries);
    from.DeleteEntry(place);
  });
  return start + entries.size() - 1;
}

// The name stays where it is, and gets the other file in one write. So it never lacks one, and
// needs no room.
void FATDriver::FATDirectory::Replace(const std::u16string& name, DirectoryObject* target,
                                      const std::u16string& new_name) {
  auto& destination = static_cast<FATDirectory&>(*target);
  const bool is_move = &destination != this;
  const size_t place = FindEntry(name);
  size_t replaced = destination.FindEntry(new_name);
  std::vector<ClusterRun> freed = destination.ReadLostFile(replaced);
  if (is_move && open_files_.contains(place)) {
    throw Common::Error(kHere.At(), Common::kRenameFailed);
  }
  // After a power cut, a file that was moved here may still be there.
  const fat::VolumeLayout& layout = driver_.Layout();
  if (layout.FirstCluster(EntryAt(place)) == layout.FirstCluster(destination.EntryAt(replaced))) {
    freed.clear();
  }
  if (destination.GetIterator(new_name)->FileName() != new_name) {
    // In other letters. Once all is on the disk, nothing can stop the second step.
    driver_.FlushBuffers();
    replaced = destination.TakeOver(destination, replaced, new_name);
  }
  driver_.WriteBefore(destination.BufferOf(replaced), BufferOf(place));
  driver_.Complete([&] {
    fat::ShortEntry& entry = destination.ChangeEntry(replaced);
    const fat::ShortEntry old = std::exchange(entry, EntryAt(place));
    entry.name = old.name;
    entry.shown_in_lower_case = old.shown_in_lower_case;
    DeleteEntry(place);
    if (!is_move) RekeyOpenFile(place, replaced);
    driver_.FreeClusters(freed);
  });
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
  // A power cut would lose what moves from one cluster to another, or leave it in both.
  if (std::ranges::max(places) >= per_buffer_) {
    throw Common::Error(kHere.At(), Common::kRenameFailed);
  }

  known_names_.Clear();
  known_end_ = 0;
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
