#pragma once

#include <vector>

#include "core/file/filesys/extfs/format.h"
#include "core/file/filesys/framework/buffer_holder.h"

namespace extfs {

class ExtfsDriver;
class InodeFields;

// The block of extended attributes that an inode names, checked.
FileSystemBufferHolder::BufferRef ReadAttributeBlock(ExtfsDriver& driver, uint64_t block);
// Renews the checksum after a change.
void CommitAttributeBlock(const ExtfsDriver& driver, FileSystemBufferHolder::BufferRef& block);

bool HasExtendedAttributes(const InodeFields& inode);
// All attributes of the inode, one record behind the other: the 16-bit length of the name with its
// terminator, the 64-bit length of the value, both. Raises "The file is corrupted." for more than
// `most` bytes.
std::vector<uint8_t> ListAttributes(ExtfsDriver& driver, const InodeFields& inode, size_t most);

}  // namespace extfs
