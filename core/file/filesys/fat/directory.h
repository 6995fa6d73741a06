#pragma once

#include <map>
#include <vector>

#include "core/file/filesys/fat/driver.h"

// An open directory, all of which stays in the cache. An entry is known by its place, from 0 on;
// the places of long names count too.
class FATDriver::FATDirectory : public DirectoryObject {
 public:
  FATDirectory(FATDriver& driver, uint32_t first_cluster);  // 0: the root

  std::unique_ptr<IteratorObject> GetIterator() override;
  std::unique_ptr<IteratorObject> GetIterator(const std::u16string& name) override;
  std::unique_ptr<IteratorObject> GetIterator(const file_identifier& id) override;
  uint64_t FindSubdir(const std::u16string& name) override;
  FileObject* Open(const std::u16string& name) override;
  FileObject* Open(IteratorObject* entry) override;
  FileObject* Open(const file_identifier& id) override;

  // For files and cursors

  static constexpr size_t kNone = SIZE_MAX;

  FATDriver& Driver() const { return driver_; }
  const fat::ShortEntry& EntryAt(size_t place) const {
    return EntryAt<const fat::ShortEntry>(place);
  }
  uint64_t BytePosition(size_t place) const;  // on the volume
  // The first entry from this place on that callers see, or kNone.
  size_t FindVisible(size_t place) const;
  // How many entries hold the long name, which are those before this place, and the name. 0: the
  // entry has none, or a damaged one.
  uint32_t ReadLongName(size_t place, std::u16string& name) const;
  void Forget(const FATFile& file);

  // The volume's name, or null.
  const fat::ShortEntry* FindLabel() const;

 private:
  template <class Entry>
  Entry& EntryAt(size_t place) const {
    return buffers_[place / per_buffer_].At<Entry>(place % per_buffer_ * sizeof(Entry));
  }
  // Not at the end of the list, which may come before the end of the space for it.
  bool HasEntry(size_t place) const;
  bool IsVisibleEntry(const fat::ShortEntry& entry) const;
  size_t FindShortName(const fat::ShortName& name) const;  // or kNone
  size_t FindLongName(std::u16string name) const;
  size_t FindEntry(const std::u16string& name) const;  // or FileNotFound
  size_t FindEntry(const file_identifier& id) const;
  FileObject* OpenFileAt(size_t place);

  FATDriver& driver_;
  std::vector<BufferRef> buffers_;  // one for each cluster
  size_t per_buffer_;
  std::map<size_t, FATFile*> open_files_;
};
