#pragma once

#include <vector>

#include "core/file/filesys/extfs/format.h"
#include "core/file/filesys/framework/buffer_holder.h"

namespace extfs {

class ExtfsDriver;
class InodeFields;

// Reads and checks the block of extended attributes that an inode names.
FileSystemBufferHolder::BufferRef ReadAttributeBlock(ExtfsDriver& driver, uint64_t block);
// Renews the block's checksum after a change.
void CommitAttributeBlock(const ExtfsDriver& driver, FileSystemBufferHolder::BufferRef& block);

bool HasExtendedAttributes(const InodeFields& inode);
// Returns all attributes of the inode, one record behind the other. A record has the 16-bit length
// of the name with its terminator, the 64-bit length of the value, the name and the value. Raises
// "The file is corrupted." for more than `most` bytes.
std::vector<uint8_t> ListAttributes(ExtfsDriver& driver, const InodeFields& inode, size_t most);

}  // namespace extfs
