/*
 * Converts entry types, and keeps directory blocks in order with the checksum in their tail. The
 * tail looks like a free record at the block's end, so it's found by walking the records up to it.
 * VerifyDirectoryBlock checks a buffer once and marks it, CommitBuffer has to follow each change
 * to a block, and AppendBlock grows a directory by a block that is empty but already valid.
 */
#include "core/file/filesys/extfs/directory_block.h"

#include <algorithm>
#include <cstring>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/directory_block"};

using BufferRef = FileSystemBufferHolder::BufferRef;

// The position in the table is the code on the disk, so 2 is a directory. Both conversions use it.
constexpr FileTypeCode kTypes[] = {kUnknownType, kPlainFile, kDirectory, kCharacterDevice,
                                   kBlockDevice, kFifo,      kSocket,    kSymbolicLink};

uint32_t Checksum(const ExtfsInode& directory, const BufferRef& block) {
  // The seed belongs to the directory, so the sum ties a block to it. The tail itself isn't
  // covered.
  return Crc32c(directory.ChecksumSeed(), block.Data(), uint32_t(block.Size() - sizeof(EntryTail)));
}

}  // namespace

FileTypeCode ConvertDirEntryType(uint8_t type) {
  return type < std::size(kTypes) ? kTypes[type] : kUnknownType;
}

uint8_t ConvertToDirEntryType(uint32_t type) {
  const auto found = std::find(std::begin(kTypes), std::end(kTypes), type);
  // A type without a code gives 0, which reads back as kUnknownType.
  return found == std::end(kTypes) ? 0 : uint8_t(found - kTypes);
}

const EntryTail* FindDirentTail(const BufferRef& block) {
  // Inode number 0, the tail's length in little endian, no name, and the type that marks a tail.
  constexpr uint8_t kMark[] = {0, 0, 0, 0, sizeof(EntryTail), 0, 0, kEntryTail};
  const uint64_t last = block.Size() - sizeof(EntryTail);
  uint64_t position = 0;
  while (position < last) {
    const uint32_t length = block.At<EntryHeader>(position).Length();
    // A length of 0 would keep the walk on the spot for ever.
    if (length == 0) return nullptr;
    position += length;
  }
  // If the last record reaches past this position, the bytes there belong to it, whatever they
  // look like.
  const bool found = position == last && memcmp(block.Data() + last, kMark, sizeof(kMark)) == 0;
  return found ? &block.At<EntryTail>(last) : nullptr;
}

void VerifyDirectoryBlock(const ExtfsDriver& driver, const ExtfsInode& directory,
                          const BufferRef& block) {
  if (!driver.HasMetadataChecksums() || IsBufferVerified(block)) return;
  const EntryTail* tail = FindDirentTail(block);
  // A block without a tail has nothing to compare, and stays unmarked.
  if (!tail) return;
  Require(tail->checksum == Checksum(directory, block), kHere.At());
  MarkBufferVerified(block);
}

void CommitBuffer(const ExtfsDriver& driver, const ExtfsInode& directory, BufferRef& block) {
  if (!driver.HasMetadataChecksums() || !FindDirentTail(block)) return;
  // Writing the checksum doesn't alter the sum, which ends before the tail.
  block.Change<EntryTail>(block.Size() - sizeof(EntryTail)).checksum = Checksum(directory, block);
  MarkBufferVerified(block);
}

void AddDirentTail(const ExtfsDriver& driver, const ExtfsInode& directory, BufferRef& block,
                   uint32_t last_record) {
  auto& last = block.Change<EntryHeader>(last_record);
  // Without enough spare room behind the last name, the block stays without a tail.
  if (last.Length() < RecordSize(last.name_length) + sizeof(EntryTail)) return;
  // The last record now ends where the tail begins, which is what FindDirentTail looks for.
  last.SetLength(last.Length() - sizeof(EntryTail));
  auto& tail = block.Change<EntryTail>(block.Size() - sizeof(EntryTail));
  memset(&tail, 0, sizeof(tail));
  tail.header.length = sizeof(tail);
  tail.header.type = kEntryTail;
  CommitBuffer(driver, directory, block);
}

BufferRef AppendBlock(ExtfsDriver& driver, ExtfsInode& directory) {
  const uint64_t size = directory.GetSize();
  const uint64_t index = size / driver.BytesPerBlock();
  // Keeps a directory's size within 32 bits.
  if (size + driver.BytesPerBlock() > UINT32_MAX) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
  const FileRun run = directory.Lookup(index);
  // The block past the end must have nothing mapped to it, not even unwritten space, or mapping
  // the new one would clash with it.
  Require(run.block == kHole && run.unwritten == kHole, kHere.At());
  AllocatedBlocks taken = directory.Allocate(index, 1);
  BufferRef block = driver.GetBlockBuffer(taken.Run().block, true);
  memset(block.Change(), 0, driver.BytesPerBlock());
  // One free record, with inode number 0, spans the block until the tail takes its share.
  block.Change<EntryHeader>(0).SetLength(driver.BytesPerBlock());
  if (driver.HasMetadataChecksums()) AddDirentTail(driver, directory, block, 0);
  // The block is filled before it's mapped, and the size grows last, so an earlier error leaves
  // the directory's size as it was.
  directory.MapBlocks(index, taken);
  directory.SetSize(size + driver.BytesPerBlock());
  return block;
}

}  // namespace extfs
