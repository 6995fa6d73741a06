#include "core/file/filesys/extfs/attributes.h"

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/attributes"};

// Over the block's number, then its contents with the sum as 0.
uint32_t Checksum(const ExtfsDriver& driver, const FileSystemBufferHolder::BufferRef& block) {
  const boost::endian::little_uint64_t number(block.FirstBlock() / driver.DiskBlocksPerBlock());
  AttributeHeader header = block.At<AttributeHeader>(0);
  header.checksum = 0;
  uint32_t sum = Crc32c(driver.ChecksumSeed(), &number, sizeof(number));
  sum = Crc32c(sum, &header, sizeof(header));
  return Crc32c(sum, block.Data() + sizeof(header), driver.BytesPerBlock() - sizeof(header));
}

}  // namespace

FileSystemBufferHolder::BufferRef ReadAttributeBlock(ExtfsDriver& driver, uint64_t block) {
  const auto buffer = driver.GetBlockBuffer(block);
  const auto& header = buffer.At<AttributeHeader>(0);
  Require(header.magic == kAttributeMagic && header.references != 0 && header.blocks == 1,
          kHere.At());
  if (driver.HasMetadataChecksums() && !IsBufferVerified(buffer)) {
    Require(header.checksum == Checksum(driver, buffer), kHere.At());
    MarkBufferVerified(buffer);
  }
  return buffer;
}

void CommitAttributeBlock(const ExtfsDriver& driver, FileSystemBufferHolder::BufferRef& block) {
  if (driver.HasMetadataChecksums()) {
    block.Change<AttributeHeader>(0).checksum = Checksum(driver, block);
  }
}

}  // namespace extfs
