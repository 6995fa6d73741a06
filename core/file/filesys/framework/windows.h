#pragma once

#include "core/file/filesys/framework/driver_objects.h"

// For file systems with Windows names: the volume is drive C:, and both slashes separate. How names
// compare is the driver's affair: CompareNames and, where letter case doesn't count, NormalizeName.
class FileSystemDriverWindows : public FileSystemDriver {
 public:
  using FileSystemDriver::FileSystemDriver;

  std::unique_ptr<rio_dir> OpenRootDirectory() override;
  std::unique_ptr<rio_dir> OpenDirectory(const char16_t* path) override;

 private:
  class DirReference;
};
