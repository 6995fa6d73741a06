#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <memory>

#include "core/file/directory.h"
#include "core/file/filesys/framework/reference_count.h"

// A mounted volume. It lives as long as anything that was opened on it, and is unmounted when the
// last reference goes: directory handles, streams and cursors each hold one.
class FileSystemMountHandler : public Common::ReferenceCount {
 public:
  virtual void Flush() {}
  // New handles; a path that can't be one gives null.
  virtual std::unique_ptr<rio_dir> OpenRootDirectory() = 0;
  virtual std::unique_ptr<rio_dir> OpenDirectory(const char16_t* path) = 0;

  friend void intrusive_ptr_release(FileSystemMountHandler* handler) {
    if (--handler->references_ == 0) delete handler;
  }
};
