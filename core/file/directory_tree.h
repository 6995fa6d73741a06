#pragma once

#include "core/file/directory.h"

// Operations on whole trees. They work through the directory interfaces alone and so serve every
// file system. The given directory stays the caller's; the result is the first failure that counts.

// Removes everything below a directory and, unless `keep_root` is set, the directory too. A link to
// a directory is removed itself; what it leads to is left alone. A failure doesn't stop the rest.
Common::Error RemoveDirectoryTree(rio_dir* directory, bool keep_root);

// Creates the directory that the handle stands for, with its missing parents. It may exist already.
Common::Error CreateDirectoryWithParents(rio_dir* directory);
