#pragma once

#include <array>
#include <map>
#include <vector>

#include "core/file/filesys/fat/allocation_table.h"
#include "core/file/filesys/fat/short_names.h"
#include "core/file/filesys/framework/directory_names.h"

// An open directory. It reads no more clusters than somebody searches, and keeps them in the cache.
// An entry is known by its place, from 0 on; the places of long names count too.
class FATDriver::FATDirectory : public DirectoryObject {
 public:
  FATDirectory(FATDriver& driver, uint32_t first_cluster);  // 0 for the root

  std::unique_ptr<IteratorObject> GetIterator() override;
  std::unique_ptr<IteratorObject> GetIterator(const std::u16string& name) override;
  std::unique_ptr<IteratorObject> GetIterator(const file_identifier& id) override;
  uint64_t FindSubdir(const std::u16string& name) override;
  uint64_t FindSubdir(IteratorObject& entry) override;
  FilePtr Open(const std::u16string& name) override;
  FilePtr Open(IteratorObject* entry) override;
  FilePtr Open(const file_identifier& id) override;

  FilePtr Create(const std::u16string& name) override;
  void Remove(const std::u16string& name) override;
  void RemoveDir(const std::u16string& name) override;
  void CreateDir(const std::u16string& name) override;
  void Rename(const std::u16string& name, DirectoryObject* target,
              const std::u16string& new_name) override;
  void Replace(const std::u16string& name, DirectoryObject* target,
               const std::u16string& new_name) override;
  void CreateHardLink(const std::u16string&, DirectoryObject*, const std::u16string&) override;
  void CreateSymLink(const std::u16string&, const std::u16string&) override;
  void SetDOSAttributes(const std::u16string& name, uint32_t attributes) override;
  void SetShortName(const std::u16string& name, const char16_t* short_name) override;

  // --- For files and cursors

  static constexpr size_t kNone = SIZE_MAX;
  static constexpr size_t kMostEntries = 65536;  // other systems stop there

  FATDriver& Driver() const { return driver_; }
  const fat::ShortEntry& EntryAt(size_t place) const { return EntryAt<fat::ShortEntry>(place); }
  uint64_t BytePosition(size_t place) const;  // on the volume
  // Returns the first entry from this place on that callers see, or kNone.
  size_t FindVisible(size_t place) const;
  // Reads the long name of the entry at this place. Returns how many entries before it hold the
  // name: 0 when it has none, or a damaged one.
  uint32_t ReadLongName(size_t place, std::u16string& name) const;
  // Reads the name that callers see, which is the short one when there is no long one. Returns what
  // ReadLongName does.
  uint32_t ReadName(size_t place, std::u16string& name) const;
  void Forget(const FATFile& file);
  fat::ShortEntry& ChangeEntry(size_t place) { return ChangeEntry<fat::ShortEntry>(place); }
  void SetFirstCluster(size_t place, uint32_t cluster);
  // Moves entries with these short names to the list's beginning, where they have no long names.
  void MoveToFront(const std::vector<fat::ShortName>& names);

  // Returns the entry with the volume's name, or null.
  const fat::ShortEntry* FindLabel() const;

 private:
  template <class Entry>
  const Entry& EntryAt(size_t place) const {
    return buffers_[place / per_buffer_].At<Entry>(place % per_buffer_ * sizeof(Entry));
  }
  // Whether the list reaches to this place, up to which it's read. The space for it may go on
  // behind its end.
  bool HasEntry(size_t place) const;
  bool ReadNextCluster() const;  // false when there is none
  bool IsVisibleEntry(const fat::ShortEntry& entry) const;
  size_t FindShortName(const fat::ShortName& name) const;  // or kNone
  size_t FindExactName(const std::u16string& name) const;
  size_t FindShownName(const std::u16string& name) const;
  template <class Matches>
  size_t FindName(size_t hash, const Matches& matches) const;
  // Adds the names of the next cluster to those known. Returns false at the list's end.
  bool LearnNames() const;
  template <class Name>
  size_t HashOf(const Name& name) const {
    std::u16string text(name.begin(), name.end());
    driver_.NormalizeName(text);
    return std::hash<std::u16string>()(text);
  }
  size_t FindEntryOrNone(const std::u16string& name) const;
  size_t FindEntry(const std::u16string& name) const;  // raises fat::FileNotFound
  size_t FindEntry(const file_identifier& id) const;
  FilePtr OpenFileAt(size_t place);
  uint64_t SubdirAt(size_t place) const;

  // --- For the changes

  template <class Entry>
  Entry& ChangeEntry(size_t place, WriteOrder order = kWriteNormally) {
    return buffers_[place / per_buffer_].Change<Entry>(place % per_buffer_ * sizeof(Entry), order);
  }
  BufferRef& BufferOf(size_t place) const { return buffers_[place / per_buffer_]; }
  // Makes an entry with its names. The parts of the long one come first.
  static std::vector<fat::ShortEntry> MakeEntries(const std::u16string& name,
                                                  const fat::ShortNameCandidate& short_name,
                                                  fat::ShortEntry entry);
  size_t CreateEntry(const std::u16string& wanted_name, uint8_t attributes, uint32_t first_cluster);
  std::u16string NameToStore(const std::u16string& name, size_t found) const;
  size_t TakeOver(FATDirectory& from, size_t place, const std::u16string& name);
  size_t FindPlace(const std::u16string& name, const std::vector<fat::ShortEntry>& entries,
                   bool takes);
  size_t FindRoom(size_t count);
  size_t AddRoom(size_t list_end, size_t deleted, size_t count);
  bool IsFree(size_t place, size_t deleted_before) const;
  size_t WriteEntries(size_t start, const std::u16string& name,
                      const std::vector<fat::ShortEntry>& entries);
  void Grow();
  void DeleteEntry(size_t place);
  std::vector<ClusterRun> ReadLostFile(size_t place) const;
  void ReplaceShortNames(const std::map<size_t, fat::ShortName>& names);  // by place
  fat::ShortEntry ExtractEntry(size_t place);
  void RekeyOpenFile(size_t old_place, size_t new_place);
  fat::ShortNameCandidate GenerateShortName(const std::u16string& name, size_t skipped,
                                            bool with_tail = false) const;
  bool ChooseTailDigit(fat::ShortName& name, uint32_t position, size_t skipped) const;

  FATDriver& driver_;
  mutable std::vector<BufferRef> buffers_;  // one for each cluster that was read
  mutable ClusterChain chain_;
  mutable uint32_t next_cluster_ = 0;  // the one to read next, within the chain's run
  size_t per_buffer_ = 0;              // entries
  std::map<size_t, FATFile*> open_files_;

  mutable DirectoryNames known_names_;  // all before known_end_, and some behind it
  mutable size_t known_end_ = 0;
  // The place before which there's no room for so many entries, by their number. It holds until
  // parts of names are freed.
  std::array<size_t, fat::LongNameEntry::kMostParts + 2> full_before_{};
  uint32_t name_parts_freed_ = 0;
};
