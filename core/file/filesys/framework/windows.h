#pragma once

#include "core/file/filesys/framework/driver_objects.h"

// Requests to a directory handle.

struct ReparsePointRequest : ioctl_request {  // "REPP"
  const char16_t* path;
  void* buffer;
  uint32_t size;
  uint32_t length;  // of the data, in the buffer
};

struct SetShortNameRequest : ioctl_request {  // "SSFN"
  const char16_t* name;                       // in the directory itself
  const char16_t* short_name;
};

// "OREO": opens what one entry of the directory is restored through, piece by piece. Call its End
// after the last one.
struct OpenRestoreRequest : ioctl_request {
  const char16_t* name;
  bool directory;
  uint32_t options;
  std::unique_ptr<file_restore_object> object;
};

// The base of drivers for file systems with Windows names: the volume is drive C:, and both slashes
// separate. How names compare is the driver's affair: CompareNames and, where letter case doesn't
// count, NormalizeName.
class FileSystemDriverWindows : public FileSystemDriver {
 public:
  using FileSystemDriver::FileSystemDriver;

  std::unique_ptr<rio_dir> OpenRootDirectory() override;
  std::unique_ptr<rio_dir> OpenDirectory(const char16_t* path) override;

 private:
  class DirReference;
};
