#pragma once

#include "core/file/filesys/framework/driver_objects.h"

// "STME" to a directory handle: sets the times of any entry.
struct SetEntryTimesRequest : ioctl_request {
  const char16_t* path;
  int64_t modification;
  int64_t creation;
  int64_t access;
};

// The base of drivers for file systems with POSIX names: one tree below "/", and names that are
// equal only when every unit is.
class FileSystemDriverPosix : public FileSystemDriver {
 public:
  using FileSystemDriver::FileSystemDriver;

  std::unique_ptr<rio_dir> OpenRootDirectory() override;
  // The path is kept as it is: give an absolute one without a "/" at its end.
  std::unique_ptr<rio_dir> OpenDirectory(const char16_t* path) override;
  int CompareNames(const file_identifier& a, const file_identifier& b) override;

 protected:
  // Answers GetVolumeLabel from a UTF-8 field of the volume's own.
  static void CopyLabel(char16_t* buffer, uint32_t units, const char* field, uint32_t size);

 private:
  class DirReference;
};
