#pragma once

#include <string_view>
#include <vector>

#include "core/file/filesys/extfs/inode.h"

namespace extfs {

// Finds the blocks of an indexed directory that can hold the name: one, or several when other names
// with the same hash fill it.
std::vector<uint32_t> LookupInDXTree(ExtfsDriver& driver, ExtfsInode& directory,
                                     std::string_view name);

// Tells whether a block of an indexed directory, other than its first one, belongs to the index.
bool IsIndexNode(const ExtfsDriver& driver, const FileSystemBufferHolder::BufferRef& block);
// Checks a block of the index, whose root is the directory's first block.
void VerifyDXBlock(const ExtfsDriver& driver, const ExtfsInode& directory,
                   const FileSystemBufferHolder::BufferRef& block, bool is_root);
// Renews the root's checksum after a change to the entry for the parent, which lies there.
void CommitIndexRoot(const ExtfsDriver& driver, const ExtfsInode& directory,
                     FileSystemBufferHolder::BufferRef& root);

}  // namespace extfs
