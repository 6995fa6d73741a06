#include "core/common/clock.h"
#include "core/file/filesys/fat/directory.h"
#include "core/file/filesys/fat/file.h"
#include "core/file/filesys/fat/iterator.h"
#include "core/file/filesys/fat/names.h"
#include "core/file/filesys/fat/times.h"

// What callers change in a directory.

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/directory_changes"};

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

}  // namespace

void FATDriver::FATDirectory::SetFirstCluster(size_t place, uint32_t cluster) {
  StoreFirstCluster(ChangeEntry(place), cluster);
}

// Makes an entry for a name that none has. It's stored without dots at its end, see NameToStore.
size_t FATDriver::FATDirectory::CreateEntry(const std::u16string& wanted_name, uint8_t attributes,
                                            uint32_t first_cluster) {
  const std::u16string name = fat::WithoutDotsAtEnd(wanted_name);
  const auto entries =
      MakeEntries(name, GenerateShortName(name, kNone), NewEntry(attributes, first_cluster));
  const bool is_directory = attributes & fat::kDirectoryAttribute;
  const size_t start = FindPlace(name, entries, is_directory);
  if (is_directory) driver_.WriteBeforeLosers(BufferOf(start + entries.size() - 1));
  return WriteEntries(start, name, entries);
}

FilePtr FATDriver::FATDirectory::Create(const std::u16string& name) {
  const size_t place = FindEntryOrNone(name);
  return OpenFileAt(place == kNone ? CreateEntry(name, 0, 0) : place);
}

// Returns all clusters of a file that is about to be lost.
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
  // The disk must have what has left the directory in its new place before.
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
  // The new name may be the entry's own in another spelling.
  const size_t existing = destination.FindEntryOrNone(new_name);
  if (existing != kNone && (is_move || existing != place)) {
    throw Common::Error(kHere.At(), Common::kAlreadyExists);
  }
  const std::u16string stored_name = destination.NameToStore(new_name, existing);
  if (existing != kNone && FATIterator(*this, place).FileName() == stored_name) return;
  boost::intrusive_ptr<DirectoryObject> moved;
  if (is_move && EntryAt(place).attributes & fat::kDirectoryAttribute) {
    moved = driver_.OpenCachedDirectory(driver_.Layout().FirstCluster(EntryAt(place)));
  }

  const size_t new_place = destination.TakeOver(*this, place, stored_name);
  if (!is_move) RekeyOpenFile(place, new_place);
  if (moved) {
    constexpr size_t kParentPlace = 1;
    static_cast<FATDirectory&>(*moved).SetFirstCluster(kParentPlace, uint32_t(destination.Id()));
  }
}

// The name to store for one that is asked for, which leads to the entry at `found` or to none.
// Other systems drop the dots at its end from what they look up, so they'd never find it with dots.
std::u16string FATDriver::FATDirectory::NameToStore(const std::u16string& name,
                                                    size_t found) const {
  const std::u16string without_dots = fat::WithoutDotsAtEnd(name);
  const size_t other = FindEntryOrNone(without_dots);
  return other == kNone || other == found ? without_dots : name;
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
    // The disk has the old entry and the new one for a moment, so their short names must differ.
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
  // The two names may lead to one file, which a power cut has left in both places.
  const fat::VolumeLayout& layout = driver_.Layout();
  if (layout.FirstCluster(EntryAt(place)) == layout.FirstCluster(destination.EntryAt(replaced))) {
    freed.clear();
  }
  const std::u16string stored_name = destination.NameToStore(new_name, replaced);
  if (FATIterator(destination, replaced).FileName() != stored_name) {
    // The name gets its new spelling first. Once all is on the disk, nothing can stop the second
    // step.
    driver_.FlushBuffers();
    replaced = destination.TakeOver(destination, replaced, stored_name);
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
