#pragma once

#include "core/file/filesys/extfs/format.h"
#include "core/file/filesys/framework/buffer_holder.h"

namespace extfs {

class ExtfsDriver;

// The block of extended attributes that an inode names, checked.
FileSystemBufferHolder::BufferRef ReadAttributeBlock(ExtfsDriver& driver, uint64_t block);
// After a change.
void CommitAttributeBlock(const ExtfsDriver& driver, FileSystemBufferHolder::BufferRef& block);

}  // namespace extfs
