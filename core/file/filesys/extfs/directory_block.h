#pragma once

#include "core/file/filesys/extfs/inode.h"

// The blocks in which a directory keeps its entries. With metadata checksums each ends with its
// own, which only the owning directory's inode can tell.
namespace extfs {

// What a record with a name of this length takes at least.
constexpr uint32_t RecordSize(uint32_t name_length) {
  return uint32_t(sizeof(EntryHeader)) + ((name_length + 3) & ~3u);
}

// Which kind of file an entry tells of by its own type, and the reverse. 0 tells nothing.
FileTypeCode ConvertDirEntryType(uint8_t type);
uint8_t ConvertToDirEntryType(uint32_t type);

// Blocks written before the volume had checksums have none.
const EntryTail* FindDirentTail(const FileSystemBufferHolder::BufferRef& block);
void VerifyDirectoryBlock(const ExtfsDriver& driver, const ExtfsInode& directory,
                          const FileSystemBufferHolder::BufferRef& block);
// Renews the checksum after a change.
void CommitBuffer(const ExtfsDriver& driver, const ExtfsInode& directory,
                  FileSystemBufferHolder::BufferRef& block);
// Makes the last record so much shorter, if it can be, that a checksum fits behind it.
void AddDirentTail(const ExtfsDriver& driver, const ExtfsInode& directory,
                   FileSystemBufferHolder::BufferRef& block, uint32_t last_record);

// Makes the directory longer by a block that holds one free entry.
FileSystemBufferHolder::BufferRef AppendBlock(ExtfsDriver& driver, ExtfsInode& directory);

}  // namespace extfs
