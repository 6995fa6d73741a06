/*
 * Puts a file system behind the framework's driver interface with nothing but a list in memory and
 * blocks on the given disk. OpenDirById makes a Directory, which searches the list by parent and
 * name and hands out Iterator and File objects that refer back into it. A File turns offsets into
 * blocks through its entry's runs and moves the data with ReadBytes and WriteBytes; growing takes
 * chunks from TakeChunk. Public counters and switches let a test see what was called and make
 * chosen operations fail.
 */
#pragma once

#include <cstring>
#include <deque>
#include <map>
#include <string>
#include <vector>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/framework/posix.h"
#include "core/file/filesys/framework/windows.h"

namespace Simulated {

inline constexpr Common::SourceFile kSmallDriver{0x4000, "tests/simulated/small_driver"};

// The tree of a volume for SmallDriver. An entry's id is its place in the list, from 1 on; one that
// was removed has no name.
struct SmallTree {
  struct Run {
    uint64_t first_block;  // or kHole
    uint64_t block_count;
  };
  struct Entry {
    std::u16string name;
    uint64_t directory;  // 0 is the root
    uint32_t type;
    uint64_t size = 0;
    std::vector<Run> runs = {};
  };
  // File and Backup keep references to entries. Appending to a deque leaves those valid; erasing
  // from its middle would not, and would shift the ids, so removal just clears the name.
  std::deque<Entry> entries;  // which stay where they are
};

// About the least that a file-system driver does: the tree stands in a table, and the files' data
// lie on the disk in chunks of four blocks. New files take those behind all others. Only the volume
// in memory shows what changed in the tree. Style is FileSystemDriverPosix or -Windows.
//
// An entry's backup has the stream 1, which begins with 0x10 for a directory and has the size at
// byte 4, and, for a file, the stream 2 with its data.
template <class Style>
class SmallDriver : public Style {
 public:
  SmallDriver(Fdisk::SimpleDisk* disk, uint64_t start, uint64_t size, SmallTree tree)
      : Style(disk, start, size, 77), tree_(std::move(tree)) {}
  // Both calls belong here and not in a base destructor: by then tree_ and open_files_ would be
  // gone, and virtual calls would no longer reach this class.
  ~SmallDriver() override {
    this->ClearDirectoryCache();
    this->FlushAtEnd();
  }

  std::unique_ptr<FileSystemDriver::DirectoryObject> OpenDirById(uint64_t id) override {
    ++directories_opened;
    return std::make_unique<Directory>(*this, id);
  }
  uint64_t GetRootId() override { return 500; }
  const char* FSType() override { return "Small"; }
  void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) override {
    *total = this->VolumeSize() * this->BlockSize();
    *free = *available = 0;
  }
  void GetVolumeLabel(char16_t* buffer, uint32_t units) override {
    // copy returns how many units it took, which is where the terminator goes: with 4 units the
    // label is SMA and a 0. units must be at least 1.
    buffer[std::u16string_view(u"SMALL").copy(buffer, units - 1)] = 0;
  }
  int CompareNames(const file_identifier& a, const file_identifier& b) override {
    return std::u16string_view(a.Name()).compare(b.Name());
  }
  void NormalizeName(std::u16string& name) override { Common::ToUpper(name); }
  bool CanBackup() override { return true; }
  bool CanRestore() override { return true; }
  // Nothing to do, since TakeChunk works out what is taken from the runs in the tree.
  void Free(uint32_t, uint64_t, uint64_t) override {}

  // Rises with each OpenDirById, whereas files_opened rises only when a new File object is made.
  int directories_opened = 0;
  int lookups = 0;  // of names in directories
  int location_lookups = 0;
  int files_opened = 0;
  int file_flushes = 0;
  // Makes File::Flush fail while changes are pending; they stay pending, so the next flush tries
  // again.
  bool refuse_file_flush = false;
  bool refuses_replacing = false;
  bool keeps_open_files = false;  // refuses to remove them

 private:
  class File;

  // Gives out its streams one Read at a time. kind tells which stream the next Read belongs to and
  // goes from 1 to 2 to 0, or straight to 0 without a file.
  class Backup : public FileSystemDriver::BackupObject {
   public:
    explicit Backup(const SmallTree::Entry& entry, File* file = nullptr)
        : entry_(entry), file_(file) {
      this->kind = 1;
      this->size = 1500;
      this->alignment = 512;
    }

    uint32_t Read(void* buffer, uint32_t) override {
      if (this->kind == 1) {
        this->kind = file_ ? 2 : 0;
        const uint32_t words[] = {entry_.type >= kDirectory ? 0x10u : 0, uint32_t(entry_.size)};
        memcpy(buffer, words, sizeof(words));
        return sizeof(words);
      }
      // Must start at 0, because File::Read counts on from it. With a size of 1500, a file of 3500
      // bytes comes as 1500, 1500 and 500 bytes; the next Read gets nothing and ends the stream.
      uint32_t got = 0;
      file_->Read(buffer, position_, this->size, &got);
      position_ += got;
      if (got == 0) this->kind = 0;
      return got;
    }

   private:
    const SmallTree::Entry& entry_;
    File* const file_;  // or null
    uint64_t position_ = 0;
  };

  class Restore : public file_restore_object {
   public:
    explicit Restore(File* file = nullptr) : file_(file) {}

    uint32_t Write(uint32_t kind, const void* data, uint32_t count) override {
      if (kind == 1 && count == 8) {
        memcpy(&size_, static_cast<const char*>(data) + 4, sizeof(size_));
      } else if (kind == 2 && file_) {
        uint32_t done = 0;
        // Appends, so the pieces must come in order and the file must be empty at first, or End
        // finds the wrong size.
        file_->Write(data, file_->Size(), count, &done);
      } else {
        throw Common::Error(kSmallDriver.At(), Common::kFileCorrupted);
      }
      return count;
    }
    // If stream 1 never came, size_ is still 0, and a file with data fails here.
    void End() override {
      if (file_ && file_->Size() != size_) {
        throw Common::Error(kSmallDriver.At(), Common::kFileCorrupted);
      }
    }

   private:
    File* const file_;  // or null
    uint32_t size_ = 0;
  };

  class Iterator : public FileSystemDriver::IteratorObject {
   public:
    Iterator(const SmallTree& tree, size_t at) : tree_(tree), at_(at) {}

    size_t Id() const { return at_ + 1; }
    // Looks for the next named entry with the same parent as the current one. This works even
    // after the current one was removed, since removal keeps its directory. After false, at_ is
    // past the end, and neither Next nor the methods that read the entry may be called.
    bool Next() override {
      const uint64_t directory = Entry().directory;
      while (++at_ < tree_.entries.size()) {
        if (Entry().directory == directory && !Entry().name.empty()) return true;
      }
      return false;
    }
    std::unique_ptr<file_identifier> GetIdentifier() override {
      return std::make_unique<the_identifier>(FileName(), &at_, sizeof(at_));
    }
    const char16_t* FileName() override { return Entry().name.c_str(); }
    uint64_t Size() override { return Entry().size; }
    uint64_t SizeOnDisk() override { return Entry().size; }
    uint32_t FileType() override { return Entry().type; }
    int64_t ModificationTime() override { return -1; }
    int64_t CreationTime() override { return 0; }
    int64_t AccessTime() override { return 0; }
    bool IsHidden() override { return false; }
    uint64_t InodeId() override { return Id(); }
    uint64_t StartSector() override { return Entry().runs.at(0).first_block; }

   private:
    const SmallTree::Entry& Entry() const { return tree_.entries[at_]; }

    const SmallTree& tree_;
    size_t at_;
  };

  class Directory : public FileSystemDriver::DirectoryObject {
   public:
    Directory(SmallDriver& driver, uint64_t id) : DirectoryObject(driver, id), driver_(driver) {}

    std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator() override {
      for (size_t i = 0; i < Entries().size(); ++i) {
        if (Entries()[i].directory == Id() && !Entries()[i].name.empty()) {
          return std::make_unique<Iterator>(driver_.tree_, i);
        }
      }
      return nullptr;
    }
    std::unique_ptr<FileSystemDriver::IteratorObject> GetIterator(
        const std::u16string& name) override {
      return std::make_unique<Iterator>(driver_.tree_, Find(name) - 1);
    }
    uint64_t FindSubdir(const std::u16string& name) override {
      const uint64_t id = Find(name);
      if (Entries()[id - 1].type < kDirectory) Raise(Common::kOpenFailed);
      return id;
    }
    using FileSystemDriver::DirectoryObject::Open;
    FilePtr Open(FileSystemDriver::IteratorObject* entry) override {
      return OpenById(static_cast<Iterator*>(entry)->Id());
    }

    FilePtr Create(const std::u16string& name) override {
      if (!Has(name)) Add(name, kPlainFile);
      return Open(name);
    }
    void CreateDir(const std::u16string& name) override { Add(name, kDirectory); }
    // Leaves size and runs as they are: a File still open keeps reading its data, and TakeChunk
    // keeps counting the blocks as taken.
    void Remove(const std::u16string& name) override {
      const uint64_t id = Find(name);
      if (Entries()[id - 1].type >= kDirectory ||
          (driver_.keeps_open_files && driver_.open_files_.contains(id))) {
        Raise(Common::kDeleteFailed);
      }
      Entries()[id - 1].name.clear();
    }
    void RemoveDir(const std::u16string& name) override { Entries()[Find(name) - 1].name.clear(); }
    void Rename(const std::u16string& name, FileSystemDriver::DirectoryObject* target,
                const std::u16string& new_name) override {
      if (static_cast<Directory*>(target)->Has(new_name)) Raise(Common::kAlreadyExists);
      Move(name, *target, new_name);
    }
    void Replace(const std::u16string& name, FileSystemDriver::DirectoryObject* target,
                 const std::u16string& new_name) override {
      if (driver_.refuses_replacing) Raise(Common::kWriteFailed);
      // Has to come before Move, or two entries would share the name. It raises an error if
      // new_name is missing or a directory, and then nothing has moved.
      target->Remove(new_name);
      Move(name, *target, new_name);
    }
    std::unique_ptr<FileSystemDriver::BackupObject> Backup(FileSystemDriver::IteratorObject* entry,
                                                           uint32_t) override {
      const uint64_t id = entry ? static_cast<Iterator*>(entry)->Id() : Id();
      return std::make_unique<SmallDriver::Backup>(Entries()[id - 1]);
    }
    std::unique_ptr<file_restore_object> Restore(uint32_t) override {
      return std::make_unique<SmallDriver::Restore>();
    }

   private:
    [[noreturn]] static void Raise(const Common::Failure& failure) {
      throw Common::Error(kSmallDriver.At(), failure);
    }
    std::deque<SmallTree::Entry>& Entries() const { return driver_.tree_.entries; }
    bool Has(const std::u16string& name) const {
      return std::any_of(Entries().begin(), Entries().end(), [&](const SmallTree::Entry& entry) {
        return entry.directory == Id() && entry.name == name;
      });
    }
    void Add(const std::u16string& name, FileTypeCode type) {
      if (Has(name)) Raise(Common::kAlreadyExists);
      Entries().push_back({name, Id(), type});
    }
    // Gives an id, so callers subtract 1 for the place in the list. A miss counts as a lookup,
    // too.
    uint64_t Find(const std::u16string& name) {
      ++driver_.lookups;
      for (size_t i = 0; i < Entries().size(); ++i) {
        if (Entries()[i].directory == Id() && Entries()[i].name == name) return i + 1;
      }
      Raise(Common::kFileNotFound);
    }
    // The entry keeps its place in the list, so its id, its data and an open File stay as they
    // were.
    void Move(const std::u16string& name, const FileSystemDriver::DirectoryObject& target,
              const std::u16string& new_name) {
      SmallTree::Entry& entry = Entries()[Find(name) - 1];
      entry.name = new_name;
      entry.directory = target.Id();
    }
    FilePtr OpenById(uint64_t id) {
      if (Entries()[id - 1].type >= kDirectory) Raise(Common::kOpenFailed);
      // One File for each id: a second open gets the same object. The reference is to the map's
      // own slot, which starts out null and is filled below.
      File*& file = driver_.open_files_[id];
      if (!file) {
        file = new File(driver_, id);
        ++driver_.files_opened;
      }
      return file;
    }

    SmallDriver& driver_;
  };

  class File : public FileSystemDriver::FileObject {
   public:
    File(SmallDriver& driver, uint64_t id)
        : driver_(driver), id_(id), entry_(driver.tree_.entries[id - 1]) {}
    ~File() override { driver_.open_files_.erase(id_); }

    uint64_t Size() override { return entry_.size; }
    // Walks the runs, taking off the blocks of those it passes. With blocks of 4096 bytes and runs
    // of 4 blocks at 40 and at 100, offset 20480 is block 5; past the first run 1 is left, so the
    // answer is block 101 with 3 blocks to go.
    void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override {
      ++driver_.location_lookups;
      uint64_t block = offset / driver_.BlockSize();
      for (const SmallTree::Run& run : entry_.runs) {
        if (block < run.block_count) {
          *first_block = run.first_block == kHole ? kHole : run.first_block + block;
          *block_count = run.block_count - block;
          return;
        }
        block -= run.block_count;
      }
      throw Common::Error(kSmallDriver.At(), Common::kEndOfFile);
    }
    // Stops at the file's end: with a size of 1000, an offset of 900 and a count of 200, 100 bytes
    // are wanted. *done must be 0 at the call. Each turn reads at most to the end of one run.
    void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override {
      const uint64_t wanted =
          offset < entry_.size ? std::min<uint64_t>(count, entry_.size - offset) : 0;
      while (*done < wanted) {
        const uint64_t position = offset + *done;
        uint64_t block, blocks;
        GetPhysLocation(position, &block, &blocks);
        const uint64_t in_block = position % driver_.BlockSize();
        const uint64_t size =
            std::min<uint64_t>(wanted - *done, blocks * driver_.BlockSize() - in_block);
        char* to = static_cast<char*>(buffer) + *done;
        // A hole has no place on the disk, so it must be told apart before its number is turned
        // into an address.
        if (block == kHole) {
          memset(to, 0, size);
        } else {
          driver_.ReadBytes(to, block * driver_.BlockSize() + in_block, size, 4, 0);
        }
        *done += uint32_t(size);
      }
    }
    void Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override {
      changed_ = true;
      // Grows the file first, so that GetPhysLocation finds a run for each block written.
      if (offset + count > entry_.size) Truncate(offset + count);
      while (*done < count) {
        uint64_t block, blocks;
        GetPhysLocation(offset + *done, &block, &blocks);
        const uint64_t in_block = (offset + *done) % driver_.BlockSize();
        driver_.WriteBytes(
            static_cast<const char*>(buffer) + *done, block * driver_.BlockSize() + in_block,
            std::min<uint64_t>(count - *done, blocks * driver_.BlockSize() - in_block), 4, 0,
            driver_.VolumeSize() * driver_.BlockSize(), done);
      }
    }
    // Adds chunks until the runs cover size: 20000 bytes in blocks of 4096 take two, since one
    // holds 16384. Shrinking changes only the size; the runs stay and serve when the file grows
    // again. If the disk is full, the old size stays, along with chunks already added.
    void Truncate(uint64_t size) override {
      uint64_t blocks = 0;
      for (const SmallTree::Run& run : entry_.runs) blocks += run.block_count;
      for (; blocks * driver_.BlockSize() < size; blocks += 4) {
        entry_.runs.push_back({driver_.TakeChunk(), 4});
      }
      entry_.size = size;
    }
    std::unique_ptr<FileSystemDriver::BackupObject> Backup(uint32_t) override {
      return std::make_unique<SmallDriver::Backup>(entry_, this);
    }
    std::unique_ptr<file_restore_object> Restore(uint32_t) override {
      return std::make_unique<SmallDriver::Restore>(this);
    }
    void Flush() override {
      if (!changed_) return;
      ++driver_.file_flushes;
      if (driver_.refuse_file_flush) throw Common::Error(kSmallDriver.At(), Common::kWriteFailed);
      changed_ = false;
    }

   private:
    SmallDriver& driver_;
    const uint64_t id_;
    SmallTree::Entry& entry_;
    bool changed_ = false;
  };

  // Finds the end of the last run in the tree, so gaps are not reused. Runs ending at 12 and 20
  // give 20, which just fits a volume of 24 blocks. The chunk counts as taken only once its run is
  // in an entry, so that must happen before the next call.
  uint64_t TakeChunk() {
    uint64_t chunk = 0;
    for (const SmallTree::Entry& entry : tree_.entries) {
      for (const SmallTree::Run& run : entry.runs) {
        chunk = std::max(chunk, run.first_block + run.block_count);
      }
    }
    if (chunk + 4 > this->VolumeSize()) throw Common::Error(kSmallDriver.At(), Common::kDiskFull);
    return chunk;
  }

  SmallTree tree_;
  // Not owned: OpenById enters each File, and its destructor takes it out again.
  std::map<uint64_t, File*> open_files_;
};

}  // namespace Simulated
