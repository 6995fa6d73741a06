#pragma once

#include "core/file/filesys/extfs/inode.h"

// The blocks in which a directory keeps its entries. With metadata checksums each block ends
// with its own, which only the inode of the owning directory can tell.
namespace extfs {

// The fewest bytes that a record with a name of this length takes.
constexpr uint32_t RecordSize(uint32_t name_length) {
  return uint32_t(sizeof(EntryHeader)) + ((name_length + 3) & ~3u);
}

// These convert the type that an entry has into one of the framework, and the reverse. An entry's
// type 0 tells nothing.
FileTypeCode ConvertDirEntryType(uint8_t type);
uint8_t ConvertToDirEntryType(uint32_t type);

// Finds the block's checksum, or null: blocks written before the volume had checksums have none.
const EntryTail* FindDirentTail(const FileSystemBufferHolder::BufferRef& block);
void VerifyDirectoryBlock(const ExtfsDriver& driver, const ExtfsInode& directory,
                          const FileSystemBufferHolder::BufferRef& block);
// Renews the block's checksum after a change.
void CommitBuffer(const ExtfsDriver& driver, const ExtfsInode& directory,
                  FileSystemBufferHolder::BufferRef& block);
// Makes the last record so much shorter, if it can be, that a checksum fits behind it.
void AddDirentTail(const ExtfsDriver& driver, const ExtfsInode& directory,
                   FileSystemBufferHolder::BufferRef& block, uint32_t last_record);

// Makes the directory longer by a block that holds one free entry.
FileSystemBufferHolder::BufferRef AppendBlock(ExtfsDriver& driver, ExtfsInode& directory);

}  // namespace extfs
