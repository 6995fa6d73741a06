#include "core/file/filesys/framework/backup.h"

#include <boost/endian/conversion.hpp>

#include "core/file/filesys/framework/backup_records.h"
#include "core/file/filesys/framework/errors.h"
#include "core/file/filesys/framework/file_reference.h"

namespace VolumeTree {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/framework/backup"};

using DirectoryRef = boost::intrusive_ptr<DirectoryObject>;

void CheckCanceled(TransferProgress* progress, uint32_t line, const char* function) {
  if (progress && progress->IsCanceled()) {
    throw Common::Error(kFileSystemSource.Stored(line, function), Common::kCanceled);
  }
}

// The pending error of an object that failed.
void RaisePending(file_object& object) {
  if (object.HasError()) throw object.TakeError();
}

// The file with this name, or null when there is none.
FilePtr FindFile(FileSystemDriver::DirectoryObject& directory, const std::u16string& name) {
  try {
    return directory.Open(name);
  } catch (const Common::Error& error) {
    if (error.Code() == Common::kFileNotFound.code) return {};
    throw;
  }
}

// A new file that is to take the place of another one. Tells the name that it has until then.
FilePtr CreateStandIn(FileSystemDriver::DirectoryObject& directory, std::u16string& name) {
  constexpr char16_t kDigits[] = u"0123456789ABCDEF";
  name = u"NEW_0000.TMP";  // short enough for every file system
  for (uint32_t number = 0; number < 0x10000; ++number) {
    for (uint32_t i = 0; i < 4; ++i) name[7 - i] = kDigits[number >> 4 * i & 15];
    if (!FindFile(directory, name)) return directory.Create(name);
  }
  throw Common::Error(kHere.At(), Common::kCreateFailed);
}

// What a driver restores into, together with all that must stay open below it. Callers use it
// outside the driver's operations, so each call is one of its own.
//
// What is new goes again when it can't be completed. And a file that exists loses its name only to
// one that is complete: until then the new one has another name beside it.
class RestoreTarget : public file_restore_object {
 public:
  RestoreTarget(FileSystemDriver& driver, DirectoryObject& parent, const std::u16string& name)
      : driver_(&driver), parent_(&parent), name_(name) {}
  ~RestoreTarget() override {
    driver_->Run([&] { object_.reset(); });
    stream_.reset();
    directory_.reset();
    if (!needs_end_ || unfinished_.empty()) return;
    driver_->Run([&] {
      driver_->BeginChange();
      RemoveEntry(*driver_, *parent_, *parent_->GetIterator(unfinished_));
    });
  }

  void OpenDirectory(uint32_t options) {
    try {
      parent_->CreateDir(name_);
      unfinished_ = name_;
    } catch (const Common::Error& error) {
      if (error.Code() != Common::kAlreadyExists.code) throw;
    }
    directory_ = driver_->OpenCachedDirectory(parent_->FindSubdir(name_));
    object_ = directory_->Restore(options);
  }
  void OpenFile(uint32_t options) {
    if (const FilePtr old = FindFile(*parent_, name_)) {
      replaced_.reset(driver_->CreateFileReference(old, true, false));
    }
    std::u16string name = name_;
    const FilePtr file = replaced_ ? CreateStandIn(*parent_, name) : parent_->Create(name);
    unfinished_ = name;
    stream_.reset(driver_->CreateFileReference(file, true, false));
    file_ = file.get();
    object_ = file->Restore(options);
  }
  // For callers who may leave End out when all went well.
  void CompleteWithoutEnd() { needs_end_ = replaced_ != nullptr; }

  uint32_t Write(uint32_t kind, const void* data, uint32_t count) override {
    uint32_t taken = 0;
    Run([&] {
      driver_->MakeRoom(count);
      taken = object_->Write(kind, data, count);
    });
    return taken;
  }
  void End() override {
    Run([&] {
      object_->End();
      if (file_) file_->Flush();
      if (replaced_) {
        driver_->FlushBuffers();  // the disk has all of it before the other one loses its name
        RenameFile(*driver_, *parent_, unfinished_, *parent_, name_);
      }
      unfinished_.clear();
    });
  }

 private:
  template <class Operation>
  void Run(Operation&& operation) {
    const Common::Error error = driver_->Run(operation);
    if (error.Code() == 0) return;
    needs_end_ = true;
    throw error;
  }

  const FileSystemDriverRef driver_;
  const DirectoryRef parent_;
  const std::u16string name_;
  std::u16string unfinished_;                                  // the name that the new entry has
  bool needs_end_ = true;                                      // to stay
  std::unique_ptr<FileSystemDriver::FileReference> replaced_;  // nobody else may use it meanwhile
  std::unique_ptr<FileSystemDriver::FileReference> stream_;
  FileSystemDriver::FileObject* file_ = nullptr;  // which the stream holds
  DirectoryRef directory_;                        // or this is restored
  std::unique_ptr<file_restore_object> object_;
};

std::unique_ptr<RestoreTarget> OpenTarget(FileSystemDriver& driver, DirectoryObject& parent,
                                          const std::u16string& name, bool directory,
                                          uint32_t options) {
  if (!driver.CanRestore())
    throw Common::Error(kFileSystemSource.Stored(1035, "Restore"), Common::kNotSupported);
  driver.BeginChange();
  driver.MakeRoom(0);
  auto target = std::make_unique<RestoreTarget>(driver, parent, name);
  if (directory) {
    target->OpenDirectory(options);
  } else {
    target->OpenFile(options);
  }
  return target;
}

}  // namespace

std::unique_ptr<file_restore_object> OpenRestoreTarget(FileSystemDriver& driver,
                                                       DirectoryObject& parent,
                                                       const std::u16string& name, bool directory,
                                                       uint32_t options) {
  auto target = OpenTarget(driver, parent, name, directory, options);
  target->CompleteWithoutEnd();
  return target;
}

void Backup(FileSystemDriver& driver, DirectoryObject& directory,
            FileSystemDriver::IteratorObject* entry, const BackupRequest& request) {
  if (!driver.CanBackup())
    throw Common::Error(kFileSystemSource.Stored(925), Common::kNotSupported);
  // What is saved stays open until its object has ended.
  DirectoryRef holder(&directory);
  std::unique_ptr<FileSystemDriver::FileReference> stream;
  std::unique_ptr<FileSystemDriver::BackupObject> object;
  const uint32_t type = entry ? entry->FileType() : uint32_t(kDirectory);
  if (type == kPlainFile) {
    const FilePtr file = directory.Open(entry);
    stream.reset(driver.CreateFileReference(file, false, false));
    object = file->Backup(request.options);
  } else if (type < kDirectory) {
    object = directory.Backup(entry, request.options);
  } else {
    if (entry) holder = driver.OpenCachedDirectory(directory.FindSubdir(*entry));
    object = holder->Backup(nullptr, request.options);
  }

  std::unique_ptr<BackupStream> output;
  uint32_t kind = 0;
  uint64_t moved = 0;
  while (object->kind != 0) {
    CheckCanceled(request.progress, 958, __func__);
    if (object->kind != kind) {
      kind = object->kind;
      output.reset();
      output = request.target->OpenStream(kind);
      if (!output) {
        RaisePending(*request.target);
        throw Common::Error(kHere.At(), Common::kBackupFailed);
      }
    }
    std::unique_ptr<BackupBuffer> piece = output->NewBuffer(object->size + object->alignment - 1);
    if (!piece) throw Common::Error(kFileSystemSource.Stored(995), Common::kNotEnoughMemory);
    piece->start = uint32_t((0 - reinterpret_cast<uintptr_t>(piece->data)) % object->alignment);
    piece->size = object->Read(piece->data + piece->start, 0);
    if (piece->size == 0) continue;
    moved += piece->size;
    output->Write(std::move(piece));
    RaisePending(*output);
    if (request.progress) request.progress->Report(moved);
  }
}

void Restore(FileSystemDriver& driver, DirectoryObject& directory, const std::u16string& name,
             const RestoreRequest& request) {
  constexpr uint32_t kPieceSize = 256 << 10;
  if (!driver.CanRestore())
    throw Common::Error(kFileSystemSource.Stored(1035), Common::kNotSupported);
  const DirectoryRef holder(&directory);
  const FileSystemDriver::BufferPtr piece =
      FileSystemDriver::NewBuffer(kPieceSize, driver.BlockSize());
  std::unique_ptr<file_restore_object> target;
  uint64_t moved = 0;
  uint32_t kind = 0;
  while (const std::unique_ptr<i_file> input = request.source->NextStream(&kind)) {
    uint32_t count = 0;
    for (bool is_first = true; is_first || count != 0; is_first = false) {
      CheckCanceled(request.progress, 1047, __func__);
      input->Read(piece->data, kPieceSize, &count);
      RaisePending(*input);
      if (count == 0 && !is_first) break;
      if (!target) {
        // The first stream says what the entry is.
        uint32_t attributes = 0;
        if (kind == kAttributesPiece) {
          if (count < sizeof(attributes)) {
            throw Common::Error(kFileSystemSource.Stored(1069), Common::kFileCorrupted);
          }
          attributes = boost::endian::load_little_u32(piece->data);
        }
        // Only the system that encrypted the entry could take it back. Told now, it costs nobody
        // the file that has the name.
        if (attributes & kSavedEncrypted) throw Common::Error(kHere.At(), Common::kDecipherFailed);
        target = OpenTarget(driver, directory, name, attributes & kSavedDirectory, request.options);
      }
      target->Write(kind, piece->data, count);
      moved += count;
      if (request.progress && count != 0) request.progress->Report(moved);
      driver.TrimCache();  // each piece is complete in itself, and there may be any number
    }
  }
  RaisePending(*request.source);
  if (!target) throw Common::Error(kFileSystemSource.Stored(1108), Common::kFileCorrupted);
  target->End();
}

}  // namespace VolumeTree
