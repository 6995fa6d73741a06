#pragma once

#include <string>

#include "core/file/directory.h"

// A directory that is named by a Windows path. What such paths have in common is done here; the
// derived class opens directories by path.
class windows_dir : public rio_dir {
 public:
  class root_iterator;

  using rio_dir::OpenDir;
  rio_dir* OpenDir(const file_identifier* id) override;  // by its name
  rio_dir* OpenParentDir(const char16_t** path) override;
  const char16_t* GetPath() override { return path_.c_str(); }

 protected:
  std::u16string path_;  // set by the derived class; ends with a backslash unless it is empty
};

// Stands on the place above all roots, which has no name and no entry of its own.
class windows_dir::root_iterator : public i_dir::iterator {
 public:
  void Next() override {}
  file_identifier* GetIdentifier() override { return nullptr; }
  const char16_t* FileName() override { return u""; }
  uint64_t Size() override { return 0; }
  uint32_t FileType() override { return kAboveRoots; }
};
