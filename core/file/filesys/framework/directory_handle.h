#pragma once

#include <cstddef>
#include <optional>

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/backup.h"
#include "core/file/filesys/framework/file_reference.h"
#include "core/file/filesys/framework/iterator_reference.h"

// What the directory handles of both path styles share. A handle is no more than a path and a
// reference on the driver: each operation looks the path up anew. So a handle for a missing
// directory is made without complaint, and its first use reports it. Unlike a stream, a handle
// works on after a failure; each operation replaces the pending error.
//
// A directory that was entered through a cursor is held itself, since its name may not lead to it:
// it can hold bytes that no text keeps, or stand there twice in two spellings. Paths that go on
// from there begin at that directory.

// The lines that a style's errors carry.
struct DirectoryHandleLines {
  uint32_t open;
  uint32_t open_cursor;
  uint32_t open_cursor_object;
  uint32_t open_identifier;
  uint32_t open_dir_cursor;
  uint32_t iterator_name;
  uint32_t iterator_identifier;
  uint32_t label;
  uint32_t create;
  uint32_t create_missing;  // a directory on the way
  uint32_t open_no_cache;
  uint32_t open_no_cache_missing;
  uint32_t remove;
  uint32_t rename;
  uint32_t hard_link;
  uint32_t sym_link;
  uint32_t create_dir;
  uint32_t create_dir_missing;  // 0: the driver's own error
  uint32_t remove_dir;
  uint32_t security;
  uint32_t restore;
};

// "NCDR": the handle's own interface for files that are read and written past the cache.
struct NoCacheDirectoryRequest : ioctl_request {
  nocache_dir* directory;
};

// "SRSQ": stores a security descriptor.
struct SetSecurityRequest : ioctl_request {
  const char16_t* path;
  const void* data;
  uint32_t length;
};

template <class Base>  // rio_dir, or a class that implements more of it
class DirectoryHandle : public Base, public nocache_dir {
 public:
  DirectoryHandle(FileSystemDriver& driver, const Common::SourceFile& here,
                  const DirectoryHandleLines& lines)
      : driver_(&driver), here_(here), lines_(lines) {}

  ri_file* Open(const char16_t* path, bool shareWrite) override {
    return OpenFile(path, false, shareWrite);
  }
  ri_file* Open(i_dir::iterator* entry, bool shareWrite) override {
    return OpenFile(entry, false, shareWrite);
  }
  ri_file* Open(const file_identifier* id, bool shareWrite) override {
    return OpenFile(id, false, shareWrite);
  }
  ro_file* Open(writing, const char16_t* path, bool shareWrite) override {
    return OpenFile(path, true, shareWrite);
  }
  ro_file* Open(writing, i_dir::iterator* entry, bool shareWrite) override {
    return OpenFile(entry, true, shareWrite);
  }
  ro_file* Open(writing, const file_identifier* id, bool shareWrite) override {
    return OpenFile(id, true, shareWrite);
  }
  rio_file* Open(updating, const char16_t* path, bool shareWrite) override {
    return OpenFile(path, true, shareWrite);
  }
  rio_file* Open(updating, i_dir::iterator* entry, bool shareWrite) override {
    return OpenFile(entry, true, shareWrite);
  }
  rio_file* Open(updating, const file_identifier* id, bool shareWrite) override {
    return OpenFile(id, true, shareWrite);
  }

  using Base::OpenDir;
  rio_dir* OpenDir(i_dir::iterator* entry) override {
    auto* own = dynamic_cast<FileSystemDriver::IteratorReference*>(entry);
    if (own && &own->Driver() == driver_.get() && !own->IsAtEnd()) return EnterDirectory(*own);
    if (entry && !entry->HasError()) return OpenDir(entry->FileName());
    this->lastError = Common::Error(here_.Stored(lines_.open_dir_cursor), Common::kOpenFailed);
    return nullptr;
  }

  i_dir::iterator* GetIterator() override {
    return MakeCursor([&] { return Self()->GetIterator(); });
  }
  i_dir::iterator* GetIterator(const char16_t* name) override {
    return MakeCursor([&] {
      if (!IsValidName(name)) Raise(Common::kOpenFailed, lines_.iterator_name, "GetIterator");
      return Self()->GetIterator(name);
    });
  }
  i_dir::iterator* GetIterator(const file_identifier* id) override {
    return MakeCursor([&] {
      if (!id) Raise(Common::kOpenFailed, lines_.iterator_identifier, "GetIterator");
      return Self()->GetIterator(*id);
    });
  }
  i_dir::iterator* GetSelfIterator() override {
    if (IsRoot()) {
      i_dir::iterator* cursor = nullptr;
      Run([&] {
        cursor = new FileSystemDriver::RootSelfIterator(driver_->GetRootId(), RootName());
      });
      return cursor;
    }
    return MakeCursor([&] {
      const Place self = GetPlace(u".", Common::kOpenFailed, lines_.open, "Open");
      return FindDirectory(self.directory)->GetIterator(self.name);
    });
  }

  int CompareNames(const file_identifier& a, const file_identifier& b) override {
    return driver_->CompareNames(a, b);
  }
  void GetDriveSize(uint64_t* total, uint64_t* free, uint64_t* available) override {
    driver_->FreeSpace();
    Run([&] { driver_->GetSpace(total, free, available); });
    if (this->HasError()) *total = *free = *available = 0;
  }
  void GetVolumeLabel(char16_t* buffer, uint32_t capacity) override {
    Run([&] {
      if (!IsRoot()) Raise(Common::kNotSupported, lines_.label, "GetVolumeLabel");
      if (capacity) driver_->GetVolumeLabel(buffer, capacity);
    });
    if (this->HasError() && capacity) *buffer = 0;
  }
  void IOCTL(ioctl_request* request) override {
    const auto operation = [&] { Request(*request); };
    // What a caller has taken of a backup, or given of one, can't be had again.
    const bool runs_once =
        request->code == RequestCode("BKUP") || request->code == RequestCode("RSTR");
    this->lastError = runs_once ? driver_->Run(operation) : driver_->RunWithSpace(operation);
  }
  uint32_t GetBlockSize() override { return driver_->BlockSize(); }

  rio_file* Create(const char16_t* path, bool shareWrite) override {
    return CreateFile(
        [&] {
          const Place place = GetPlace(path, Common::kCreateFailed, lines_.create, "Create");
          driver_->BeginChange();
          return FindDirectory(place.directory)->Create(place.name);
        },
        shareWrite, true, lines_.create_missing, "Create");
  }
  rio_file* OpenNoCache(const char16_t* name, uint32_t mode, bool shareWrite) override {
    if (!IsValidName(name)) {
      this->lastError =
          Common::Error(here_.Stored(lines_.open_no_cache),
                        mode == kOpenExisting ? Common::kOpenFailed : Common::kCreateFailed);
      return nullptr;
    }
    if (mode == kOpenExisting) return OpenFile(name, true, shareWrite);
    return CreateFile(
        [&] {
          driver_->BeginChange();
          return Self()->Create(name);
        },
        shareWrite, mode == kCreateEmpty, lines_.open_no_cache_missing, "OpenNoCache");
  }
  void Remove(const char16_t* path) override {
    Change(path, Common::kDeleteFailed, lines_.remove, "Remove",
           [](auto& directory, const std::u16string& name) { directory.Remove(name); });
  }
  void RemoveEntry(i_dir::iterator* entry) override {
    Run([&] {
      FileSystemDriver::IteratorObject& object = ObjectOf(entry, "RemoveEntry");
      driver_->BeginChange();
      VolumeTree::RemoveEntry(*driver_, *boost::intrusive_ptr(Self()), object);
    });
  }
  void CreateDir(const char16_t* path) override {
    Change(path, Common::kCreateFailed, lines_.create_dir, "CreateDir",
           [](auto& directory, const std::u16string& name) { directory.CreateDir(name); });
    if (lines_.create_dir_missing) ReplaceMissing(lines_.create_dir_missing, "CreateDir");
  }
  void Rename(const char16_t* from, const char16_t* to) override {
    Run([&] {
      const std::u16string old_path = GetFullPath(from, Common::kRenameFailed, lines_.rename);
      const std::u16string new_path = GetFullPath(to, Common::kRenameFailed, lines_.rename);
      driver_->BeginChange();
      VolumeTree::Rename(*driver_, Finder(), old_path, new_path);
    });
  }
  void RemoveDir(const char16_t* path) override {
    Run([&] {
      const std::u16string full = GetFullPath(path, Common::kDeleteFailed, lines_.remove_dir);
      driver_->BeginChange();
      // The directory itself: its handle mustn't keep it, if the path leads there too.
      if (entered_ && full == entered_path_ && driver_->LookupDirectory(full) == entered_) {
        entered_.reset();
      }
      VolumeTree::RemoveDir(*driver_, Finder(), full);
    });
  }
  void CreateHardLink(const char16_t* link, const char16_t* existing) override {
    Run([&] {
      const std::u16string new_path = GetFullPath(link, Common::kCreateFailed, lines_.hard_link);
      const std::u16string old_path =
          GetFullPath(existing, Common::kCreateFailed, lines_.hard_link);
      driver_->BeginChange();
      VolumeTree::CreateHardLink(Finder(), new_path, old_path);
    });
  }
  void CreateSymLink(const char16_t* link, const char16_t* target) override {
    Run([&] {
      const std::u16string path = GetFullPath(link, Common::kCreateFailed, lines_.sym_link);
      driver_->BeginChange();
      VolumeTree::CreateSymLink(Finder(), path, target);
    });
  }

 protected:
  // An entry as the driver takes it.
  struct Place {
    std::u16string directory;  // from the root, such as u"/boot/efi"
    std::u16string name;
  };

  // The entry that a path names, read against this directory, or nothing for an invalid path.
  virtual std::optional<Place> Locate(const char16_t* path) const = 0;
  virtual std::u16string OwnDriverPath() const = 0;
  virtual DirectoryHandle* NewHandle(const std::u16string& driver_path) const = 0;
  virtual bool IsValidName(const char16_t* name) const = 0;
  virtual bool IsRoot() const = 0;
  virtual const char16_t* RootName() const = 0;

  // A request to the handle. Those that a style doesn't know go to the driver.
  virtual void Request(ioctl_request& request) {
    if (request.code == RequestCode("NCDR")) {
      static_cast<NoCacheDirectoryRequest&>(request).directory = this;
    } else if (request.code == RequestCode("SRSQ")) {
      const auto& security = static_cast<SetSecurityRequest&>(request);
      ChangeEntry(GetPlace(security.path, Common::kOpenFailed, lines_.security, "IOCTL"),
                  [&](auto& directory, const std::u16string& name) {
                    directory.SetRawSecurity(name, security.data, security.length);
                  });
    } else if (request.code == RequestCode("BKUP")) {
      Backup(static_cast<BackupRequest&>(request));
    } else if (request.code == RequestCode("RSTR")) {
      const auto& restore = static_cast<RestoreRequest&>(request);
      if (!IsValidName(restore.name)) Raise(Common::kFileNotFound, lines_.restore, "IOCTL");
      VolumeTree::Restore(*driver_, *Self(), restore.name, restore);
    } else {
      driver_->IOCTL(&request);
    }
  }

  // Runs `change` with the directory of the entry that the path names, and its name there.
  template <class Operation>
  void Change(const char16_t* path, const Common::Failure& failure, uint32_t line,
              const char* function, Operation&& change) {
    Run([&] { ChangeEntry(GetPlace(path, failure, line, function), change); });
  }
  template <class Operation>
  void ChangeEntry(const Place& place, Operation&& change) {
    driver_->BeginChange();
    const boost::intrusive_ptr directory(FindDirectory(place.directory));
    change(*directory, place.name);
  }

  Place GetPlace(const char16_t* path, const Common::Failure& failure, uint32_t line,
                 const char* function) const {
    const std::optional<Place> place = Locate(path);
    if (!place) Raise(failure, line, function);
    return *place;
  }

  FileSystemDriver::DirectoryObject* FindDirectory(const std::u16string& path) const {
    if (!entered_ || !IsAtOrBelow(path, entered_path_)) return driver_->LookupDirectory(path);
    return driver_->LookupDirectory(*entered_,
                                    path.substr(std::min(path.size(), entered_path_.size() + 1)));
  }
  FileSystemDriver::DirectoryObject* Self() const { return FindDirectory(OwnDriverPath()); }

  [[noreturn]] void Raise(const Common::Failure& failure, uint32_t line,
                          const char* function) const {
    throw Common::Error(here_.Stored(line, function), failure);
  }

  // A handle for a directory named by its path from this one.
  rio_dir* Inherit(DirectoryHandle* handle) const {
    if (entered_ && IsAtOrBelow(handle->OwnDriverPath(), entered_path_)) {
      handle->entered_path_ = entered_path_;
      handle->entered_ = entered_;
    }
    return handle;
  }

  const FileSystemDriverRef driver_;

 private:
  // How OpenNoCache opens; any other number creates a file and keeps its contents.
  enum Mode : uint32_t { kCreateEmpty = 0, kOpenExisting = 1 };

  static bool IsAtOrBelow(const std::u16string& path, const std::u16string& directory) {
    return path.starts_with(directory) &&
           (path.size() == directory.size() || path[directory.size()] == u'/');
  }

  DirectoryHandle* EnterDirectory(FileSystemDriver::IteratorReference& entry) {
    DirectoryHandle* handle = nullptr;
    Run([&] {
      std::u16string name = entry.GetObject()->FileName();
      // A damaged volume may have a separator in it. The name isn't looked up again.
      std::replace(name.begin(), name.end(), u'/', u'\\');
      std::u16string path = OwnDriverPath();
      if (path.size() > 1) path += u'/';
      path += name;
      const boost::intrusive_ptr<FileSystemDriver::DirectoryObject> directory(
          driver_->OpenCachedDirectory(Self()->FindSubdir(*entry.GetObject())));
      handle = NewHandle(path);
      handle->entered_path_ = std::move(path);
      handle->entered_ = directory;
    });
    return handle;
  }

  template <class Operation>
  void Run(Operation&& operation) {
    this->lastError = driver_->RunWithSpace(operation);
  }

  VolumeTree::DirectoryFinder Finder() const {
    return [this](const std::u16string& path) { return FindDirectory(path); };
  }

  std::u16string GetFullPath(const char16_t* path, const Common::Failure& failure, uint32_t line,
                             const char* function = __builtin_FUNCTION()) const {
    const Place place = GetPlace(path, failure, line, function);
    return place.directory + (place.directory.size() > 1 ? u"/" : u"") + place.name;
  }

  // A path may also name a file: nothing has asked so far what it is.
  void Backup(const BackupRequest& request) {
    boost::intrusive_ptr<FileSystemDriver::DirectoryObject> directory;
    std::unique_ptr<FileSystemDriver::IteratorObject> entry;
    if (request.entry) {
      directory = Self();
      entry = directory->GetIterator(*request.entry);
    } else if (IsRoot() || (entered_ && OwnDriverPath() == entered_path_)) {
      directory = Self();
    } else {
      const Place self = GetPlace(u".", Common::kOpenFailed, lines_.open, "IOCTL");
      directory = FindDirectory(self.directory);
      entry = directory->GetIterator(self.name);
    }
    VolumeTree::Backup(*driver_, *directory, entry.get(), request);
  }

  // A missing directory isn't what a caller expects to hear about a new entry.
  void ReplaceMissing(uint32_t line, const char* function) {
    if (this->lastError.Code() == Common::kFileNotFound.code) {
      this->lastError = Common::Error(here_.Stored(line, function), Common::kCreateFailed);
    }
  }

  template <class Operation>
  rio_file* CreateFile(Operation&& create, bool shareWrite, bool truncate, uint32_t line,
                       const char* function) {
    std::unique_ptr<rio_file> stream;
    Run([&] { stream.reset(driver_->CreateFileReference(create(), true, shareWrite)); });
    ReplaceMissing(line, function);
    if (!stream || !truncate) return stream.release();
    stream->Truncate(0);
    if (!stream->HasError()) return stream.release();
    this->lastError = stream->TakeError();
    return nullptr;
  }

  // The driver takes the cursor's object for its own, so a stranger's must not get there.
  FileSystemDriver::IteratorObject& ObjectOf(i_dir::iterator* entry, const char* function) const {
    if (!entry) Raise(Common::kOpenFailed, lines_.open_cursor, function);
    auto* own = dynamic_cast<FileSystemDriver::IteratorReference*>(entry);
    if (!own || &own->Driver() != driver_) {
      Raise(Common::kOpenFailed, lines_.open_cursor_object, function);
    }
    return *own->GetObject();
  }

  // The three ways to name a file.
  FilePtr Find(const char16_t* path) {
    const Place place = GetPlace(path, Common::kOpenFailed, lines_.open, "Open");
    return FindDirectory(place.directory)->Open(place.name);
  }
  FilePtr Find(i_dir::iterator* entry) { return Self()->Open(&ObjectOf(entry, "Open")); }
  FilePtr Find(const file_identifier* id) {
    if (!id) Raise(Common::kOpenFailed, lines_.open_identifier, "Open");
    return Self()->Open(*id);
  }

  template <class Name>
  rio_file* OpenFile(Name name, bool write, bool shareWrite) {
    rio_file* stream = nullptr;
    Run([&] { stream = driver_->CreateFileReference(Find(name), write, shareWrite); });
    return stream;
  }

  template <class Operation>
  i_dir::iterator* MakeCursor(Operation&& operation) {
    i_dir::iterator* cursor = nullptr;
    Run([&] { cursor = driver_->CreateIteratorReference(operation()); });
    return cursor;
  }

  const Common::SourceFile& here_;
  const DirectoryHandleLines& lines_;
  // The directory above this one, or itself, that was entered through a cursor, and its path.
  boost::intrusive_ptr<FileSystemDriver::DirectoryObject> entered_;
  std::u16string entered_path_;
};
