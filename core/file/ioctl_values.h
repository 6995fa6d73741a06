#pragma once

#include "core/file/directory.h"

// Single numbers that streams and directories keep for those who know the request. Each function
// takes the target's error out and returns it.

struct ValueRequest : ioctl_request {  // "GMUF", "SMUF", "GUFL", "SUFL"
  uint32_t value;
};

struct ArgumentRequest : ioctl_request {  // "GMFN", "SMFN"
  uint32_t argument;
  uint32_t value;
};

Common::Error GetFileIoctlValue(file_object* stream, uint32_t* value);
Common::Error SetFileIoctlValue(file_object* stream, uint32_t value);
Common::Error GetDirIoctlValue(o_dir* directory, uint32_t argument, uint32_t* value);
Common::Error SetDirIoctlValue(o_dir* directory, uint32_t argument, uint32_t value);

// Gets the Linux attributes of a file: 0x08 synchronous, 0x10 immutable, 0x20 append only, 0x40 no
// dump, 0x80 no access time. `value` stays as it was when the file can't be opened.
Common::Error GetLinuxFileFlags(i_dir* directory, const char16_t* name, uint32_t* value);
Common::Error SetLinuxFileFlags(i_dir* directory, const char16_t* name, uint32_t value);
