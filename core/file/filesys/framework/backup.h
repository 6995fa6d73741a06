#pragma once

#include "core/file/filesys/framework/volume_tree.h"

// Saving one entry of a volume with all that its driver knows of it, as a few streams of bytes, and
// making it anew from them. What the streams hold is the driver's affair; each has a kind from 1 to
// 255, and their order counts. Where they go to and come from is the caller's, who derives from the
// classes here. They are called with the driver busy: they don't use the volume.

// Memory for one piece of a stream. The bytes begin at `start`.
struct BackupBuffer {
  virtual ~BackupBuffer() = default;

  uint8_t* data = nullptr;
  uint32_t start = 0;
  uint32_t size = 0;
};

class BackupStream : public virtual file_object {  // ends with its destruction
 public:
  // Memory for a piece of so many bytes, or null when there is none.
  virtual std::unique_ptr<BackupBuffer> NewBuffer(uint32_t size) = 0;
  virtual void Write(std::unique_ptr<BackupBuffer> piece) = 0;
};

class BackupTarget : public virtual file_object {
 public:
  // Answers null on a failure, and the target keeps the error. One stream is open at a time.
  virtual std::unique_ptr<BackupStream> OpenStream(uint32_t kind) = 0;
};

class RestoreSource : public virtual file_object {
 public:
  // Answers null at the end, or on a failure, which the source keeps.
  virtual std::unique_ptr<i_file> NextStream(uint32_t* kind) = 0;
};

class TransferProgress {
 public:
  virtual ~TransferProgress() = default;
  virtual void Report(uint64_t bytes) = 0;  // moved so far
  virtual bool IsCanceled() = 0;
};

// Requests to a directory handle. The options go to the driver's objects as they are.

struct BackupRequest : ioctl_request {  // "BKUP"
  BackupTarget* target;
  TransferProgress* progress;  // or null
  uint32_t options;
  const file_identifier* entry;  // of the directory, or null for the directory itself
};

struct RestoreRequest : ioctl_request {  // "RSTR"
  RestoreSource* source;
  TransferProgress* progress;  // or null
  uint32_t options;
  const char16_t* name;  // which the entry gets in the directory
};

namespace VolumeTree {

// Saves an entry of the directory, or the directory itself when `entry` is null.
void Backup(FileSystemDriver& driver, DirectoryObject& directory,
            FileSystemDriver::IteratorObject* entry, const BackupRequest& request);
void Restore(FileSystemDriver& driver, DirectoryObject& directory, const std::u16string& name,
             const RestoreRequest& request);
// Creates the entry and takes its backup's streams. After a failure it goes again. A file that has
// the name stays until End, a directory takes what is restored.
std::unique_ptr<file_restore_object> OpenRestoreTarget(FileSystemDriver& driver,
                                                       DirectoryObject& parent,
                                                       const std::u16string& name, bool directory,
                                                       uint32_t options);

}  // namespace VolumeTree
