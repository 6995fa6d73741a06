#pragma once

#include <deque>

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/ntfs/file_object.h"

namespace ntfs {

// Saves a file or directory: its attributes, times, security descriptor and object id, what it
// stands for if it leads elsewhere, and its data streams. What Windows' overlay filter compressed
// is saved as plain data, and encrypted files as they're stored, with their keys.
class BackupObject : public FileSystemDriver::BackupObject {
 public:
  BackupObject(const NTFSFileObject& file, uint32_t options);
  uint32_t Read(void* buffer, uint32_t argument) override;

 private:
  template <class Part, class... Arguments>
  void Add(Arguments&&... arguments) {
    parts_.push_back(std::make_unique<Part>(std::forward<Arguments>(arguments)...));
  }
  void AddDescription(const NTFSFileObject& file, uint32_t options);
  void AddObjectId(BaseFileRecord& record);
  void AddDataStreams(BaseFileRecord& record, uint32_t options);
  void AddEFSStreams(BaseFileRecord& record);
  void Announce();

  std::deque<std::unique_ptr<FileSystemDriver::BackupObject>> parts_;
};

}  // namespace ntfs
