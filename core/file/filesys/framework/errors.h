#pragma once

#include "core/common/error.h"

// The names under which records know the files of this folder.
inline constexpr Common::SourceFile kFileSystemSource{0x61F1883FE50B0979,
                                                      "core/file/filesys/filesys"};
inline constexpr Common::SourceFile kFileSystemHeaderSource{0x181386B5A339B4E1,
                                                            "core/file/filesys/filesys"};
