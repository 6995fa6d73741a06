#pragma once

#include "core/file/filesys/refs/tree.h"

// Entries of directories: names with what they lead to.
namespace refs {

// What an entry tells, in one form for both generations.
struct EntryDetails {
  bool is_directory = false;
  uint64_t directory = 0;  // its table
  int64_t created = 0;
  int64_t modified = 0;
  int64_t changed = 0;
  int64_t accessed = 0;
  uint64_t size = 0;
  uint64_t size_on_disk = 0;
  uint32_t attributes = 0;
  uint32_t reparse_tag = 0;
  uint32_t name_count = 1;
  uint64_t inode = 0;

  EntryDetails() = default;
  // Takes what all the records have: `LinkRecord`, `FileRecord` and `FileRecordV1`.
  template <class Stored>
  explicit EntryDetails(const Stored& stored)
      : size(stored.size),
        size_on_disk(stored.size_on_disk),
        attributes(stored.attributes),
        reparse_tag(stored.reparse_tag) {
    SetTimes(stored.times);
  }

 private:
  void SetTimes(const Times& times);
};

// A file and its directory, or 0 and a directory, in one number. 0 when they don't fit.
uint64_t PackInode(uint64_t file, uint64_t directory);

bool IsName(const Record& entry, NameKind kind);

// These answer null for an entry of another kind, and for a value that's too short.
const LinkRecord* GetLink(const Record& entry);
template <class Stored>  // FileRecord or FileRecordV1
const Stored* GetFileRecord(const Record& entry) {
  if (!IsName(entry, kFileName) || entry.value.size() < sizeof(TreeValueHeader)) return nullptr;
  const auto& header = At<TreeValueHeader>(entry.value);
  const uint32_t end = header.record + sizeof(Stored);
  if (header.record < 8 || end > header.index || header.index > entry.value.size()) return nullptr;
  return &At<Stored>(entry.value, header.record);
}

}  // namespace refs
