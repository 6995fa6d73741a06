#include "core/common/text.h"
#include "core/file/filesys/fat/directory.h"
#include "core/file/filesys/fat/file.h"
#include "core/file/filesys/fat/names.h"

// The list of a directory's entries: where there is room in it, how it gets longer, and what is
// written and deleted there.

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/directory_list"};

constexpr size_t kLongestName = 255;

// Fills a part of a long name with its thirteen units.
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

std::vector<fat::ShortEntry> FATDriver::FATDirectory::MakeEntries(
    const std::u16string& name, const fat::ShortNameCandidate& short_name, fat::ShortEntry entry) {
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

// Returns the first of as many deleted entries. All lie in one cluster if they fit, so that a power
// cut can't part them.
size_t FATDriver::FATDirectory::FindRoom(size_t count) {
  const uint32_t name_parts_freed = driver_.NamePartsFreed();
  if (std::exchange(name_parts_freed_, name_parts_freed) != name_parts_freed) full_before_.fill(0);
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
// It ends with `deleted` ones already.
size_t FATDriver::FATDirectory::AddRoom(size_t list_end, size_t deleted, size_t count) {
  size_t start = list_end - deleted;
  const size_t left = per_buffer_ - start % per_buffer_;
  if (left < count && count <= per_buffer_) start += left;
  // There must be space for the new end too, unless the list fills all of it.
  const size_t end = start + count;
  while (end >= buffers_.size() * per_buffer_) {
    if (ReadNextCluster()) continue;
    if (end == buffers_.size() * per_buffer_) break;
    Grow();
  }
  const auto mark = [&](size_t marked, char as) {
    // Clusters behind the list's old end go to the disk first, since nothing leads there yet.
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

// Whether an entry can be written here. Behind a part of a long name that is left over, it could be
// taken for that name's own.
bool FATDriver::FATDirectory::IsFree(size_t place, size_t deleted_before) const {
  if (EntryAt(place).name[0] != fat::ShortEntry::kDeleted) return false;
  if (deleted_before || place == 0) return true;
  const fat::ShortEntry& before = EntryAt(place - 1);
  return before.attributes != fat::kLongNameAttributes ||
         before.name[0] == fat::ShortEntry::kDeleted;
}

// Finds room for the entries where the disk doesn't show their names at another place. `takes` says
// that something which lies elsewhere may move to that name, or below it.
size_t FATDriver::FATDirectory::FindPlace(const std::u16string& name,
                                          const std::vector<fat::ShortEntry>& entries, bool takes) {
  const size_t start = FindRoom(entries.size());
  const BufferRef& cluster = BufferOf(start + entries.size() - 1);
  // Until the list leads there, a check finds the entries behind its end, and may keep them alone.
  if (takes && start >= per_buffer_ && cluster.Awaits(kWriteFirst)) driver_.FlushBuffers();
  driver_.FlushLostName(Id(), HashOf(entries.back().name), cluster);
  driver_.FlushLostName(Id(), HashOf(name), cluster);
  return start;
}

// Writes the entries over deleted ones. Returns the place of the last, which is the short one.
size_t FATDriver::FATDirectory::WriteEntries(size_t start, const std::u16string& name,
                                             const std::vector<fat::ShortEntry>& entries) {
  const size_t last = start + entries.size() - 1;
  known_names_.Add(HashOf(entries.back().name), last);
  known_names_.Add(HashOf(name), last);
  for (size_t i = 0; i < entries.size(); ++i) ChangeEntry(start + i) = entries[i];
  return last;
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
  size_t first = place - ReadName(place, name);
  const size_t hashes[] = {HashOf(EntryAt(place).name), HashOf(name)};
  for (const size_t hash : hashes) {
    driver_.RememberLostName(Id(), hash, BufferOf(place));
    known_names_.Remove(hash, place);
  }
  // Parts in an earlier cluster are deleted later: without them the long name would be lost while
  // the disk still has the entry.
  for (; first / per_buffer_ < place / per_buffer_; first += per_buffer_ - first % per_buffer_) {
    driver_.FreeNameParts(BufferOf(first), first % per_buffer_, per_buffer_ - first % per_buffer_);
  }
  for (size_t i = first; i <= place; ++i) {
    ChangeEntry(i).name[0] = fat::ShortEntry::kDeleted;
  }
  for (size_t& full : full_before_) full = std::min(full, place / per_buffer_ * per_buffer_);
}

void FATDriver::FATDirectory::RekeyOpenFile(size_t old_place, size_t new_place) {
  auto file = open_files_.extract(old_place);
  if (!file) return;
  file.mapped()->SetPlace(new_place);
  file.key() = new_place;
  open_files_.insert(std::move(file));
}

// ---- The order of the root's first files

// Takes an entry out of the list, without its long name. The short one keeps the letter case.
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
    if (place == kNone) throw fat::FileNotFound(kHere.At());
    places.push_back(place);
  }
  if (places.front() == 0 && places.back() < 2) return;
  // A power cut would lose what moves from one cluster to another, or leave it in both.
  if (std::ranges::max(places) >= per_buffer_) {
    throw Common::Error(kHere.At(), Common::kRenameFailed);
  }

  driver_.Complete([&] {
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
  });
}

void FATDriver::MakeFilesFirst(const char16_t* first, const char16_t* second) {
  std::vector<fat::ShortName> names;
  const auto add = [&](const char16_t* name) {
    const std::optional<fat::ShortName> short_name =
        name ? fat::ParseShortName(name) : std::nullopt;
    if (!short_name) throw fat::FileNotFound(kHere.At("MakeFilesFirst"));
    if (names.empty() || names[0] != *short_name) names.push_back(*short_name);
  };
  add(first);
  if (second) add(second);
  static_cast<FATDirectory&>(*OpenCachedDirectory(0)).MoveToFront(names);
}
